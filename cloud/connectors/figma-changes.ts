/*
 * Changes the list of Figma links that a website keeps: adding one, saving its notes and removing
 * it. Each change first passes assertEditable, so nothing is written for a disabled website.
 * Removing only marks the row, which is why adding the same design later finds it again, and
 * adding also starts a check of whether the website's Figma account can open its links.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import type { FigmaReference, FigmaReferenceNotes } from '../../shared/cloud/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { answeredOnce } from '../http/answered-once.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import type { Access } from '../rights/index.ts';
import { checkFigmaLinks } from './figma-checks.ts';
import { figmaLinksIn } from './figma-links.ts';
import { checkedAgain, rowOf } from './figma-memory.ts';
import { recordOf, referenceGone } from './figma-references.ts';
import { siteDisabled, siteToChooseFor } from './who-chooses.ts';

/** Whoever adds a link likes to see its name at once, but not at any price. */
const PATIENCE = 3000;

/** Puts a design first in the list, whether it is new there or not. */
export async function addReference(
  services: Services,
  access: Access,
  { siteId, link }: { siteId: string; link: string },
): Promise<{ result: 'added' | 'restored' | 'existing' }> {
  const { database } = services;
  await assertEditable(database, access, siteId);
  // Only the first design in the pasted text counts; further links are ignored.
  const [design] = figmaLinksIn(link);
  if (!design) throw new Refusal(400, 'Paste a Figma design file or frame link.');
  const row = rowOf(siteId, design);
  const result = await transaction(database, async (open) => {
    const added = await open
      .insertInto('figma_references')
      .values({ ...row, source: 'added' })
      .onConflict((conflict) => conflict.doNothing())
      .returning('id')
      .executeTakeFirst();
    // No row comes back when the website already has this design, even a removed one; the existing
    // row is then brought forward instead.
    if (added) return 'added';
    const known = await open
      .selectFrom('figma_references')
      .select(['id', 'removed'])
      .where((reference) => reference.and(row))
      .forUpdate()
      .executeTakeFirstOrThrow();
    // The row stays locked since it was read, so the answer below tells what it was before this
    // update. A new number from the sequence puts it ahead of the others, and a design that was
    // unavailable becomes due for another check.
    await open
      .updateTable('figma_references')
      .set({
        removed: false,
        position: sql<string>`nextval('figma_reference_order')`,
        verification: checkedAgain,
      })
      .where('id', '=', known.id)
      .execute();
    return known.removed ? 'restored' : 'existing';
  });
  // This has to follow the transaction: the check reads through the database itself and would not
  // see a row that isn't committed yet.
  const checked = await checkFigmaLinks(services, siteId);
  // The check goes on when the pause wins, and its end never rejects, so a failing check doesn't
  // fail the adding. Without a connected account there is nothing to wait for.
  await Promise.race([checked?.end, pause(checked ? PATIENCE : 0)]);
  return { result };
}

interface NotesChange {
  siteId: string;
  id: string;
  userId: string;
  change: FigmaReferenceNotes;
}

export async function saveReferenceNotes(
  database: Database,
  access: Access,
  { siteId, id, userId, change }: NotesChange,
): Promise<Sendable<FigmaReference>> {
  await assertEditable(database, access, siteId);
  const { revision, requestId, notes } = change;
  return transaction(database, (open) =>
    answeredOnce(open, { requestId, userId }, async () => {
      // The revision in the condition lets only one of two simultaneous changes through: both send
      // 4, the first stores 5, and the second then matches no row.
      const saved = await open
        .updateTable('figma_references')
        .set({ notes, revision: revision + 1 })
        .where('id', '=', id)
        .where('site_id', '=', siteId)
        .where('removed', '=', false)
        .where('revision', '=', revision)
        .returningAll()
        .executeTakeFirst();
      if (saved) return recordOf(saved);
      // Nothing was saved, so this tells the two reasons apart: the link is gone or removed, or it
      // is there with another revision.
      const known = await open
        .selectFrom('figma_references')
        .select('id')
        .where('id', '=', id)
        .where('site_id', '=', siteId)
        .where('removed', '=', false)
        .executeTakeFirst();
      if (!known) throw referenceGone();
      throw new Refusal(
        409,
        'Someone else changed this Figma link. Showing the latest links.',
        'revision_conflict',
      );
    }),
  );
}

/** It keeps its notes for whoever shares or adds it again. */
export async function removeReference(
  database: Database,
  access: Access,
  { siteId, id }: { siteId: string; id: string },
): Promise<void> {
  await assertEditable(database, access, siteId);
  // A link that is already removed matches too, so removing it twice succeeds; only an unknown id
  // is refused.
  const removed = await database
    .updateTable('figma_references')
    .set({ removed: true })
    .where('id', '=', id)
    .where('site_id', '=', siteId)
    .returning('id')
    .executeTakeFirst();
  if (!removed) throw referenceGone();
}

async function assertEditable(database: Database, access: Access, siteId: string): Promise<void> {
  const site = await siteToChooseFor(
    database,
    access,
    siteId,
    'Ask someone who can edit this website to change its Figma links.',
  );
  if (site.status === 'disabled') throw siteDisabled();
}
