import type { Account } from '../session/index.ts';
import { endRuns, type IdentityState, type PersonalServices } from './services.ts';

interface SignOut {
  state: IdentityState;
  account: Account;
  services: PersonalServices;
  client: { cancel(): void; signOut(): void };
  storage: { leaveDisk(): void; clear(): void };
}

/** The person signs out. A step that fails ends the order and is told; the ending runs all the same. */
export async function signOut({ state, account, services, client, storage }: SignOut) {
  services.cancelProviderLogin();
  if (state.signingOut) throw new Error('Sign-out is already in progress.');
  state.signingOut = true;
  try {
    client.cancel();
    // The app may be ended before the rest has: its next start finds nobody signed in.
    storage.leaveDisk();
    const person = account.session()?.userId;
    account.leave();
    services.resetTerminals();
    state.registrationHandoff = undefined;
    services.clearServiceConnectors();
    services.clearRepositories();
    services.forgetWebsiteSources();
    await services.stopHostingChatBrowser();
    await services.stopLocalWordPress();
    await services.stopWebsiteCopies();
    await services.stopWebsiteClones();
    await endRuns(state);
    await services.stopContextUploads();
    services.stopKeptReplies();
    services.forgetHostingConnectors();
    services.clearActionNotices();
    services.clearProviderSessions();
    client.signOut();
    services.signedOut(person);
  } finally {
    endSignOut({ state, services, client, storage });
  }
}

/** Nothing of the person may stay, and the app must stay usable, whatever has failed before or fails here. */
function endSignOut({ state, services, client, storage }: Omit<SignOut, 'account'>) {
  try {
    services.clearProviderSessions();
  } finally {
    try {
      // Does nothing when it was reached above.
      client.signOut();
    } finally {
      try {
        storage.clear();
      } finally {
        state.signingOut = false;
      }
    }
  }
}
