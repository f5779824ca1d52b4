import { createAccount } from './account/session/index.ts';
import type { CloudCall } from './cloud/call/index.ts';

/** An account with somebody signed in, whose requests this cloud answers. */
export function signedIn(api: CloudCall = async () => ({}), userId = 'robin') {
  const account = createAccount({ origin: 'https://cloud.example', callWith: () => api });
  account.confirm(userId, 'session');
  const session = account.session();
  if (!session) throw new Error('Nobody is signed in.');
  return { account, session };
}
