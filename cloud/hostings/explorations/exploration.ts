import { randomUUID } from 'node:crypto';
import type {
  AnswerOf,
  Exploration,
  explorationRequests,
  HostingConnection,
} from '../../../shared/cloud/index.ts';
import { providerOf } from '../../../shared/hosting-providers.ts';
import { type Database, transaction } from '../../database/index.ts';
import { answeredOnce } from '../../http/answered-once.ts';
import { notFound, Refusal } from '../../http/refusal.ts';
import { accessRevision, isOpen } from '../access-revision.ts';

type Discovery = NonNullable<HostingConnection['customDiscovery']>;
type Begun = AnswerOf<typeof explorationRequests.begin>;

export interface PersonsHosting {
  hostingId: string;
  userId: string;
  /** An agent asks for it in the person's name. Its new conversation may do no more there than any other. */
  byAgent: boolean;
}

const TITLE = 'Explore websites';

/**
 * Opens a conversation in which the person's AI finds the websites of a server. One that is still open is answered
 * again, so that a server is never explored twice at once.
 */
export async function beginExploration(
  database: Database,
  { hostingId, userId, requestId, byAgent }: PersonsHosting & { requestId?: string },
): Promise<Begun> {
  return transaction(database, (open) => {
    const work = async () => {
      const begun = await begin(open, hostingId, userId);
      if (begun.chatId && !byAgent)
        await open
          .updateTable('chats')
          .set({ hosting_id: hostingId })
          .where('id', '=', begun.chatId)
          .execute();
      return begun;
    };
    return requestId ? answeredOnce(open, { requestId, userId }, work) : work();
  });
}

async function begin(open: Database, hostingId: string, userId: string): Promise<Begun> {
  const { provider, workspace_id, status, connection } = await lockedHosting(open, hostingId);
  const { ssh, customDiscovery } = connection;
  if (providerOf(provider).listsWebsites !== 'exploration')
    return { ok: false, error: 'Refresh this hosting from its connection page.' };
  if (!ssh?.fingerprint || !(ssh.verifiedAt || status === 'verified'))
    return { ok: false, error: 'Verify this hosting’s server access first.' };
  const current = customDiscovery?.current;
  if (current && isOpen(current) && (await hasConversation(open, current))) {
    if (current.actorId === userId) return begun(current);
    return { ok: false, error: COLLEAGUE };
  }
  const chat = await open
    .insertInto('chats')
    .values({ workspace_id, site_id: null, user_id: userId, title: TITLE })
    .returning('id')
    .executeTakeFirstOrThrow();
  const exploration: Exploration = {
    id: randomUUID(),
    status: 'queued',
    chatId: chat.id,
    actorId: userId,
    sourceRevision: accessRevision(ssh),
    createdAt: new Date().toISOString(),
    startedAt: null,
    finishedAt: null,
    error: null,
  };
  await saveDiscovery(open, hostingId, connection, { ...customDiscovery, current: exploration });
  return begun(exploration);
}

const COLLEAGUE =
  'A colleague’s AI is exploring this server. Wait until it has finished, or cancel that exploration.';

const begun = ({ id, chatId, status }: Exploration): Begun => ({
  ok: true,
  runId: id,
  chatId,
  status,
});

/** A person may have removed it. */
const hasConversation = (open: Database, { chatId }: Exploration) =>
  open.selectFrom('chats').select('id').where('id', '=', chatId).executeTakeFirst();

/** Ends an exploration for good. What it has seen and what was saved before stay. */
export const cancelExploration = (database: Database, hostingId: string, id: string) =>
  transaction(database, async (open) => {
    const { connection } = await lockedHosting(open, hostingId);
    const { current } = connection.customDiscovery ?? {};
    if (current?.id !== id) throw notFound('exploration');
    if (!isOpen(current)) return;
    await saveDiscovery(open, hostingId, connection, {
      ...connection.customDiscovery,
      current: { ...current, status: 'cancelled', finishedAt: new Date().toISOString() },
    });
  });

export function discoveryOf({
  customDiscovery: { current, lastSuccess } = {},
}: HostingConnection): AnswerOf<typeof explorationRequests.read> {
  const stale = lastSuccess && lastSuccess.sourceRevision !== current?.sourceRevision;
  return { current: current ?? null, lastSuccess: lastSuccess ?? null, stale: stale === true };
}

/** The hosting as it stands, until the transaction ends. */
export async function lockedHosting(open: Database, hostingId: string) {
  const hosting = await open
    .selectFrom('hostings')
    .select(['provider', 'workspace_id', 'status', 'connection'])
    .where('id', '=', hostingId)
    .forUpdate()
    .executeTakeFirst();
  if (!hosting) throw notFound('hosting');
  return hosting;
}

export const saveDiscovery = (
  open: Database,
  hostingId: string,
  connection: HostingConnection,
  customDiscovery: Discovery,
) =>
  open
    .updateTable('hostings')
    .set({ connection: JSON.stringify({ ...connection, customDiscovery }) })
    .where('id', '=', hostingId)
    .execute();

export const noExploration = () =>
  new Refusal(409, 'This chat has no current hosting exploration. Open Explore websites again.');
