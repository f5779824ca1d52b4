import { DropdownMenu as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { part } from './part.ts';

export const DropdownMenu = Primitive.Root;

export function DropdownMenuTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="dropdown-menu-trigger" {...props} />;
}

export function DropdownMenuContent({
  sideOffset = 4,
  className,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        {...part('dropdown-menu-content', className)}
        sideOffset={sideOffset}
        collisionPadding={8}
        {...props}
      />
    </Primitive.Portal>
  );
}

export function DropdownMenuItem({
  inset,
  variant = 'default',
  className,
  ...props
}: ComponentProps<typeof Primitive.Item> & {
  inset?: boolean;
  variant?: 'default' | 'destructive';
}) {
  return (
    <Primitive.Item
      {...part('dropdown-menu-item', className)}
      data-inset={inset || undefined}
      data-variant={variant}
      {...props}
    />
  );
}

export function DropdownMenuLabel({
  inset,
  className,
  ...props
}: ComponentProps<typeof Primitive.Label> & { inset?: boolean }) {
  return (
    <Primitive.Label
      {...part('dropdown-menu-label', className)}
      data-inset={inset || undefined}
      {...props}
    />
  );
}

export function DropdownMenuSeparator({
  className,
  ...props
}: ComponentProps<typeof Primitive.Separator>) {
  return <Primitive.Separator {...part('dropdown-menu-separator', className)} {...props} />;
}
