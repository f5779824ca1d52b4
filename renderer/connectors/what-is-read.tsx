import { Section } from '../kit/index.ts';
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
  <Section title={heading}>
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
  </Section>
);
