import { z } from 'zod';
import { chatRequests, reading, workspaceRequests } from '../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import type { Outcome, Turn, WorkRecord } from './record.ts';

/** The service's clock and this computer's may differ by this much. */
const CLOCK_TOLERANCE = 120_000;
const MOST_CANDIDATES = 20;

const savedChats = reading(
  workspaceRequests.snapshot,
  z.object({
    sites: z.array(z.object({ id: z.string() })),
    chats: z.array(
      z.object({
        id: z.string(),
        site_id: z.string().nullish(),
        title: z.string(),
        user_id: z.string(),
        created_at: z.string(),
      }),
    ),
  }),
);
const savedMessages = reading(
  chatRequests.messages,
  z.object({
    messages: z.array(
      z.object({ id: z.string(), role: z.string(), status: z.string().optional() }),
    ),
  }),
);

const messagesOf = async (api: CloudCall, orgId: string, chatId: string) =>
  (await ask(api, savedMessages, { org: orgId, chat: chatId })).messages;

/** The conversation that was made for this record when its answer got lost, or else a new one. */
export async function findOrMakeChat(api: CloudCall, record: WorkRecord): Promise<string> {
  const { orgId, siteId, title } = record;
  const own = new Set(record.turns.map(({ messageId }) => messageId));
  let empty: string | undefined;
  for (const { id } of await candidates(api, record)) {
    const messages = await messagesOf(api, orgId, id);
    if (messages.some((message) => own.has(message.id))) return id;
    if (!messages.length) empty ??= id;
  }
  return empty ?? (await ask(api, chatRequests.create, { org: orgId, body: { title, siteId } })).id;
}

/** Whether the record's conversation is gone for good. With its website it is only closed to the person. */
export async function isRemoved(api: CloudCall, { orgId, siteId, chatId }: WorkRecord) {
  const { chats, sites } = await ask(api, savedChats, { org: orgId });
  return (
    (siteId === null || sites.some(({ id }) => id === siteId)) &&
    !chats.some(({ id }) => id === chatId)
  );
}

async function candidates(api: CloudCall, record: WorkRecord) {
  const earliest = Date.parse(record.requestedAt) - CLOCK_TOLERANCE;
  const { chats } = await ask(api, savedChats, { org: record.orgId });
  return chats
    .filter(
      (chat) =>
        chat.user_id === record.actorId &&
        (chat.site_id ?? null) === record.siteId &&
        chat.title === record.title &&
        Date.parse(chat.created_at) >= earliest,
    )
    .sort((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at))
    .slice(0, MOST_CANDIDATES);
}

/** Whether the cloud has a reply to this message, however that ended. */
export async function hasReply(
  api: CloudCall,
  { orgId, chatId }: { orgId: string; chatId: string },
  messageId: string,
): Promise<boolean> {
  const messages = await messagesOf(api, orgId, chatId);
  const task = messages.findIndex(({ id }) => id === messageId);
  return task >= 0 && messages.slice(task).some(({ role }) => role === 'assistant');
}

/** How the work stands after its last reply, as the conversation tells it: the person may have gone on with it there. */
export async function savedOutcome(
  api: CloudCall,
  record: WorkRecord,
  chatId: string,
  { stopRequested }: Turn,
): Promise<Outcome> {
  const { orgId } = record;
  const messages = await messagesOf(api, orgId, chatId).catch(async (error) => {
    if (await isRemoved(api, record)) return [];
    throw error;
  });
  const reply = messages.at(-1);
  if (reply?.role !== 'assistant') return 'interrupted';
  if (reply.status === 'canceled') return stopRequested ? 'canceled' : 'interrupted';
  return reply.status === 'failed' ? 'failed' : 'complete';
}
