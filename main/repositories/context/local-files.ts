import fs from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { blobId } from '../../../shared/git/index.ts';
import { withLineEnds } from '../../../shared/line-ends.ts';
import { hasCode } from '../../base/errors/index.ts';
import { gitLibrary } from './git-library.ts';
import { plainFile } from './plain-tree.ts';
import type { TrackedFile } from './repository.ts';

const hasExecuteBit = (mode: number) => (mode & 0o111) !== 0;
// Windows does not even say it of the program that runs here.
const KEEPS_EXECUTE_BITS = hasExecuteBit(fs.statSync(process.execPath).mode);

/** Where the system does not keep it, a file is what it was in the cloud. */
export const isExecutable = (mode: number, known: TrackedFile | undefined) =>
  KEEPS_EXECUTE_BITS ? hasExecuteBit(mode) : known?.executable === true;

/** The file is there, and the system lets nobody of this account read it. */
export const isClosed = (error: unknown) => hasCode(error, 'EACCES', 'EPERM');

/**
 * A file on disk as Git would hold it; nothing where there is none, "other" where no file could stand or be read. Where
 * only its line ends are others than those of the known file, or of another version that is named, it is that one.
 */
export async function localFile(
  path: string,
  known?: TrackedFile,
  versions: readonly string[] = [],
): Promise<TrackedFile | 'other' | undefined> {
  try {
    const state = await plainFile(path);
    if (!state) return undefined;
    const oid = idAmong(await readFile(path), known ? [known.oid, ...versions] : versions);
    return { oid, executable: isExecutable(state.mode, known) };
  } catch (error) {
    if (hasCode(error, 'ENOTDIR') || isClosed(error) || (await isFolder(path))) return 'other';
    throw error;
  }
}

function idAmong(content: Buffer, known: readonly string[]): string {
  const own = blobId(content);
  if (known.includes(own) || !known.length || content.includes(0)) return own;
  // One sign for each byte, whatever they stand for.
  const text = withLineEnds(content.toString('latin1'), '\n');
  const variants = [text, withLineEnds(text, '\r\n')].map((one) =>
    blobId(Buffer.from(one, 'latin1')),
  );
  return variants.find((id) => known.includes(id)) ?? own;
}

const isFolder = (path: string) =>
  readdir(path).then(
    () => true,
    () => false,
  );

/** Every path below a folder in the order in which it is listed, Git's own folders left out. */
export async function* walkFiles(
  dir: string,
  enter: (path: string, name: string, folder: boolean) => boolean | Promise<boolean>,
  prefix = '',
): AsyncGenerator<string> {
  for (const entry of await readdir(join(dir, prefix), { withFileTypes: true })) {
    if (entry.name === '.git') continue;
    const path = `${prefix}${entry.name}`;
    if (!(await enter(path, entry.name, entry.isDirectory()))) continue;
    if (entry.isDirectory()) yield* walkFiles(dir, enter, `${path}/`);
    else yield path;
  }
}

type Known = Pick<ReadonlySet<string>, 'has'>;

/** Whether a path counts as content: everything that is tracked, and what no ignore rule names. */
export function ownPath(
  dir: string,
  { files, folders }: { files: Known; folders: Known },
  system = fs,
) {
  const rules = readOnce(system);
  return async (path: string, _name: string, folder: boolean) =>
    files.has(path) ||
    folders.has(path) ||
    // A rule that ends in a slash names folders only, and is told of them by theirs.
    !(await (
      await gitLibrary()
    ).isIgnored({
      fs: rules,
      dir,
      filepath: folder ? `${path}/` : path,
    }));
}

/** Git's library reads all rules again for every path, which takes minutes for thousands of them. */
function readOnce(system: typeof fs): typeof fs {
  const { stat, readFile } = system.promises;
  const once = <Answer>(read: (path: string, options?: object) => Promise<Answer>) => {
    const answers = new Map<string, Promise<Answer>>();
    return (path: string, options?: object) => {
      const answer = answers.get(path) ?? read(path, options);
      answers.set(path, answer);
      return answer;
    };
  };
  const promises = {
    ...system.promises,
    stat: once(stat as never),
    readFile: once(readFile as never),
  };
  return { ...system, promises } as unknown as typeof fs;
}

/** Thousands of files that everybody can install again; they would leave a repository no room for anything else. */
const INSTALLED = 'node_modules';

/** The same for what a context or skills repository takes. */
export const ownContextPath = (dir: string, tracked: Parameters<typeof ownPath>[1]) => {
  const own = ownPath(dir, tracked);
  return async (...[path, name, folder]: Parameters<typeof own>) =>
    path.split('/').includes(INSTALLED)
      ? tracked.files.has(path) || tracked.folders.has(path)
      : own(path, name, folder);
};
