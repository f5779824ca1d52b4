import { isPending, type ProblemDetails } from '../../shared/cloud/index.ts';
import { setupOfChat } from '../delivery/index.ts';
import { type Store, websiteSource } from '../github/index.ts';
import { isAnswer, Refusal } from '../http/refusal.ts';

/** By these words the person asks for a report themselves. */
const ASKS_FOR_REPORT = /^\s*\/report\b/;

/** Under these words an agent may report that a repository cannot be reached. */
const MAY_MEAN_REPOSITORY: readonly ProblemDetails['operation'][] = [
  'account',
  'website',
  'connector',
  'other',
];

/**
 * Refuses a report from a conversation that prepares a website's route while the website's repository is out of
 * reach: that is no failure of the app, and can be put right there.
 */
export async function assertNotRepairable(
  store: Store,
  { userId, chatId, incidentId }: { userId: string; chatId: string; incidentId: string },
  { operation }: ProblemDetails,
) {
  if (!MAY_MEAN_REPOSITORY.includes(operation)) return;
  const { database } = store;
  const setup = await setupOfChat(database, chatId);
  if (!setup || !isPending(setup)) return;
  const asked = await database
    .selectFrom('messages')
    .innerJoin('chats', 'chats.id', 'chat_id')
    .select(['content', 'site_id'])
    .where('messages.id', '=', incidentId)
    .executeTakeFirstOrThrow();
  if (!asked.site_id || ASKS_FOR_REPORT.test(asked.content)) return;
  await websiteSource(store, asked.site_id, userId).catch((error) => {
    if (!isAnswer(error)) throw error;
    throw new Refusal(409, error.message, 'publishing_repository_recovery');
  });
}
