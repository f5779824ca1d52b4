type LineEnd = '\n' | '\r\n';

export const withLineEnds = (text: string, end: LineEnd): string =>
  text.replaceAll('\r\n', '\n').replaceAll('\n', end);

/** With which a text's lines end; the plain one where they differ. */
export const lineEndOf = (text: string): LineEnd =>
  /(?<!\r)\n|^[^\n]*$/.test(text) ? '\n' : '\r\n';
