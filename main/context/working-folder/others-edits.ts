import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { z } from 'zod';
import { repositoryAddress } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { move } from '../../../shared/move.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import {
  editsSince,
  type OnSetAside,
  othersFolder,
  takeOut,
  walkFiles,
} from '../../repositories/context/index.ts';
import {
  type FolderIdentity,
  keyOf,
  privateFolder,
  type WebsiteIdentity,
  websiteFolder,
} from './layout.ts';

const COPIES = ['context', 'skills'] as const;
/** What AI tools follow wherever they find it in the folder in which they start; many disks take it in any letters. */
const INSTRUCTIONS = [
  ...['agents.md', 'agents.override.md', 'claude.md', 'claude.local.md'],
  ...['.mcp.json', '.agents', '.claude', '.codex'],
];

/** Of each place in a working folder, the digests of its files by their paths. */
const written = z.record(z.string(), z.record(z.string(), z.string()));
type Written = z.infer<typeof written>;

/** Of a conversation, or of a website, in which its terminals work. */
type OwnedFolder = FolderIdentity | WebsiteIdentity;

const folderOf = (root: string, identity: OwnedFolder) =>
  'chatId' in identity
    ? join(root, 'conversations', keyOf(identity))
    : websiteFolder(root, identity);
const noteOf = (root: string, identity: OwnedFolder) =>
  join(root, 'own-edits', `${basename(folderOf(root, identity))}.json`);

/** Remembers what those who work in a folder have left there for whoever works there next. */
export async function noteOwnEdits(root: string, identity: OwnedFolder): Promise<void> {
  const own = await writtenIn(folderOf(root, identity));
  await privateFolder(join(root, 'own-edits'));
  await atomicFile(noteOf(root, identity), JSON.stringify(own));
}

/** The app writes none above its folders, where AI tools look for instructions, too. */
export async function takeOutInstructionsAbove(
  root: string,
  org: string,
  onSetAside: OnSetAside,
): Promise<void> {
  const parents = ['conversations', 'websites', 'terminal-conversations'];
  for (const above of [root, ...parents.map((name) => join(root, name))]) {
    const paths = Object.keys(await instructionsIn(above));
    if (!paths.length) continue;
    const folder = await moveOut(paths, above, join(root, 'instructions'));
    const repository = repositoryAddress({ org, kind: 'context' });
    onSetAside({ repository, folder, paths, byOthers: true });
  }
}

/**
 * Every program of the account can write into these folders, and so can the agent of another website. Takes out what has
 * come there since the edits of those who work there were saved, before anybody is told of it.
 */
export async function takeOutOthersEdits(
  root: string,
  identity: OwnedFolder,
  siteId: string | null,
  onSetAside: OnSetAside,
): Promise<void> {
  const folder = folderOf(root, identity);
  const note = await readFile(noteOf(root, identity), 'utf8').catch(() => undefined);
  const known = written.safeParse(parsedJson(note ?? '')).data ?? {};
  const place = { org: identity.orgId, ...(siteId && { site: siteId }) };
  for (const [name, files] of Object.entries(await writtenIn(folder))) {
    const paths = Object.keys(files).filter((path) => files[path] !== known[name]?.[path]);
    if (!paths.length) continue;
    const kind = COPIES.find((copy) => copy === name);
    const aside = kind
      ? await takeOut(join(folder, '.trellane', kind), paths)
      : await moveOut(paths, folder, join(folder, '.trellane/instructions'));
    const repository = repositoryAddress({ ...place, kind: kind ?? 'context' });
    onSetAside({ repository, folder: aside, paths, byOthers: true });
  }
}

async function moveOut(paths: readonly string[], folder: string, to: string): Promise<string> {
  const aside = othersFolder(to);
  for (const path of paths) {
    await privateFolder(dirname(join(aside, path)));
    await move(join(folder, path), join(aside, path));
  }
  return aside;
}

async function writtenIn(folder: string): Promise<Written> {
  const found: Written = { instructions: await instructionsIn(folder) };
  for (const copy of COPIES) found[copy] = await editsSince(join(folder, '.trellane', copy));
  return found;
}

async function instructionsIn(folder: string): Promise<Record<string, string>> {
  const present = await readdir(folder).catch((): string[] => []);
  const found: Record<string, string> = {};
  const note = async (path: string) => {
    // A tool follows a link like a file, whatever it leads to by then.
    const isFile = (await standingAt(join(folder, path)))?.isFile();
    found[path] = isFile ? hashOf(await readFile(join(folder, path))) : randomUUID();
  };
  for (const name of present.filter((one) => INSTRUCTIONS.includes(one.toLowerCase())))
    if ((await standingAt(join(folder, name)))?.isDirectory())
      for await (const path of walkFiles(join(folder, name), () => true))
        await note(`${name}/${path}`);
    else await note(name);
  return found;
}
