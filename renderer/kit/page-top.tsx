import { ArrowLeft } from 'lucide-react';
import { type ReactElement, type ReactNode, type Ref, useContext } from 'react';
import { part } from './part.ts';
import { HeadingLevel } from './section.tsx';

type PageTopProps = {
  /** The link or button that leads to the page which this one belongs to. */
  parent?: ReactElement | undefined;
  /** Stands before the title. */
  icon?: ReactNode;
  title: ReactNode;
  titleRef?: Ref<HTMLHeadingElement>;
  /** What the page is for, in one quiet line. */
  text?: ReactNode;
  /** What can be done here, the main button first. */
  children?: ReactNode;
};

/** What every page begins with. Its title is the page's only heading of the first level. */
export function PageTop({ parent, icon, title, titleRef, text, children }: PageTopProps) {
  const Title = useContext(HeadingLevel) === 2 ? 'h1' : 'h2';
  return (
    <header {...part('page-top')}>
      {parent && (
        <div className="kit-page-parent">
          <ArrowLeft aria-hidden />
          {parent}
        </div>
      )}
      <div className="kit-page-title">
        {icon}
        <Title ref={titleRef} tabIndex={-1}>
          {title}
        </Title>
      </div>
      {children && <div className="kit-page-actions">{children}</div>}
      {text && <p className="kit-page-text">{text}</p>}
    </header>
  );
}
