import { z } from 'zod';

const isUuid = (text: string) => z.uuid().safeParse(text).success;

/**
 * A test for paths of the cloud service, which answers the ids of a path that fits. `{id}` stands for a
 * lower-case UUID, `{any}` for 36 lower-case hexadecimal digits and dashes in any order.
 */
export function cloudPath(pattern: string): (path: string) => string[] | undefined {
  const checked = [...pattern.matchAll(/\{(id|any)\}/g)].map(([, kind]) => kind === 'id');
  const form = new RegExp(`^${pattern.replaceAll(/\{(?:id|any)\}/g, '([0-9a-f-]{36})')}$`);
  return (path) => {
    const ids = form.exec(path)?.slice(1);
    return ids?.every((id, place) => !checked[place] || isUuid(id)) ? ids : undefined;
  };
}
