import { sql } from 'kysely';
import type { FigmaReference } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { figmaLinksIn } from './figma-links.ts';

const MOST_IN_MESSAGE = 20;
const MOST_IN_DOCUMENT = 200;

/** Whoever shares a design again may have opened it to the website's account meanwhile. */
export const checkedAgain = sql<FigmaReference['verification']>`case figma_references.verification
  when 'unavailable' then 'unverified' else figma_references.verification end`;

/** People who share the same designs at once, each in an order of their own, would wait for each other. */
export const oneByOne = (open: Database, siteId: string) =>
  sql`select pg_advisory_xact_lock(hashtextextended(${`designs of ${siteId}`}, 0))`.execute(open);

/** Remembers the designs that somebody shares in a website's conversation. Answers whether there were any. */
export async function rememberShared(
  open: Database,
  siteId: string,
  message: string,
  at = new Date(),
): Promise<boolean> {
  const links = figmaLinksIn(message);
  if (!links.length) return false;
  const kept = links.slice(0, MOST_IN_MESSAGE);
  await oneByOne(open, siteId);
  await open
    .insertInto('figma_references')
    // The first of them gets the highest place.
    .values(
      kept
        .toReversed()
        .map((link) => ({ ...rowOf(siteId, link), source: 'chat', first_seen_at: at })),
    )
    .onConflict((conflict) =>
      conflict.columns(['site_id', 'file_key', 'node_id']).doUpdateSet({
        removed: false,
        position: sql<string>`excluded.position`,
        verification: checkedAgain,
      }),
    )
    .execute();
  const capture = { found: links.length, kept: kept.length, at };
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
  await oneByOne(open, siteId);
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

/** The website's documents no longer speak of some designs. */
export async function forgetDropped(open: Database, siteId: string): Promise<void> {
  await oneByOne(open, siteId);
  await open
    .updateTable('figma_references')
    .set({ notes_in_document: false })
    .where('site_id', '=', siteId)
    .where('notes_in_document', '=', true)
    .where(({ exists, not, selectFrom }) =>
      not(
        exists(
          selectFrom('documents')
            .select('documents.id')
            .where('documents.site_id', '=', siteId)
            .where(sql<boolean>`position('/' || file_key in content) > 0`),
        ),
      ),
    )
    .execute();
}

/** A conversation without a website gets one: the designs that were shared in it come along. */
export async function rememberConversation(
  open: Database,
  siteId: string,
  chatId: string,
): Promise<boolean> {
  const messages = await open
    .selectFrom('messages')
    .select(['content', 'created_at'])
    .where('chat_id', '=', chatId)
    .where('role', '=', 'user')
    .where('content', 'like', '%figma.com/%')
    .orderBy('position')
    .execute();
  let hasDesigns = false;
  for (const { content, created_at } of messages)
    if (await rememberShared(open, siteId, content, created_at)) hasDesigns = true;
  return hasDesigns;
}

export const rowOf = (
  site_id: string,
  { fileKey, nodeId }: { fileKey: string; nodeId: string },
) => ({
  site_id,
  file_key: fileKey,
  node_id: nodeId,
});
