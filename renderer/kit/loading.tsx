import type { ComponentProps } from 'react';
import { part } from './part.ts';

/** Says what is being read, once that has taken a moment: most answers come before. */
export const Loading = ({ className, ...props }: ComponentProps<'p'>) => (
  <p role="status" {...part('loading', className)} {...props} />
);
