import { type ComponentProps, isValidElement, type ReactNode } from 'react';

/**
 * What leads to no web page, a file on some server for example, is no link: its address shows as a hint. Where the words
 * of a link name another website than it opens, that one stands behind them.
 */
export const WebLink = ({ href = '', children, ...props }: ComponentProps<'a'>) => {
  if (!/^https?:/i.test(href)) return <span title={href}>{children}</span>;
  const host = hostOf(href);
  const isOther = host && hostsIn(wordsOf(children)).some((named) => named !== host);
  return (
    // The desktop shell opens a new window's address in the person's browser.
    <a {...props} href={href} target="_blank" rel="noopener noreferrer">
      {children}
      {isOther && ` (${host})`}
    </a>
  );
};

/** As browsers read it, so that all ways to write it are one. */
const hostOf = (address: string) => URL.parse(address)?.hostname.replace(/^www\./, '');

const WORD = /[\p{L}\p{N}.。．｡-]+/gu;
const HOST = /[.。．｡]\p{L}[\p{L}\p{N}-]+$/u;
/** Reads like a host, and no host ends like that. */
const FILE =
  /\.(?:php|css|scss|js|jsx|tsx?|json|html?|xml|ya?ml|txt|sql|log|svg|png|jpe?g|pdf|csv)$/i;

const hostsIn = (words: string) =>
  // Signs that nobody sees would hide a host.
  (words.replace(/\p{Cf}/gu, '').match(WORD) ?? [])
    .map((word) => word.replace(/[.。．｡-]+$/, ''))
    .filter((word) => HOST.test(word) && !FILE.test(word))
    .map((word) => hostOf(`https://${word}`));

const wordsOf = (node: ReactNode): string => {
  if (Array.isArray(node)) return node.map(wordsOf).join('');
  if (isValidElement<{ children?: ReactNode }>(node)) return wordsOf(node.props.children);
  return typeof node === 'string' || typeof node === 'number' ? String(node) : '';
};
