/*
 * Reads back the Figma links that a website remembers, for two audiences. Agents get the newest
 * 200 with shortened notes in one piece; people get pages of 50, along with their rights and what
 * the last capture found. Both start from the same filter on website and removal, sort by falling
 * position, and turn rows into records with recordOf.
 */
import type { FigmaReferencePage, SiteConnectorsView } from '../../shared/cloud/index.ts';
import type { Database, Row } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import { type Access, visibleSite } from '../rights/index.ts';
import { checkFigmaLinks } from './figma-checks.ts';
import { addressOf } from './figma-links.ts';
import { mayChoose } from './who-chooses.ts';

const PAGE = 50;
/** So many an agent is told of. */
const MOST_TOLD = 200;
const LONGEST_NOTE = 600;

/** Those of one website, newest first. */
const remembered = (database: Database, siteId: string) =>
  database
    .selectFrom('figma_references')
    .where('site_id', '=', siteId)
    .where('removed', '=', false);

/**
 * The count comes from the database as text, hence the conversion.
 */
const countOf = async (database: Database, siteId: string) => {
  const { total } = await remembered(database, siteId)
    .select((all) => all.fn.countAll<string>().as('total'))
    .executeTakeFirstOrThrow();
  return Number(total);
};

/** What agents are told of a website's designs. Every reply waits for it. */
export async function toldReferences(
  database: Database,
  siteId: string,
): Promise<SiteConnectorsView['figmaReferences']> {
  const rows = await remembered(database, siteId)
    .selectAll()
    .orderBy('position', 'desc')
    .limit(MOST_TOLD)
    .execute();
  // Fewer than 200 rows are the whole list, which saves the second query. At exactly 200 there may
  // be more: a count of 200 gives more as false, 300 gives true.
  const total = rows.length < MOST_TOLD ? rows.length : await countOf(database, siteId);
  return {
    total,
    more: total > rows.length,
    references: rows.map(recordOf).map((reference) => {
      const { url, nodeId, title, notes, notesInDocument, verification } = reference;
      const isCut = notes.length > LONGEST_NOTE;
      return {
        url,
        nodeId,
        title,
        notes: isCut ? `${notes.slice(0, LONGEST_NOTE)}…` : notes,
        notesInDocument,
        verification,
      };
    }),
  };
}

export async function referencePage(
  services: Services,
  access: Access,
  { siteId, after }: { siteId: string; after?: string },
): Promise<Sendable<FigmaReferencePage>> {
  const { database } = services;
  const site = await visibleSite(database, access, siteId);
  // The cursor is a reference's id, looked up for its position. Removed rows are not filtered out
  // here, so a reader can go on from a link that was removed meanwhile. The id must belong to this
  // website.
  const last = after
    ? await database
        .selectFrom('figma_references')
        .select('position')
        .where('id', '=', after)
        .where('site_id', '=', siteId)
        .executeTakeFirst()
    : undefined;
  if (after && !last) throw referenceGone();
  // One row beyond the page tells whether another follows: of 51 rows, 50 are shown and next is
  // the id of the 50th; with 50 or fewer it is null.
  const rows = await remembered(database, siteId)
    .selectAll()
    .$if(last !== undefined, (all) => all.where('position', '<', last?.position ?? ''))
    .orderBy('position', 'desc')
    .limit(PAGE + 1)
    .execute();
  const items = rows.slice(0, PAGE).map(recordOf);
  const capture = await database
    .selectFrom('figma_captures')
    .select(['found', 'kept', 'at'])
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  // The items were read before this check, so this answer still calls them unverified; what the
  // check finds shows in a later read.
  if (items.some(({ verification }) => verification === 'unverified'))
    await checkFigmaLinks(services, siteId);
  return {
    items,
    next: rows.length > PAGE ? (items.at(-1)?.id ?? null) : null,
    total: await countOf(database, siteId),
    canEdit: await mayChoose(database, access, site),
    disabled: site.status === 'disabled',
    ...(capture && { capture }),
  };
}

/**
 * An empty node_id means the whole file and is given out as null.
 */
export const recordOf = (row: Row<'figma_references'>) => ({
  id: row.id,
  url: addressOf({ fileKey: row.file_key, nodeId: row.node_id }),
  fileKey: row.file_key,
  nodeId: row.node_id || null,
  title: row.title,
  notes: row.notes,
  notesInDocument: row.notes_in_document,
  verification: row.verification,
  verifiedAt: row.verified_at,
  source: row.source,
  firstSeenAt: row.first_seen_at,
  revision: row.revision,
});

export const referenceGone = () =>
  new Refusal(
    404,
    'This Figma link is no longer remembered for this website.',
    'reference_not_found',
  );
