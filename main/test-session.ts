/*
 * Gives tests an account with somebody already signed in, either over a function that answers the
 * cloud's requests or over cloud calls to a given origin; both end in the same confirmation.
 */
import { createAccount } from './account/session/index.ts';
import { type CloudCall, createCloudCall } from './cloud/call/index.ts';

/** An account with somebody signed in, whose requests this cloud answers. */
export const signedIn = (api: CloudCall = async () => ({}), userId = 'robin') =>
  confirmed({ origin: 'https://cloud.example', callWith: () => api }, userId, 'session');

/** The same where a cloud service runs. */
export const signedInAt = (origin: string, cookie: string, userId = 'robin') =>
  confirmed(
    {
      origin,
      // This cookie is the one that the account passes in; it hides the outer one, which only
      // confirms the person.
      callWith: (cookie) =>
        createCloudCall({
          apiOrigin: origin,
          cookie,
          startBrowserBridge: async () => ({ ready: false }),
        }),
    },
    userId,
    cookie,
  );

function confirmed(cloud: Parameters<typeof createAccount>[0], userId: string, cookie: string) {
  const account = createAccount(cloud);
  account.confirm(userId, cookie);
  const session = account.session();
  if (!session) throw new Error('Nobody is signed in.');
  return { account, session };
}
