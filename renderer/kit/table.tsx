import type { ComponentProps } from 'react';
import { part } from './part.ts';

export function Table({ className, ...props }: ComponentProps<'table'>) {
  return <table {...part('table', className)} {...props} />;
}

export function TableHeader({ className, ...props }: ComponentProps<'thead'>) {
  return <thead {...part('table-header', className)} {...props} />;
}

export function TableBody({ className, ...props }: ComponentProps<'tbody'>) {
  return <tbody {...part('table-body', className)} {...props} />;
}

export function TableRow({ className, ...props }: ComponentProps<'tr'>) {
  return <tr {...part('table-row', className)} {...props} />;
}

export function TableHead({ className, ...props }: ComponentProps<'th'>) {
  return <th {...part('table-head', className)} {...props} />;
}

export function TableCell({ className, ...props }: ComponentProps<'td'>) {
  return <td {...part('table-cell', className)} {...props} />;
}
