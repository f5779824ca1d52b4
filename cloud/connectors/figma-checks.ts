import { z } from 'zod';
import { beginAlone } from '../base/one-at-a-time.ts';
import type { Database } from '../database/index.ts';
import type { Services } from '../http/route.ts';
import { OutsideFailure, readerOf } from './access.ts';
import { oneByOne } from './figma-memory.ts';
import type { ReadOutside } from './outside-services.ts';

const MOST = 20;
const PATIENCE = 20_000;
const LONGEST_TITLE = 300;

const file = z.object({ file: z.object({ name: z.string() }) });
const node = z.object({ name: z.string(), type: z.string().optional() });
const frames = z.object({
  nodes: z.record(z.string(), z.object({ document: node }).nullable()),
});

/**
 * Looks whether the Figma account that a website uses can open its newest links. Answers the end of that, which nobody
 * has to wait for.
 */
export async function checkFigmaLinks(
  services: Services,
  siteId: string,
): Promise<{ end: Promise<unknown> } | undefined> {
  const account = await services.database
    .selectFrom('connector_bindings')
    .innerJoin('shared_accounts', 'shared_accounts.id', 'account_id')
    .select('shared_accounts.id')
    .where('site_id', '=', siteId)
    .where('connector_bindings.provider', '=', 'figma')
    .where('tokens', 'is not', null)
    .executeTakeFirst();
  if (!account) return undefined;
  const key = `Figma links of ${siteId} by ${account.id}`;
  const { end } = await beginAlone(services.database, key, () =>
    check(services, siteId, account.id),
  );
  return {
    end: end.catch((error) =>
      console.error('Figma links:', error instanceof Error ? error.message : ''),
    ),
  };
}

/** The website uses another account, which may open other designs. */
export async function forgetChecks(open: Database, siteId: string): Promise<void> {
  await oneByOne(open, siteId);
  await open
    .updateTable('figma_references')
    .set({ verification: 'unverified', verified_at: null })
    .where('site_id', '=', siteId)
    .execute();
}

async function check(services: Services, siteId: string, accountId: string) {
  const { database } = services;
  const links = await database
    .selectFrom('figma_references')
    .select(['id', 'file_key', 'node_id'])
    .where('site_id', '=', siteId)
    .where('verification', '=', 'unverified')
    .where('removed', '=', false)
    .orderBy('position', 'desc')
    .limit(MOST)
    .execute();
  const read = readerOf(services, accountId, AbortSignal.timeout(PATIENCE));
  for (const { id, file_key, node_id } of links) {
    const title = await titleOf(read, file_key, node_id);
    const found = title === undefined ? 'unavailable' : 'verified';
    await database
      .updateTable('figma_references')
      .set({
        verification: found,
        verified_at: new Date(),
        ...(title !== undefined && { title: title.slice(0, LONGEST_TITLE) }),
      })
      .where('id', '=', id)
      // Somebody may have chosen another account meanwhile.
      .where(({ exists, selectFrom }) =>
        exists(
          selectFrom('connector_bindings')
            .select('account_id')
            .where('connector_bindings.site_id', '=', siteId)
            .where('account_id', '=', accountId),
        ),
      )
      .execute();
  }
}

/**
 * Nothing when the account cannot open it. A text is called by what it says: whoever writes links to another client’s design
 * would read that here, so it has no name.
 */
async function titleOf(read: ReadOutside, key: string, node: string): Promise<string | undefined> {
  const place = `https://api.figma.com/v1/files/${key}`;
  try {
    if (!node) return file.parse(await read(`${place}/meta`)).file.name;
    const { nodes } = frames.parse(await read(`${place}/nodes?ids=${node}&depth=1`));
    const found = nodes[node]?.document;
    return found?.type === 'TEXT' ? '' : found?.name;
  } catch (error) {
    // With 400 it refuses a file that is no design.
    if (error instanceof OutsideFailure && [400, 403, 404].includes(error.status)) return undefined;
    throw error;
  }
}
