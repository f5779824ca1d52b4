import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { localDocumentPath, readableText, safeContextPath } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { Row } from '../database/index.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import type { FileWrite } from './save.ts';

export type Document = Omit<Row<'documents'>, 'position'>;

export interface DocumentPlan {
  /** Documents as they stand after the save, only those that it changes. */
  changed: Document[];
  /** Repository paths that documents have left. */
  left: string[];
  /** What documents are called that had another title before. */
  titles: string[];
}

/**
 * What saving some files means for a website's documents: a document is the file at its path, so both change
 * in the same save, whoever makes it.
 */
export function planDocuments(
  siteId: string,
  documents: readonly Document[],
  files: readonly FileWrite[],
  fromTemplate: boolean,
): DocumentPlan {
  const plan: DocumentPlan = { changed: [], left: [], titles: [] };
  for (const file of files) {
    const named = file.id ? documents.find(({ id }) => id === file.id) : undefined;
    // A new title alone is not in the way of a move.
    const isRetitled = named !== undefined && named.revision !== file.revision;
    const isOnlyMoved =
      named && localDocumentPath(named) !== file.path && named.content === readText(file);
    if (file.id && (!named || (isRetitled && !isOnlyMoved))) throw changedElsewhere('document');
    const present = documents.find((document) => localDocumentPath(document) === file.path);
    if (named && present && present !== named)
      throw new Refusal(409, 'Another document already has this path.');
    const document = named ?? present;
    if (!document && !safeContextPath(file.path)) continue;

    const content = readText(file);
    // Whoever does not name a document has not read its title either.
    const newTitle = (document && !named) || isRetitled ? undefined : file.title;
    const title = newTitle || document?.title || posix.basename(file.path, '.md');
    const moved = document && localDocumentPath(document) !== file.path;
    if (moved) plan.left.push(localDocumentPath(document));
    if (document && !moved && document.content === content && document.title === title) continue;
    if (title !== (document?.title ?? posix.basename(file.path, '.md')) && !fromTemplate)
      plan.titles.push(`${file.path}: ${title}`);
    plan.changed.push({
      id: document?.id ?? file.newId ?? randomUUID(),
      site_id: siteId,
      path: moved || !document ? file.path : document.path,
      title,
      content,
      content_hash: hashOf(content),
      revision: (document?.revision ?? 0) + 1,
      source_path: document?.source_path ?? null,
      aliases: moved
        ? [...new Set([...document.aliases, document.path])]
        : (document?.aliases ?? []),
      customized: !fromTemplate,
      generated_at: document?.generated_at ?? new Date(),
    });
  }
  return { ...plan, changed: withoutTakenAliases(documents, plan.changed) };
}

/** A document answers to its old paths until another one takes them. */
function withoutTakenAliases(documents: readonly Document[], changed: readonly Document[]) {
  const taken = new Set(changed.map(({ path }) => path));
  const after = new Map([...documents, ...changed].map((document) => [document.id, document]));
  return [...after.values()].flatMap((document) => {
    const aliases = document.aliases.filter((alias) => !taken.has(alias));
    const same = aliases.length === document.aliases.length && !changed.includes(document);
    return same ? [] : [{ ...document, aliases }];
  });
}

function readText({ path, data }: FileWrite): string {
  const content = readableText(data);
  if (content !== undefined) return content;
  throw new Refusal(400, `The document ${path} is not a readable text.`);
}
