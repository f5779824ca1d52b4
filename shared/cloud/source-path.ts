const LONGEST = 240;

/**
 * Whether an Action may read and change the file of a website's source: nothing hidden, and nothing that is named
 * for its secrets.
 */
export function isSafeSourcePath(path: string): boolean {
  const parts = path.split('/');
  return (
    path.length <= LONGEST &&
    [...path].every((character) => character >= ' ' && character !== '\\') &&
    parts.every((part) => part !== '' && !part.startsWith('.')) &&
    !/^(wp-config\.php$|credentials|secret)/i.test(parts.at(-1) ?? '')
  );
}
