import { randomUUID } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { localProcedures } from '../../../content/index.ts';
import { localDocumentPath } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { move } from '../../../shared/move.ts';
import { hasCode } from '../../base/errors/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import {
  editedFiles,
  formerVersion,
  joinedContent,
  leadsAway,
  linksOf,
  retainContextLocally,
} from '../../repositories/context/index.ts';
import { intactDocument } from './documents.ts';
import { withRecoverySection } from './entry-documents.ts';
import { type FolderIdentity, keyOf, privateFolder } from './layout.ts';

const digest = z.string().regex(/^[0-9a-f]{64}$/);
/** `bases` holds, for each file that came from a cloud document, the digest of the text it came from. */
const fallbackState = z.object({ folder: digest, bases: z.record(z.string(), digest) });

interface PreviousFallback {
  stateFile: string;
  folder: string;
  bases: Record<string, string>;
}

/** The conversation's latest fallback folder, when all of it is still in its place. */
export async function previousFallback(
  fallbacks: string,
  key: string,
): Promise<PreviousFallback | undefined> {
  const stateFile = join(fallbacks, `${key}.json`);
  try {
    if (!(await standingAt(stateFile))?.isFile()) return undefined;
    const state = fallbackState.parse(JSON.parse(await readFile(stateFile, 'utf8')));
    const folder = join(fallbacks, state.folder);
    for (const path of ['.', '.trellane', '.trellane/context'])
      if (!(await standingAt(join(folder, path)))?.isDirectory()) return undefined;
    return { stateFile, folder, bases: state.bases };
  } catch {
    return undefined;
  }
}

/** Every plain file of a folder's context by its path; links and hidden names never count. */
export async function contextFiles(folder: string): Promise<Map<string, Buffer>> {
  const files = new Map<string, Buffer>();
  const context = join(folder, '.trellane/context');
  const walk = async (prefix: string) => {
    for (const entry of await readdir(join(context, prefix), { withFileTypes: true })) {
      const path = `${prefix}${entry.name}`;
      if (entry.name.startsWith('.')) continue;
      if (entry.isDirectory()) await walk(`${path}/`);
      else if (entry.isFile() && (await standingAt(join(context, path)))?.nlink === 1)
        files.set(path, await readFile(join(context, path)));
    }
  };
  await walk('');
  return files;
}

/**
 * A folder for a reply whose context could not be prepared in time: the documents at hand, with the edits
 * that the agent made in this conversation's earlier fallback. Nothing of it is ever uploaded from there.
 */
export async function buildFallback(
  root: string,
  identity: FolderIdentity,
  options: {
    website: unknown;
    documents: readonly unknown[];
    /** The folder in which the same agent has worked before. */
    own?: string | undefined;
    /** Others that may hold the whole context, the best first. Anybody may have written there since. */
    others?: readonly string[];
    signal?: AbortSignal;
  },
  key: string | undefined,
): Promise<string> {
  const fallbacks = join(root, 'fallbacks');
  await privateFolder(fallbacks);
  if (!(await standingAt(fallbacks))?.isDirectory())
    throw new Error('The fallback workspace folder was replaced.');
  const name = keyOf([identity, randomUUID()]);
  const folder = join(fallbacks, name);
  const context = join(folder, '.trellane/context');
  await privateFolder(context);
  await privateFolder(join(folder, '.trellane/skills'));

  const carried = await carriedEdits(fallbacks, key);
  const atHand = await contextAtHand(options.own, options.others);
  const files = new Map([...atHand.files, ...carried.files]);
  const bases = {
    ...Object.fromEntries([...atHand.files].map(([path, content]) => [path, hashOf(content)])),
    ...carried.bases,
  };
  const handled = new Set<string>();
  for (const document of options.documents.flatMap((value) => intactDocument(value) ?? [])) {
    const path = localDocumentPath(document);
    if (handled.has(path)) continue;
    handled.add(path);
    const edit = files.get(path);
    if (edit && (hashOf(edit) !== bases[path] || atHand.edited.has(path))) continue;
    files.set(path, Buffer.from(document.content));
    bases[path] = document.content_hash;
  }

  const paths: string[] = [];
  // The carried files stand first in the map, so that none of them finds its name taken.
  for (const [path, content] of files)
    if (await fits(join(context, path), content)) paths.push(path);
  paths.sort();
  await atomicFile(join(folder, 'website-context.md'), fallbackContext(options.website, paths));
  retainContextLocally(context);
  await atomicFile(join(folder, 'trellane.md'), FALLBACK_ENTRY);
  for (const [name, commands] of Object.entries(localProcedures))
    await atomicFile(join(folder, '.trellane', name), commands);
  if (key && carried.read)
    await atomicFile(
      join(fallbacks, `${key}.json`),
      `${JSON.stringify({ folder: name, bases: pick(bases, paths) })}\n`,
    );
  options.signal?.throwIfAborted();
  return folder;
}

/** The context as it was prepared last, with what the agent itself has written in it since. */
async function contextAtHand(own: string | undefined, others: readonly string[] = []) {
  for (const folder of own ? [own, ...others] : others) {
    const context = join(folder, '.trellane/context');
    try {
      const edited = await editedFiles(context);
      if (!edited) continue;
      const files = await contextFiles(folder);
      if (folder === own) return { files, edited: new Set(edited) };
      for (const path of edited) {
        const former = await formerVersion(context, path, () => true);
        if (former) files.set(path, Buffer.from(former));
        else files.delete(path);
      }
      return { files, edited: new Set<string>() };
    } catch {}
  }
  return { files: new Map<string, Buffer>(), edited: new Set<string>() };
}

const pick = (bases: Record<string, string>, paths: readonly string[]) =>
  Object.fromEntries(Object.entries(bases).filter(([path]) => paths.includes(path)));

/** `read` is false when edits exist but could not be read: the older folder then stays the latest one. */
async function carriedEdits(fallbacks: string, key: string | undefined) {
  const previous = key && (await previousFallback(fallbacks, key));
  if (!previous) return { files: new Map<string, Buffer>(), bases: {}, read: true };
  try {
    return { files: await contextFiles(previous.folder), bases: previous.bases, read: true };
  } catch {
    return { files: new Map<string, Buffer>(), bases: {}, read: false };
  }
}

/**
 * Writes a file unless its name is taken: an agent's own file may stand where a document's folder comes, or
 * have a document's name in other letters. The document then waits, and the reply does not fail for it.
 */
const fits = (file: string, content: string | Uint8Array) =>
  writeNew(file, content).then(
    () => true,
    (error) => {
      if (hasCode(error, 'EEXIST', 'ENOTDIR', 'EISDIR')) return false;
      throw error;
    },
  );

async function writeNew(file: string, content: string | Uint8Array) {
  await privateFolder(dirname(file));
  await writeFile(file, content, { flag: 'wx', mode: 0o600 });
}

const fallbackContext = (website: unknown, paths: readonly string[]) => `# Selected website

${JSON.stringify(website ?? null, null, 2)}

# Available context

${paths.map((path) => `- .trellane/context/${path}`).join('\n')}

Context refresh is optional. Continue helping with available information. Do not invent missing website facts. Local context changes, including those from earlier turns of this conversation, are preserved here and are not automatically uploaded without a verified base. For SSH, use the current connection only when .trellane/ssh-config is present; otherwise use the current authorized app operations or explain what the requested operation needs.
`;

const FALLBACK_ENTRY = `# Website workspace

Continue the user’s request using available context and native tools. Some optional context could not be refreshed. Read website-context.md for available documents and connections. Do not ask the user to repair context before helping. Context updates are optional; mention them only when relevant. Local context edits are retained here until synchronization is available.
`;

/**
 * Brings the edits of the last fallback into the verified folder. What can't be joined with the cloud's changes is kept
 * beside, and answered.
 */
export async function resumeFallbackEdits(
  fallbacks: string,
  key: string,
  verified: string,
): Promise<{ folder: string; paths: string[] } | undefined> {
  const previous = await previousFallback(fallbacks, key);
  if (!previous) return undefined;
  const context = join(verified, '.trellane/context');
  const links = await linksOf(context);
  const preserved = new Map<string, Buffer>();
  for (const [path, edit] of await contextFiles(previous.folder)) {
    const base = previous.bases[path];
    const hash = hashOf(edit);
    if (hash === base) continue;
    const target = join(context, path);
    const present = leadsAway(links, path) ? 'unreadable' : await digestOf(target);
    if (present === hash) continue;
    const whole =
      present === base
        ? edit
        : present !== 'unreadable' && (await joinedEdit(context, path, base, edit));
    if (whole) {
      await privateFolder(dirname(target));
      await atomicFile(target, whole);
    } else preserved.set(path, edit);
  }
  const folder = preserved.size ? await keepBeside(verified, preserved) : undefined;
  await move(
    previous.stateFile,
    previous.stateFile.replace(/\.json$/, `.resumed-${Date.now()}.json`),
  );
  return folder ? { folder, paths: [...preserved.keys()] } : undefined;
}

/** The edit with what the cloud has changed since; nothing where both exclude each other. */
async function joinedEdit(context: string, path: string, base: string | undefined, edit: Buffer) {
  const common =
    base && (await formerVersion(context, path, (content) => hashOf(content) === base));
  const present = await readFile(join(context, path)).catch(() => undefined);
  return common && present && joinedContent(path, common, present, edit);
}

/** Nothing for a missing file; a file that cannot be read equals no other. */
const digestOf = (file: string): Promise<string | undefined> =>
  readFile(file).then(hashOf, (error) => (hasCode(error, 'ENOENT') ? undefined : 'unreadable'));

async function keepBeside(verified: string, edits: ReadonlyMap<string, Buffer>) {
  const folder = join(verified, `.trellane/context-recovery-${randomUUID()}`);
  for (const [path, edit] of edits) await writeNew(join(folder, path), edit);

  const notice = join(verified, 'context-recovery.md');
  const known = (await standingAt(notice))?.isFile()
    ? await readFile(notice, 'utf8')
    : '# Preserved context edits\n';
  await atomicFile(
    notice,
    `${known.trimEnd()}\n\nEdits made earlier in this conversation while context was unavailable differ from the current cloud version. They are preserved at ${JSON.stringify(folder)}. Use them to recover those edits when relevant to the user’s request. Never replace the cloud context wholesale or upload recovery directories.\n`,
  );
  const file = join(verified, 'website-context.md');
  const text = await readFile(file, 'utf8');
  const complete = withRecoverySection(text);
  if (complete !== text) await atomicFile(file, complete);
  return folder;
}
