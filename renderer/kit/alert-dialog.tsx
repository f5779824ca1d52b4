import { AlertDialog as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { Button, type ButtonLook } from './button.tsx';
import { part } from './part.ts';
import { useReturnFocus } from './return-focus.ts';

export const AlertDialog = Primitive.Root;
export const AlertDialogTrigger = Primitive.Trigger;
export const AlertDialogPortal = Primitive.Portal;

export function AlertDialogOverlay({
  className,
  ...props
}: ComponentProps<typeof Primitive.Overlay>) {
  return <Primitive.Overlay {...part('alert-dialog-overlay', className)} {...props} />;
}

export function AlertDialogContent({
  size = 'default',
  className,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content> & { size?: 'default' | 'sm' }) {
  const focus = useReturnFocus({ onOpenAutoFocus, onCloseAutoFocus });
  return (
    <AlertDialogPortal>
      <AlertDialogOverlay />
      <Primitive.Content
        {...part('alert-dialog-content', className)}
        data-size={size}
        {...focus}
        {...props}
      />
    </AlertDialogPortal>
  );
}

export function AlertDialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('alert-dialog-header', className)} {...props} />;
}

export function AlertDialogTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title {...part('alert-dialog-title', className)} {...props} />;
}

export function AlertDialogDescription({
  className,
  ...props
}: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description {...part('alert-dialog-description', className)} {...props} />;
}

export function AlertDialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('alert-dialog-footer', className)} {...props} />;
}

/** Closes the dialog after the click's handler, unless that prevents the event's default action. */
export function AlertDialogAction({
  variant = 'default',
  size = 'default',
  ...props
}: ComponentProps<typeof Primitive.Action> & ButtonLook) {
  return (
    <Button variant={variant} size={size} asChild>
      <Primitive.Action data-slot="alert-dialog-action" {...props} />
    </Button>
  );
}

export function AlertDialogCancel({
  variant = 'outline',
  size = 'default',
  ...props
}: ComponentProps<typeof Primitive.Cancel> & ButtonLook) {
  return (
    <Button variant={variant} size={size} asChild>
      <Primitive.Cancel data-slot="alert-dialog-cancel" {...props} />
    </Button>
  );
}
