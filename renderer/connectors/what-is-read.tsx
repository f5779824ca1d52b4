/** What Trellane reads of a service, before somebody connects it. */
export const WhatIsRead = ({
  heading,
  items,
  limits,
}: {
  heading: string;
  items: readonly string[];
  limits: readonly string[];
}) => (
  <section className="flex flex-col gap-2">
    <h3 className="text-strong">{heading}</h3>
    <ul className="list-disc ps-5">
      {items.map((item) => (
        <li key={item}>{item}</li>
      ))}
    </ul>
    {limits.map((limit) => (
      <p key={limit} className="text-muted">
        {limit}
      </p>
    ))}
  </section>
);
