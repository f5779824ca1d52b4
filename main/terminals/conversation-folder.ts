import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { TerminalProgram } from '../../shared/bridge/index.ts';
import { atomicLink, standingAt } from '../base/files/index.ts';
import { identityKey, type TerminalIdentity } from './identity.ts';

const SHARED_ENTRIES = ['.trellane', 'trellane.md', 'website-context.md'];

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
): Promise<string> {
  const parent = join(base, 'terminal-conversations');
  if (!(await isOwnFolder(parent))) await mkdir(parent, { recursive: true, mode: 0o700 });
  const folder = join(parent, identityKey(scope));
  const exists = await isOwnFolder(folder);
  if (!exists && resume && program === 'codex')
    throw new Error(
      'This older Codex tab has no saved resume location. Its transcript is preserved; open a new Codex conversation to continue.',
    );
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of SHARED_ENTRIES) await linkTo(join(shared, name), join(folder, name));
  return folder;
}

async function isOwnFolder(path: string): Promise<boolean> {
  const found = await standingAt(path);
  if (found && !found.isDirectory())
    throw new Error('The terminal conversation folder was replaced. Its files were preserved.');
  return found !== undefined;
}

async function linkTo(target: string, link: string) {
  const found = await standingAt(link);
  if (found && !found.isSymbolicLink())
    throw new Error('This terminal has local context edits. They were preserved.');
  await atomicLink(link, target);
}
