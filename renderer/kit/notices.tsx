import { Avatar as AvatarPrimitive, Slot } from 'radix-ui';
import type { ComponentProps } from 'react';
import { part } from './part.ts';

export function Badge({
  variant = 'default',
  asChild = false,
  className,
  ...props
}: ComponentProps<'span'> & {
  variant?: 'default' | 'secondary' | 'destructive' | 'outline' | 'ghost' | 'link';
  asChild?: boolean;
}) {
  const Element = asChild ? Slot.Root : 'span';
  return <Element {...part('badge', className)} data-variant={variant} {...props} />;
}

/** A boxed notice. An icon placed first gets a column of its own. Calm notices take the role "note". */
export function Alert({
  variant = 'default',
  className,
  ...props
}: ComponentProps<'div'> & { variant?: 'default' | 'destructive' }) {
  return <div role="alert" {...part('alert', className)} data-variant={variant} {...props} />;
}

export function AlertTitle({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('alert-title', className)} {...props} />;
}

export function AlertDescription({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('alert-description', className)} {...props} />;
}

export function Avatar({
  size = 'default',
  className,
  ...props
}: ComponentProps<typeof AvatarPrimitive.Root> & { size?: 'default' | 'sm' | 'lg' }) {
  return <AvatarPrimitive.Root {...part('avatar', className)} data-size={size} {...props} />;
}

export function AvatarFallback({
  className,
  ...props
}: ComponentProps<typeof AvatarPrimitive.Fallback>) {
  return <AvatarPrimitive.Fallback {...part('avatar-fallback', className)} {...props} />;
}
