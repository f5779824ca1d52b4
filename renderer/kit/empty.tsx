import type { ComponentProps } from 'react';
import { part } from './part.ts';

/** What a page shows while it has nothing to show: picture or icon, title, description, actions. */
export function Empty({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('empty', className)} {...props} />;
}

export function EmptyHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('empty-header', className)} {...props} />;
}

export function EmptyMedia({
  variant,
  className,
  ...props
}: ComponentProps<'div'> & { variant?: 'icon' }) {
  return <div {...part('empty-media', className)} data-variant={variant} {...props} />;
}

export function EmptyTitle({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('empty-title', className)} {...props} />;
}

export function EmptyDescription({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('empty-description', className)} {...props} />;
}

export function EmptyContent({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('empty-content', className)} {...props} />;
}
