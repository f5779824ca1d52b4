import { Dialog as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { useT } from '../language/index.ts';
import { CloseButton } from './dialog.tsx';
import { part } from './part.ts';
import { useReturnFocus } from './return-focus.ts';

export const Sheet = Primitive.Root;
export const SheetPortal = Primitive.Portal;

export function SheetOverlay({ className, ...props }: ComponentProps<typeof Primitive.Overlay>) {
  return <Primitive.Overlay {...part('sheet-overlay', className)} {...props} />;
}

/** A panel that slides in from an edge of the window, above its dimming overlay. */
export function SheetContent({
  side = 'right',
  showCloseButton = true,
  className,
  children,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content> & {
  side?: 'right' | 'left' | 'top' | 'bottom';
  showCloseButton?: boolean;
}) {
  const t = useT();
  const focus = useReturnFocus({ onOpenAutoFocus, onCloseAutoFocus });
  return (
    <SheetPortal>
      <SheetOverlay />
      <Primitive.Content
        {...part('sheet-content', className)}
        data-side={side}
        {...focus}
        {...props}
      >
        {children}
        {showCloseButton && <CloseButton label={t('common.sheetClose')} />}
      </Primitive.Content>
    </SheetPortal>
  );
}

export function SheetHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('sheet-header', className)} {...props} />;
}

export function SheetTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title {...part('sheet-title', className)} {...props} />;
}

export function SheetDescription({
  className,
  ...props
}: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description {...part('sheet-description', className)} {...props} />;
}
