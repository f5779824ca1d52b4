/**
 * Remembers the names of a repository's files and folders. On some systems two names that differ by case are one
 * file, and nowhere is a file also a folder: the answer to such a path is false.
 */
export function createTakenNames(paths: Iterable<string> = []) {
  const kinds = new Map<string, string>();
  const take = (path: string): boolean => {
    const own: [name: string, kind: string][] = [];
    for (let way = path; way; way = way.slice(0, Math.max(way.lastIndexOf('/'), 0))) {
      const isFolder = way !== path;
      const [name, kind] = [way.toLowerCase(), `${isFolder ? 'in ' : ''}${way}`];
      const known = kinds.get(name);
      if (known !== undefined && !(isFolder && known === kind)) return false;
      // Whatever a known folder lies in is known with it.
      if (known) break;
      own.push([name, kind]);
    }
    for (const [name, kind] of own) kinds.set(name, kind);
    return true;
  };
  for (const path of paths) take(path);
  return take;
}
