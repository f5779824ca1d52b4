import type { SignedInUser } from '../../../shared/bridge/index.ts';
import {
  type IdentityState,
  letGoForAnotherPerson,
  letGoOfVanishedPerson,
  type PersonalServices,
  signOut,
} from '../personal-services/index.ts';
import type { Account } from '../session/index.ts';
import type { AuthStorage } from './auth-storage.ts';
import type { SignInClient } from './sign-in-client.ts';

/** The session check, the browser sign-in and sign-out: the only places that decide who is signed in. */
export function createIdentity(options: {
  state: IdentityState;
  account: Account;
  client: SignInClient;
  storage: AuthStorage;
  services: PersonalServices;
}) {
  const { state, account, client, storage, services } = options;
  /** Also while their session has run out. */
  let lastPerson: string | undefined;

  async function status(): Promise<SignedInUser | null> {
    const cookie = client.getCookie();
    if (!cookie) return null;
    const user = await client.readSession();
    let checked = cookie;
    if (!user && client.getCookie() === cookie) {
      storage.clear();
      checked = '';
    }
    if (account.session()?.userId !== user?.id) await letGoForAnotherPerson(services);
    // Somebody may have signed in or out during the waits; then the next check decides.
    if (!state.signingOut && client.getCookie() === checked) {
      if (user && user.id !== lastPerson) {
        services.clearActionNotices();
        lastPerson = user.id;
      }
      account.confirm(user?.id, cookie);
      services.reconcileSupport();
      if (user) {
        client.tellRefusedKeeping();
        services.sendKeptReplies();
      }
    }
    return user;
  }

  return {
    async auth(action: 'status' | 'begin' | 'sign-out'): Promise<SignedInUser | null> {
      switch (action) {
        case 'status':
          return status();
        case 'begin':
          if (state.signingOut) throw new Error('Wait for sign-out to finish.');
          await client.begin();
          return null;
        case 'sign-out':
          await signOut(options);
          return null;
      }
    },

    /** The person for whom support messages are kept: confirmed with the very cookie that is in use now. */
    supportActor(): string | undefined {
      const session = account.session();
      return session?.headers().cookie === client.getCookie() ? session?.userId : undefined;
    },

    /** Runs before each message of the window is served: a vanished cookie takes the person's state along. */
    dropVanishedPerson() {
      if (account.session() && !client.getCookie()) letGoOfVanishedPerson(account, services);
    },
  };
}
