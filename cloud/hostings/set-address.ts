import { type Database, transaction } from '../database/index.ts';
import { changedElsewhere } from '../http/refusal.ts';
import { websiteAt } from './known-website.ts';
import { lockHosting } from './saved-connection.ts';

/** Corrects a typed address that nothing has confirmed yet. What is known of the website's folder stays. */
export async function setAddress(
  database: Database,
  siteId: string,
  { name, url }: { name: string; url: string },
): Promise<{ ok: boolean; error?: string }> {
  const { hosting_id } = await database
    .selectFrom('websites')
    .select('hosting_id')
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  return transaction(database, async (open) => {
    await lockHosting(open, hosting_id);
    const known = await websiteAt(open, hosting_id, url);
    if (known && known.id !== siteId)
      return { ok: false, error: 'Another website of this hosting has this address already.' };
    const corrected = await open
      .updateTable('websites')
      .set({ name, url })
      .where('id', '=', siteId)
      .where('hosting_id', '=', hosting_id)
      .where('address_proof', 'is', null)
      .returning('id')
      .executeTakeFirst();
    if (!corrected) throw changedElsewhere('website');
    return { ok: true };
  });
}
