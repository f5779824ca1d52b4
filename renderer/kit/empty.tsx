import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { part } from './part.ts';

type EmptyProps = Omit<ComponentProps<'div'>, 'title'> & {
  icon?: LucideIcon;
  title?: ReactNode;
  text?: ReactNode;
};

/** Stands where there is nothing yet: a symbol, what is missing, and the button that changes it. */
export const Empty = ({ icon: Icon, title, text, className, children, ...props }: EmptyProps) => (
  <div {...part('empty', className)} {...props}>
    {Icon && (
      <span className="kit-empty-media">
        <Icon aria-hidden />
      </span>
    )}
    <div className="kit-empty-header">
      {title && <p className="kit-empty-title">{title}</p>}
      {text && <p className="kit-empty-description">{text}</p>}
    </div>
    {children && <div className="kit-empty-content">{children}</div>}
  </div>
);
