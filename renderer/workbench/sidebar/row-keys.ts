import type { KeyboardEvent } from 'react';

/**
 * A row is one stop of the Tab key, whatever buttons it has: Left and Right lead to them, Up and Down to
 * the rows around it.
 */
export function moveWithinRows(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget } = event;
  if (event.defaultPrevented || !(target instanceof Element)) return;
  const row = target.closest('.sidebar-row');
  const isAcross = key === 'ArrowLeft' || key === 'ArrowRight';
  if (!isAcross && key !== 'ArrowUp' && key !== 'ArrowDown') return;
  const places = isAcross
    ? [...(row?.querySelectorAll('button') ?? [])]
    : [...currentTarget.querySelectorAll<HTMLElement>('.row-button')];
  const place = isAcross ? target : (row?.querySelector('.row-button') ?? target);
  const index = places.indexOf(place as HTMLButtonElement);
  const next = index < 0 ? undefined : places[index + (/Left|Up/.test(key) ? -1 : 1)];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
