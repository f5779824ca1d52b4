/*
 * Keeps for each website the links that lead outside it, and whether somebody has accepted them. A
 * new backup replaces the open ones and leaves the accepted ones alone.
 */
import type { CopyLink } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';

type OutsideLink = Pick<CopyLink, 'path' | 'place'>;

/** Remembers the links that a backup of the website has left out and that somebody has to know of. */
export async function noteLinks(database: Database, siteId: string, links: readonly CopyLink[]) {
  const outside = links.filter(({ isInside }) => !isInside);
  // One transaction, so that nobody reads the list between deleting and inserting.
  await database.transaction().execute(async (changes) => {
    await changes
      .deleteFrom('website_links')
      .where('site_id', '=', siteId)
      .where('accepted_at', 'is', null)
      .execute();
    // An insert without rows is not valid SQL. The delete above is still committed.
    if (!outside.length) return;
    // An accepted link that turns up again meets its own row and stays accepted.
    await changes
      .insertInto('website_links')
      .values(outside.map(({ path, place }) => ({ site_id: siteId, path, place })))
      .onConflict((known) => known.doNothing())
      .execute();
  });
}

export async function knownLinks(database: Database, siteId: string) {
  const known = await database
    .selectFrom('website_links')
    .select(['path', 'place', 'accepted_at'])
    .where('site_id', '=', siteId)
    .orderBy('path')
    .execute();
  return known.map(({ path, place, accepted_at }) => ({
    path,
    place,
    isAccepted: accepted_at !== null,
  }));
}

export async function acceptLinks(
  database: Database,
  siteId: string,
  userId: string,
  links: readonly OutsideLink[],
) {
  const accepted = { accepted_by: userId, accepted_at: new Date() };
  // A link that was not noted before is added as accepted. For one already accepted, the first
  // person and time stay.
  await database
    .insertInto('website_links')
    .values(links.map(({ path, place }) => ({ site_id: siteId, path, place, ...accepted })))
    .onConflict((known) =>
      known
        .columns(['site_id', 'path', 'place'])
        .doUpdateSet(accepted)
        .where('website_links.accepted_at', 'is', null),
    )
    .execute();
}
