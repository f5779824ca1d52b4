import type { ComponentProps, ReactNode } from 'react';

type RowButtonProps = ComponentProps<'button'> & { icon?: ReactNode; isCurrent?: boolean };

/** One line of a side panel; its text is cut, never wrapped. */
export const RowButton = ({ icon, isCurrent = false, children, ...props }: RowButtonProps) => (
  <button
    type="button"
    className="row-button"
    aria-current={isCurrent ? 'page' : undefined}
    {...props}
  >
    {icon}
    <span className="truncate">{children}</span>
  </button>
);
