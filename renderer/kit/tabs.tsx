import { Tabs as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { part } from './part.ts';

/** So far from its end the list fades where more can be scrolled to. */
const FADE = 40;

export function Tabs({
  orientation = 'horizontal',
  className,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root {...part('tabs', className)} orientation={orientation} {...props} />;
}

export function TabsList({
  variant = 'default',
  className,
  ...props
}: ComponentProps<typeof Primitive.List> & { variant?: 'default' | 'line' }) {
  return (
    <Primitive.List
      ref={keepChosenInView}
      {...part('tabs-list', className)}
      data-variant={variant}
      // A plain mouse wheel turns one way only.
      onWheel={({ currentTarget, deltaX, deltaY }) => {
        if (!deltaX) currentTarget.scrollBy({ left: deltaY });
      }}
      {...props}
    />
  );
}

export function TabsTrigger({
  className,
  onFocus,
  ...props
}: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      {...part('tabs-trigger', className)}
      onFocus={(event) => {
        onFocus?.(event);
        if (!event.defaultPrevented) bringIntoView(event.currentTarget);
      }}
      {...props}
    />
  );
}

export function TabsContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content {...part('tabs-content', className)} {...props} />;
}

/** An address or another page may choose a tab that stands beyond the edge. */
function keepChosenInView(list: HTMLElement | null) {
  if (!list) return;
  const show = () => {
    const chosen = list.querySelector<HTMLElement>('[aria-selected="true"]');
    if (chosen) bringIntoView(chosen);
  };
  const choices = new MutationObserver(show);
  choices.observe(list, { subtree: true, attributeFilter: ['aria-selected'] });
  show();
  return () => choices.disconnect();
}

/** Scrolls the list just enough to show the whole trigger, and nothing around the list. */
function bringIntoView(trigger: HTMLElement) {
  const list = trigger.closest<HTMLElement>('[data-slot="tabs-list"]');
  if (!list || list.scrollWidth <= list.clientWidth) return;
  const start = list.getBoundingClientRect().left + list.clientLeft;
  const end = start + list.clientWidth;
  const { left, right } = trigger.getBoundingClientRect();
  const distance = left < start ? left - start : Math.max(0, right + FADE - end);
  list.scrollBy({ left: distance, behavior: 'instant' });
}
