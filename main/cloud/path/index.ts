import { z } from 'zod';

const isUuid = (text: string) => z.uuid().safeParse(text).success;

/**
 * A test for paths of the cloud service, which answers the ids of a path that fits one of the patterns.
 * `{id}` stands for a lower-case UUID, `{any}` for 36 lower-case hexadecimal digits and dashes in any
 * order; the rest of a pattern is a regular expression.
 */
export function cloudPath(...patterns: string[]): (path: string) => string[] | undefined {
  const tests = patterns.map(onePath);
  return (path) => {
    for (const test of tests) {
      const ids = test(path);
      if (ids) return ids;
    }
  };
}

function onePath(pattern: string) {
  const checked = [...pattern.matchAll(/\{(id|any)\}/g)].map(([, kind]) => kind === 'id');
  const form = new RegExp(`^${pattern.replaceAll(/\{(?:id|any)\}/g, '([0-9a-f-]{36})')}$`);
  return (path: string) => {
    const ids = form.exec(path)?.slice(1);
    return ids?.every((id, place) => !checked[place] || isUuid(id)) ? ids : undefined;
  };
}

/** Where the context and skills repositories are reached. */
export const REPOSITORY_PATHS = [
  '/api/workspaces/{id}/repositories/skills',
  '/api/workspaces/{id}/sites/{id}/repositories/context',
  '/api/workspaces/{id}/sites/{id}/repositories/skills',
];

/** The window reads the workspace's own context on this computer only, but its files travel like any others. */
export const REPOSITORY_TRANSFER_PATHS = [
  ...REPOSITORY_PATHS,
  '/api/workspaces/{id}/repositories/context',
];
