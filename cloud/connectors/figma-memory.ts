import { sql } from 'kysely';
import type { Database } from '../database/index.ts';
import { figmaLinksIn } from './figma-links.ts';

const MOST_IN_MESSAGE = 20;
const MOST_IN_DOCUMENT = 200;

/** Remembers the designs that somebody shares in a website's conversation. Answers whether there were any. */
export async function rememberShared(
  open: Database,
  siteId: string,
  message: string,
): Promise<boolean> {
  const links = figmaLinksIn(message);
  if (!links.length) return false;
  const kept = links.slice(0, MOST_IN_MESSAGE);
  await open
    .insertInto('figma_references')
    // The first of them gets the highest place.
    .values(kept.toReversed().map((link) => ({ ...rowOf(siteId, link), source: 'chat' })))
    .onConflict((conflict) =>
      conflict.columns(['site_id', 'file_key', 'node_id']).doUpdateSet({
        removed: false,
        position: sql<string>`excluded.position`,
      }),
    )
    .execute();
  const capture = { found: links.length, kept: kept.length, at: new Date() };
  await open
    .insertInto('figma_captures')
    .values({ site_id: siteId, ...capture })
    .onConflict((conflict) => conflict.column('site_id').doUpdateSet(capture))
    .execute();
  return true;
}

/** The same for a document that was saved. It brings nothing back that somebody has removed. */
export async function rememberDocument(
  open: Database,
  siteId: string,
  text: string,
): Promise<void> {
  const links = figmaLinksIn(text).slice(0, MOST_IN_DOCUMENT);
  if (!links.length) return;
  await open
    .insertInto('figma_references')
    .values(
      links.map((link) => ({
        ...rowOf(siteId, link),
        source: 'document',
        notes_in_document: true,
      })),
    )
    .onConflict((conflict) =>
      conflict
        .columns(['site_id', 'file_key', 'node_id'])
        .doUpdateSet({ notes_in_document: true })
        .where('figma_references.notes_in_document', '=', false),
    )
    .execute();
}

export const rowOf = (
  site_id: string,
  { fileKey, nodeId }: { fileKey: string; nodeId: string },
) => ({
  site_id,
  file_key: fileKey,
  node_id: nodeId,
});
