import { type ComponentProps, createContext, type ReactNode, type Ref, useContext } from 'react';
import { part } from './part.ts';

/** That of the next section. What is a part of a page by itself, such as a pane or a dialog, begins at 3. */
export const HeadingLevel = createContext<2 | 3 | 4>(2);

type SectionProps = Omit<ComponentProps<'section'>, 'title'> & {
  title: ReactNode;
  /** For a heading that may get the focus. */
  titleRef?: Ref<HTMLHeadingElement>;
  /** What can be done with all of it, beside its heading. */
  actions?: ReactNode;
};

/** A part of a page with its heading. One within another takes the next level. With a label it is a landmark, too. */
export function Section({ title, titleRef, actions, className, children, ...props }: SectionProps) {
  const level = useContext(HeadingLevel);
  const Heading = `h${level}` as const;
  return (
    <section {...part('section', className)} {...props}>
      <div className="kit-section-top">
        <Heading {...(titleRef && { ref: titleRef, tabIndex: -1 })}>{title}</Heading>
        {actions}
      </div>
      <HeadingLevel value={level === 2 ? 3 : 4}>{children}</HeadingLevel>
    </section>
  );
}
