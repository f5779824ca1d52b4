import { randomUUID } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { localDocumentPath, safeContextPath } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { standingAt } from '../../base/files/index.ts';
import { canPublishContext, type DocumentChange } from '../../repositories/context/index.ts';
import { type ContextDocument, contextDocument } from './documents.ts';

export interface ContextChange extends DocumentChange {
  title: string;
  content: string;
}

/**
 * Compares the Markdown files of a working folder with the documents as they were when it was prepared, and
 * hands every changed, added or moved one over. Answers how many there were.
 */
export async function syncWebsiteContext(
  folder: string,
  documents: readonly unknown[],
  save: (change: ContextChange) => unknown,
): Promise<number> {
  const context = join(folder, '.trellane/context');
  if (!canPublishContext(context)) return 0;
  const known = new Map(
    documents
      .map((value) => contextDocument.parse(value))
      .map((document) => [localDocumentPath(document), document]),
  );
  // Through a linked folder the files of anybody would be taken for the website's.
  await ownFolder(join(folder, '.trellane'));
  const files = await markdownFiles(context);
  const missing = [...known].filter(([path]) => !files.has(path)).map(([, document]) => document);

  const changed = [...files].flatMap(([path, content]) => {
    const hash = hashOf(content);
    const present = known.get(path);
    if (present?.content_hash === hash) return [];
    const moved = present ? [] : missing.filter(({ content_hash }) => content_hash === hash);
    return [{ path, content, document: present ?? (moved.length === 1 ? moved[0] : undefined) }];
  });
  try {
    for (const { path, content, document } of changed)
      await save({ ...identityOf(path, document), content });
  } catch (error) {
    const unsynced = join(folder, `.trellane/unsynced-${randomUUID()}.json`);
    const list = changed.map(({ path, content }) => ({ path, content }));
    await writeFile(unsynced, `${JSON.stringify(list, null, 2)}\n`, { flag: 'wx', mode: 0o600 });
    throw error;
  }
  return changed.length;
}

function identityOf(path: string, document: ContextDocument | undefined) {
  if (!document) return { path, title: posix.basename(path, '.md') };
  const { id, revision, title } = document;
  if (!revision) throw new Error('A context revision is missing; preserve the local edit.');
  const from = localDocumentPath(document);
  return from === path
    ? { id, revision, title, path: document.path }
    : { id, revision, title, path, from };
}

async function markdownFiles(context: string): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  const walk = async (prefix: string) => {
    const folder = join(context, prefix);
    await ownFolder(folder);
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = `${prefix}${entry.name}`;
      if (entry.name === '.git') continue;
      if (entry.isDirectory()) await walk(`${path}/`);
      else if (entry.isFile() && safeContextPath(path))
        files.set(path, await readFile(join(context, path), 'utf8'));
    }
  };
  await walk('');
  return files;
}

async function ownFolder(path: string) {
  if (!(await standingAt(path))?.isDirectory())
    throw new Error('Context directory was replaced; local edits were not uploaded.');
}
