import type { ComponentProps, ReactNode } from 'react';

type SidebarButtonProps = ComponentProps<'button'> & { icon?: ReactNode; isCurrent?: boolean };

/** One line of the sidebar; its text is cut, never wrapped. */
export const SidebarButton = ({
  icon,
  isCurrent = false,
  children,
  ...props
}: SidebarButtonProps) => (
  <button
    type="button"
    className="sidebar-button"
    aria-current={isCurrent ? 'page' : undefined}
    {...props}
  >
    {icon}
    <span className="truncate">{children}</span>
  </button>
);
