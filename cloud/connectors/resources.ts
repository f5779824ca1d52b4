/*
 * Keeps a stored list of what each shared account offers a website to choose from, and fetches it
 * from the service as background work. Callers get the stored list, with word of whether a fetch
 * is running and whether the last one failed. Just the very first list is waited for. A failed
 * fetch leaves the earlier items in place.
 */
import type { ConnectorResource, ConnectorResourceList } from '../../shared/cloud/index.ts';
import { beginAlone, isUnderWay } from '../base/one-at-a-time.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import { readerOf } from './access.ts';
import { type ReadOutside, SHARED_SERVICES } from './outside-services.ts';

interface Account {
  id: string;
  provider: string;
  tokens: string | null;
}

type Offered = (read: ReadOutside) => AsyncIterable<ConnectorResource>;

const MOST = 2000;
/** Whoever waits for a list asks for about ten seconds. */
const PATIENCE = 9_000;

/** What an account offers. A first list is waited for; later it is the last one, whatever has become of it. */
export async function resourcesOf(
  services: Services,
  account: Account,
): Promise<Sendable<ConnectorResourceList>> {
  // A failed first fetch stores no row, so the next call tries again.
  if (account.tokens && !(await storedList(services, account.id)))
    await (await beginFetch(services, account)).end;
  const list = await shownList(services, account);
  // fetchList swallows a failure of the service, so it shows here as a list with neither date nor
  // error. An account without tokens has the error 'reconnect' and gets its empty list.
  if (!list.fetchedAt && !list.error)
    throw new Refusal(503, 'The service returned an unexpected list. Try again later.');
  return list;
}

/** Begins to fetch the list anew, and answers the last one meanwhile. */
export async function refreshResources(services: Services, account: Account) {
  // Nobody waits for the end, so its rejection is caught here, or it would go unhandled. The
  // beginning is awaited, so an account without such a list is still refused.
  if (account.tokens) (await beginFetch(services, account)).end.catch(() => {});
  return shownList(services, account);
}

async function shownList(
  services: Services,
  { id }: Account,
): Promise<Sendable<ConnectorResourceList>> {
  // Asked before the list is read. If the fetch ends in between, the caller sees the new list as
  // still refreshing and asks once more; the other way round, an old list could pass for the
  // finished one.
  const refreshing = await isUnderWay(services.database, fetchOf(id));
  const list = await storedList(services, id);
  // Reads the tokens anew, as they may have gone since the caller loaded the account. A lost
  // access outranks a failed fetch.
  const account = await services.database
    .selectFrom('connector_accounts')
    .select('tokens')
    .where('id', '=', id)
    .executeTakeFirst();
  return {
    accountId: id,
    items: list?.items ?? [],
    fetchedAt: list?.fetched_at ?? null,
    complete: list?.complete ?? true,
    refreshing,
    error: !account?.tokens ? 'reconnect' : list?.failed ? 'failed' : null,
  };
}

const storedList = ({ database }: Services, accountId: string) =>
  database
    .selectFrom('connector_resources')
    .selectAll()
    .where('account_id', '=', accountId)
    .executeTakeFirst();

/**
 * Names the work both when it is begun and when it is looked for, so the two must use the same
 * text.
 */
const fetchOf = (accountId: string) => `list of account ${accountId}`;

/** One fetch at a time for each account, shared by all who want it. */
function beginFetch(services: Services, account: Account) {
  const offered = SHARED_SERVICES[account.provider]?.resources;
  if (!offered)
    throw new Refusal(
      400,
      'This connector keeps references instead of one property.',
      'no_resources',
    );
  return beginAlone(services.database, fetchOf(account.id), () =>
    fetchList(services, account, offered),
  );
}

async function fetchList(
  services: Services,
  { id, provider }: Account,
  offered: Offered,
): Promise<void> {
  const { database } = services;
  try {
    const list = await readList(services, id, offered);
    // A list of 2001 is stored as 2000 and incomplete; one of exactly 2000 is complete. Success
    // also clears an earlier failure.
    const values = {
      items: JSON.stringify(list.slice(0, MOST)),
      complete: list.length <= MOST,
      fetched_at: new Date(),
      failed: false,
    };
    await database
      .insertInto('connector_resources')
      .values({ account_id: id, ...values })
      .onConflict((conflict) => conflict.column('account_id').doUpdateSet(values))
      .execute();
  } catch (error) {
    // What the account itself says, the list says, too.
    if (error instanceof Refusal) return;
    console.error(`Properties of ${provider}:`, error instanceof Error ? error.message : '');
    // An update and not an insert: the last good items stay, merely marked as failed.
    await database
      .updateTable('connector_resources')
      .set({ failed: true })
      .where('account_id', '=', id)
      .execute();
  }
}

async function readList(services: Services, accountId: string, offered: Offered) {
  const list: ConnectorResource[] = [];
  // One time limit for the whole list, however many pages it takes.
  const read = readerOf(services, accountId, AbortSignal.timeout(PATIENCE));
  for await (const resource of offered(read)) {
    list.push(resource);
    // Stops one past the limit, which proves that there is more; leaving the loop also ends the
    // generator, so no further page is requested.
    if (list.length > MOST) break;
  }
  return list;
}
