import { didNotAnswer, diskIsFull, notReached } from './help.ts';

/** What the desktop shell puts in front of the text of a request that failed in the main process. */
export const ipcPrefix = /^Error invoking remote method '[^']*': (?:([A-Za-z]*Error): )?/;

const noAnswer = new Set([
  'fetch failed',
  'Failed to fetch',
  'Load failed',
  'NetworkError when attempting to fetch resource.',
]);

/**
 * The technical ways in which a cloud request can end, by the error's class name; the first match counts.
 * A row without a sentence gives the caller's own.
 */
export const runtime: readonly {
  name: string;
  matches: (text: string) => boolean;
  sentence?: string;
}[] = [
  { name: 'TypeError', matches: (text) => noAnswer.has(text), sentence: notReached },
  // An answer that is no JSON. Each engine words that differently, so only the class counts.
  { name: 'SyntaxError', matches: () => true },
  // What a validator says is for developers.
  { name: 'ZodError', matches: () => true },
  { name: 'TimeoutError', matches: (text) => text !== '', sentence: didNotAnswer },
];

/** The system's codes, and the quota of an account. */
const noSpace = /^(?:ENOSPC|EDQUOT)\b/;

/** The sentence of a failed cloud request, without the shell's prefix; always English. */
export function cloudErrorMessage(error: unknown, fallback = 'The request failed.'): string {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : '';
  const name = ipcPrefix.exec(text)?.[1] ?? (error instanceof Error ? error.name : '');
  const cleaned = text.replace(ipcPrefix, '').trim();
  if (noSpace.test(cleaned)) return diskIsFull;
  const row = runtime.find((row) => row.name === name && row.matches(cleaned));
  return (row ? row.sentence : cleaned) || fallback;
}
