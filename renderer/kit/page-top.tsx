import { ArrowLeft } from 'lucide-react';
import type { ReactElement, ReactNode, Ref } from 'react';
import { part } from './part.ts';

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
export const PageTop = ({ parent, icon, title, titleRef, text, children }: PageTopProps) => (
  <header {...part('page-top')}>
    {parent && (
      <div className="kit-page-parent">
        <ArrowLeft aria-hidden />
        {parent}
      </div>
    )}
    <div className="kit-page-title">
      {icon}
      <h1 ref={titleRef} tabIndex={-1}>
        {title}
      </h1>
    </div>
    {children && <div className="kit-page-actions">{children}</div>}
    {text && <p className="kit-page-text">{text}</p>}
  </header>
);
