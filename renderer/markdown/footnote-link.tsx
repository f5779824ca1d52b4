import type { ComponentProps, MouseEvent } from 'react';

type LinkProps = ComponentProps<'a'>;

/** Whether the link leads to a footnote of its own text, or back from there. */
export const isFootnoteLink = (props: LinkProps) =>
  'data-footnote-ref' in props || 'data-footnote-backref' in props;

/** Stays within its text: others on the page have notes with the same numbers. */
export const FootnoteLink = ({ 'aria-describedby': _, href, ...props }: LinkProps) => (
  <a href={href} {...props} onClick={follow} />
);

function follow(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault();
  const link = event.currentTarget;
  const id = link.getAttribute('href')?.slice(1) ?? '';
  const place = link.closest('.markdown')?.querySelector<HTMLElement>(`[id="${CSS.escape(id)}"]`);
  (place?.querySelector<HTMLElement>('a[data-footnote-backref]') ?? place)?.focus();
}
