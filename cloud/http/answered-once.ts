import { uuidOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from './refusal.ts';

/** Somebody else has made something by this id. */
export const requestTaken = () => new Refusal(409, 'This request was already used. Try again.');

/** Agents make up the same ids again and again, so one counts only in its conversation, and for the work that it names. */
export const agentsRequestId = (chatId: string, requestId: string, work: unknown) =>
  uuidOf(JSON.stringify([chatId, requestId.toLowerCase(), work]));

/**
 * Does what a request asks for once. When the caller repeats it, as they do after an answer got lost, it gets the first
 * answer again. Belongs into the transaction of the work.
 */
export async function answeredOnce<Answer>(
  open: Database,
  { requestId, userId }: { requestId: string; userId: string },
  work: () => Promise<Answer>,
): Promise<Answer> {
  const isFirst = await open
    .insertInto('answered_requests')
    .values({ id: requestId, user_id: userId, answer: 'null' })
    .onConflict((conflict) => conflict.doNothing())
    .returning('id')
    .executeTakeFirst();
  if (!isFirst) {
    const earlier = await open
      .selectFrom('answered_requests')
      .select('answer')
      .where('id', '=', requestId)
      .where('user_id', '=', userId)
      .executeTakeFirst();
    if (!earlier) throw requestTaken();
    return earlier.answer as Answer;
  }
  const answer = await work();
  await open
    .updateTable('answered_requests')
    .set({ answer: JSON.stringify(answer) })
    .where('id', '=', requestId)
    .execute();
  return answer;
}

/** When a request was done that comes again; nothing for a new one. */
export const answeredBefore = async (database: Database, requestId: string) =>
  (
    await database
      .selectFrom('answered_requests')
      .select('created_at')
      .where('id', '=', requestId)
      .executeTakeFirst()
  )?.created_at;
