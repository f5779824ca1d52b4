import fs from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, posix, resolve } from 'node:path';
import { ownPath } from '../../repositories/context/index.ts';

/** Left by macOS in every folder that somebody has looked at. */
const LEFT_BY_SYSTEM = '.DS_Store';

/**
 * Tells what may be part of an Action's change from what only lies beside it. Everything that the repository knows
 * counts, and else what neither its own rules nor the person's Git settings ignore.
 */
export async function ownFiles(dir: string, known: Iterable<string>) {
  const files = new Set(known);
  const folders = new Set<string>();
  for (const file of files)
    for (let folder = posix.dirname(file); folder !== '.'; folder = posix.dirname(folder)) {
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  const isOwn = ownPath(dir, { files, folders }, await withPersonalRules(dir));
  return async (...[path, name, folder]: Parameters<typeof isOwn>) =>
    name !== LEFT_BY_SYSTEM && isOwn(path, name, folder);
}

/**
 * The file system as Git sees it for this person: what their own settings ignore in every folder stands before the rules
 * of the repository, which may say otherwise.
 */
async function withPersonalRules(dir: string): Promise<typeof fs> {
  const rules = await personalRules();
  const exclude = resolve(dir, '.git/info/exclude');
  const isExclude = (path: unknown) => resolve(String(path)) === exclude;
  const promises = {
    ...fs.promises,
    stat: (...call: Parameters<typeof stat>) => stat(isExclude(call[0]) ? dir : call[0]),
    readFile: async (...call: Parameters<typeof readFile>) =>
      isExclude(call[0])
        ? `${rules}\n${await readFile(exclude, 'utf8').catch(() => '')}`
        : readFile(...call),
  };
  return { ...fs, promises } as unknown as typeof fs;
}

async function personalRules(): Promise<string> {
  const settings = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  let file = join(settings, 'git/ignore');
  for (const config of [join(settings, 'git/config'), join(homedir(), '.gitconfig')]) {
    const named = namedIn(await readFile(config, 'utf8').catch(() => ''));
    if (named) file = resolve(homedir(), named.replace(/^~\//, ''));
  }
  return readFile(file, 'utf8').catch(() => '');
}

/** The last one counts. */
function namedIn(config: string): string | undefined {
  const core = [...config.matchAll(/^\s*\[core\]([^[]*)/gim)].map(([, lines]) => lines).join('\n');
  const values = [...core.matchAll(/^\s*excludesfile\s*=\s*(.+?)\s*$/gim)];
  return values.at(-1)?.[1]?.replace(/^"(.*)"$/, '$1');
}
