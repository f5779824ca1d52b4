import { Slot } from 'radix-ui';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { part } from './part.ts';
import './repeated-presses.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx';

export type ButtonLook = {
  variant?: 'default' | 'outline' | 'ghost' | 'link' | 'destructive' | 'secondary';
  size?: 'default' | 'sm' | 'icon' | 'icon-sm';
};

type ButtonProps = ComponentProps<'button'> & ButtonLook & { asChild?: boolean };

/**
 * A button; with `asChild` its only child, a link for example, takes the button's place and look. Within a form it sends
 * nothing unless its type is "submit".
 */
export function Button({
  variant = 'default',
  size = 'default',
  asChild = false,
  type = asChild ? undefined : 'button',
  className,
  ...props
}: ButtonProps) {
  const Element = asChild ? Slot.Root : 'button';
  return (
    <Element
      {...part('button', className)}
      data-variant={variant}
      data-size={size}
      type={type}
      {...props}
    />
  );
}

/** A button's words, others while it works; the button keeps the width of the longer ones. */
export const BusyText = ({
  busy,
  idle,
  working,
}: {
  busy: boolean;
  idle: string;
  working: string;
}) => (
  <span className="kit-busy-text" data-busy={busy}>
    <span>{idle}</span>
    <span>{working}</span>
  </span>
);

/** A button for a lone icon. Its label is its name and its hint; it needs a `TooltipProvider` above. */
export function IconButton({
  label,
  children,
  ...props
}: ButtonProps & { label: string; children: ReactNode }) {
  // A page has hundreds of them, and few are ever pointed at.
  const [wasOpen, setWasOpen] = useState(false);
  return (
    <Tooltip onOpenChange={(isOpen) => isOpen && setWasOpen(true)}>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="icon" className="wb-icon" aria-label={label} {...props}>
          {children}
        </Button>
      </TooltipTrigger>
      {wasOpen && <TooltipContent>{label}</TooltipContent>}
    </Tooltip>
  );
}
