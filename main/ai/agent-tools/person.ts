import { accountRequests, type User } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { AgentToolOptions } from './options.ts';

/** The person whom the reply is for, as long as nobody else has signed in. */
export async function currentPerson({
  api,
  userId,
}: Pick<AgentToolOptions, 'api' | 'userId'>): Promise<User> {
  const { user } = await ask(api, accountRequests.me, {});
  if (user?.id !== userId) throw new Error('The signed-in account changed. Start a new response.');
  return user;
}
