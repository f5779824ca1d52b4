import { type ComponentProps, createContext, type ReactNode, useContext, useId } from 'react';
import { part } from './part.ts';

const Level = createContext<2 | 3 | 4>(2);

type SectionProps = Omit<ComponentProps<'section'>, 'title'> & {
  title: ReactNode;
  /** What can be done with all of it, beside its heading. */
  actions?: ReactNode;
};

/** A part of a page with its heading. One within another takes the next level. */
export function Section({ title, actions, className, children, ...props }: SectionProps) {
  const heading = useId();
  const level = useContext(Level);
  const Heading = `h${level}` as const;
  return (
    <section aria-labelledby={heading} {...part('section', className)} {...props}>
      <div className="kit-section-top">
        <Heading id={heading}>{title}</Heading>
        {actions}
      </div>
      <Level value={level === 2 ? 3 : 4}>{children}</Level>
    </section>
  );
}
