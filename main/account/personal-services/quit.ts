import type { Account } from '../session/index.ts';
import type { IdentityState, PersonalServices } from './services.ts';

const LONGEST_HOLD = 10_000;

interface QuitOptions {
  state: Pick<IdentityState, 'runs'> & { quitting: boolean };
  account: Pick<Account, 'quit'>;
  services: PersonalServices;
  /** Runs first each time, so that the next start knows of an installation that this quit begins. */
  noteInstallation: () => void;
  closeBrowserBridge: () => void;
  quit: () => void;
}

/**
 * Answers each request to quit. The first one is held until everything that writes has stopped and every
 * stopped reply is saved, whatever their outcome; a stop that never ends holds it only for a while.
 */
export function createQuitSequence(options: QuitOptions) {
  const { state, account, services, noteInstallation, closeBrowserBridge, quit } = options;
  let held = false;
  let released = false;

  return (event: { preventDefault(): void }) => {
    noteInstallation();
    // Before its AI tool is let go: otherwise the reply would end as one that failed.
    const settled = [...state.runs.values()].map((run) => {
      run.cancel();
      return run.settled;
    });
    services.resetTerminals();
    state.quitting = true;
    account.quit();
    const stops = held ? [] : stopWriting(services);
    services.clearServiceConnectors();
    services.clearProviderSessions();
    closeBrowserBridge();
    services.cancelProviderLogin();

    if (released) return;
    if (!held && !stops.length && !settled.length) return;
    event.preventDefault();
    if (held) return;
    held = true;
    const limit = new Promise((resolve) => setTimeout(resolve, LONGEST_HOLD).unref());
    void Promise.race([Promise.allSettled([...stops, ...settled]), limit]).then(() => {
      released = true;
      quit();
    });
  };
}

/** Ends the services that write files on this computer, all at once, and lets edits arrive in the cloud. */
const stopWriting = (services: PersonalServices) =>
  [
    services.stopLocalWordPress(),
    services.stopWebsiteCopies(),
    services.stopWebsiteClones(),
    services.finishContextUploads(),
  ].filter((stop) => stop !== undefined);
