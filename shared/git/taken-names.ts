/**
 * Remembers the names of a repository's files and folders. On some systems two names that differ by case are one
 * file, and nowhere is a file also a folder: the answer to such a path is false.
 */
export function createTakenNames(paths: Iterable<string> = []) {
  const kinds = new Map<string, string>();
  const take = (path: string): boolean => {
    const steps = path.split('/');
    const own = steps.map((_, index) => {
      const name = steps.slice(0, index + 1).join('/');
      return { name: name.toLowerCase(), kind: `${index + 1 < steps.length ? 'in ' : ''}${name}` };
    });
    const isFree = own.every(({ name, kind }, index) => {
      const known = kinds.get(name);
      return known === undefined || (known === kind && index + 1 < steps.length);
    });
    if (isFree) for (const { name, kind } of own) kinds.set(name, kind);
    return isFree;
  };
  for (const path of paths) take(path);
  return take;
}
