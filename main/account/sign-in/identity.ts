import type { SignedInUser } from '../../../shared/bridge/index.ts';
import {
  endRuns,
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
  /** Whether what is here of one person may end for another one. */
  mayEnd: () => Promise<boolean>;
  /** Has the window look who is here. */
  lookAgain: () => void;
}) {
  const { state, account, client, storage, services, mayEnd, lookAgain } = options;
  let person: string | undefined;

  async function status(): Promise<SignedInUser | null> {
    const cookie = client.getCookie();
    if (!cookie) return null;
    const user = await client.readSession();
    let checked = cookie;
    if (!user && client.getCookie() === cookie) {
      storage.clear();
      checked = '';
    }
    // What a service said without a name was not asked about.
    if (user && person && user.id !== person) {
      await endRuns(state);
      services.clearProviderSessions();
    }
    // Whoever comes back after their session has run out finds the rest as it was.
    if (account.session()?.userId !== user?.id && (!user || user.id !== person))
      await letGoForAnotherPerson(services);
    // Somebody may have signed in or out during the waits; then the next check decides.
    if (!state.signingOut && client.getCookie() === checked) {
      if (user && user.id !== person) {
        services.clearActionNotices();
        person = user.id;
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

  /** Somebody is about to sign in: whoever else is here is asked, and signed out first. Answers whether they may. */
  async function makeWay(personId: string): Promise<boolean> {
    if (state.signingOut) return false;
    const here = person;
    if (!here || here === personId) return true;
    if (!(await mayEnd())) return false;
    // Whoever has come in meanwhile was not asked.
    if (person !== here) return makeWay(personId);
    const { registrationHandoff } = state;
    await signOut({
      ...options,
      client: { cancel() {}, signOut: client.leave },
      // What they were writing to support stays theirs: they were not asked about it.
      services: { ...services, signedOut: () => services.signedOut(undefined) },
    });
    person = undefined;
    // It leads the one who comes.
    state.registrationHandoff = registrationHandoff;
    // Their page goes with them, also where the other one does not get in.
    lookAgain();
    return true;
  }

  return {
    /** The person whose work this computer does, also while their session has run out. */
    worksFor: () => person,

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
          person = undefined;
          return null;
      }
    },

    makeWay,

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
