import type { SignedInUser } from '../../shared/bridge/index.ts';
import type { AuthStorage } from './auth-storage.ts';
import type { SignInClient } from './sign-in-client.ts';

/** Who is signed in, as the whole main process reads it. */
export interface IdentityState {
  /** The confirmed signed-in person. */
  repositoryUser: string | undefined;
  /** The session cookie that the last session check confirmed together with a person, or empty. */
  confirmedSupportCookie: string;
  signingOut: boolean;
  registrationHandoff: string | undefined;
  runs: ReadonlyMap<string, { cancel(): void; settled: Promise<void> }>;
}

/** What the services hold for the signed-in person, and how each lets go of it; a missing one holds nothing. */
export interface PersonalServices {
  cancelProviderLogin?: () => void;
  resetTerminals?: () => void;
  clearServiceConnectors?: () => void;
  clearRepositories?: () => void;
  forgetWebsiteSources?: () => void;
  stopHostingChatBrowser?: () => Promise<void>;
  stopLocalWordPress?: () => Promise<void>;
  stopWebsiteCopies?: () => Promise<void>;
  stopWebsiteClones?: () => Promise<void>;
  /** What replies have written goes on to the cloud after them. */
  stopContextUploads?: () => Promise<void>;
  forgetHostingConnectors?: () => void;
  clearActionNotices?: () => void;
  clearProviderSessions?: () => void;
  /** The update controller wants to know that the person has signed out. */
  signedOut?: () => void;
  /** The person is confirmed, so support messages of theirs that still wait may go out. */
  reconcileSupport?: () => void;
}

/** The session check, the browser sign-in and sign-out: the only places that decide who is signed in. */
export function createIdentity(options: {
  state: IdentityState;
  client: SignInClient;
  storage: AuthStorage;
  services: PersonalServices;
}) {
  const { state, client, storage, services } = options;

  async function status(): Promise<SignedInUser | null> {
    const cookie = client.getCookie();
    if (!cookie) return null;
    const session = await client.readSession();
    if (!session.confirmed) return null;
    const { user } = session;
    let checked = cookie;
    if (!user && client.getCookie() === cookie) {
      storage.clear();
      checked = '';
    }
    if (state.repositoryUser !== user?.id) {
      services.resetTerminals?.();
      await services.stopLocalWordPress?.();
      await services.stopWebsiteCopies?.();
      await services.stopWebsiteClones?.();
      services.clearRepositories?.();
      services.forgetWebsiteSources?.();
      services.clearServiceConnectors?.();
    }
    // Somebody may have signed in or out during the waits; then the next check decides.
    if (!state.signingOut && client.getCookie() === checked) {
      state.repositoryUser = user?.id;
      state.confirmedSupportCookie = user ? cookie : '';
      services.reconcileSupport?.();
    }
    return user;
  }

  async function signOut() {
    services.cancelProviderLogin?.();
    if (state.signingOut) throw new Error('Sign-out is already in progress.');
    state.signingOut = true;
    try {
      client.cancel();
      state.confirmedSupportCookie = '';
      services.resetTerminals?.();
      state.registrationHandoff = undefined;
      state.repositoryUser = undefined;
      services.clearServiceConnectors?.();
      services.clearRepositories?.();
      services.forgetWebsiteSources?.();
      await services.stopHostingChatBrowser?.();
      await services.stopLocalWordPress?.();
      await services.stopWebsiteCopies?.();
      await services.stopWebsiteClones?.();
      const runs = [...state.runs.values()];
      for (const run of runs) run.cancel();
      await Promise.allSettled(runs.map((run) => run.settled));
      await services.stopContextUploads?.();
      services.forgetHostingConnectors?.();
      services.clearActionNotices?.();
      services.clearProviderSessions?.();
      await client.signOut();
      services.signedOut?.();
    } finally {
      endSignOut();
    }
  }

  /** Nothing of the person may stay, and the app must stay usable, whatever has failed before or fails here. */
  function endSignOut() {
    try {
      services.clearProviderSessions?.();
    } finally {
      try {
        storage.clear();
      } finally {
        state.signingOut = false;
      }
    }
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
          await signOut();
          return null;
      }
    },

    /** The person for whom support messages are kept: confirmed with the very cookie that is in use now. */
    supportActor(): string | undefined {
      const { repositoryUser, confirmedSupportCookie, signingOut } = state;
      const confirmed = confirmedSupportCookie && confirmedSupportCookie === client.getCookie();
      return confirmed && !signingOut ? repositoryUser : undefined;
    },

    /** Runs before each message of the window is served: a vanished cookie takes the person's state along. */
    dropVanishedPerson() {
      if (!state.repositoryUser || client.getCookie()) return;
      services.resetTerminals?.();
      state.repositoryUser = undefined;
      services.clearServiceConnectors?.();
      services.clearRepositories?.();
      services.forgetWebsiteSources?.();
    },
  };
}
