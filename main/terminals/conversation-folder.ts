import { mkdir, rename } from 'node:fs/promises';
import { join, parse } from 'node:path';
import type { TerminalProgram } from '../../shared/bridge/index.ts';
import { atomicLink, standingAt } from '../base/files/index.ts';
import { identityKey, type TerminalIdentity } from './identity.ts';

const SHARED_ENTRIES = ['.trellane', 'trellane.md', 'website-context.md'];

export interface ConversationFolder {
  folder: string;
  /** What a program had put in the place of a link: the names under which it lies there now. */
  setAside: string[];
}

/**
 * The folder of an AI tool's tab. The tools keep their conversations by folder, so each tab has one of its
 * own, with links into the website's shared one.
 */
export async function conversationDirectory(
  base: string,
  {
    scope,
    shared,
    resume,
    program,
  }: { scope: TerminalIdentity; shared: string; resume: boolean; program: TerminalProgram },
): Promise<ConversationFolder> {
  const parent = join(base, 'terminal-conversations');
  if (!(await isOwnFolder(parent))) await mkdir(parent, { recursive: true, mode: 0o700 });
  const folder = join(parent, identityKey(scope));
  const exists = await isOwnFolder(folder);
  if (!exists && resume && program === 'codex')
    throw new Error(
      'This older Codex tab has no saved resume location. Its transcript is preserved; open a new Codex conversation to continue.',
    );
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const setAside: string[] = [];
  for (const name of SHARED_ENTRIES) {
    const found = await standingAt(join(folder, name));
    if (found && !found.isSymbolicLink()) setAside.push(await moveAside(folder, name));
    await atomicLink(join(folder, name), join(shared, name));
  }
  return { folder, setAside };
}

async function moveAside(folder: string, entry: string): Promise<string> {
  const { name, ext } = parse(entry);
  for (let count = 1; ; count++) {
    const aside = `${name}-set-aside-${count}${ext}`;
    if (await standingAt(join(folder, aside))) continue;
    await rename(join(folder, entry), join(folder, aside));
    return aside;
  }
}

async function isOwnFolder(path: string): Promise<boolean> {
  const found = await standingAt(path);
  if (found && !found.isDirectory())
    throw new Error('The terminal conversation folder was replaced. Its files were preserved.');
  return found !== undefined;
}
