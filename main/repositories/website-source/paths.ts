import { SourceUnfit } from '../../base/errors/index.ts';

const FORBIDDEN = /[\\:<>"|?*]/;
const DEVICE = /^(?:con|prn|aux|nul|com[0-9]|lpt[0-9])(?:\.|$)/i;

/** A path that means the same file on every system, and never one of Git's own. */
export const safeSourcePath = (path: string): boolean =>
  path
    .split('/')
    .every(
      (part) =>
        !['', '.', '..', '.git'].includes(part.toLowerCase()) &&
        !FORBIDDEN.test(part) &&
        [...part].every((character) => character >= ' ') &&
        !/[. ]$/.test(part) &&
        !DEVICE.test(part),
    );

/** Names the file for which a source can't stand where it is wanted. */
export const unfitFor = (sentence: string, path: string) =>
  new SourceUnfit(`${sentence} The file is ${path}.`);

/** The folders on a path that programs fill by themselves. */
export function dependencyFolders(path: string): string[] {
  const parts = path.split('/').slice(0, -1);
  return parts.flatMap((part, index) =>
    part === 'node_modules' || (part === 'vendor' && index === 0)
      ? [parts.slice(0, index + 1).join('/')]
      : [],
  );
}
