import type { LiveRun, RunInput } from '../../shared/runs/index.ts';
import type { Session } from '../account/session/index.ts';
import type { AppState } from '../base/state.ts';

export type RunState = Pick<
  AppState,
  'runs' | 'activeChatRuns' | 'signingOut' | 'quitting' | 'changingProviderAccount'
>;

/** A conversation that is held for one reply in this app. On another computer it can have another one. */
export interface Reservation {
  /** Whom the reply is for. */
  person: Session;
  /** Aborted by Stop, by sign-out and at the end of the app. */
  signal: AbortSignal;
  stop(): void;
  /** Throws once the reply is stopped, or somebody else has signed in. */
  assertCurrent(): void;
  live: LiveRun;
  release(): void;
  /** The conversation is free again here. */
  released: Promise<void>;
}

/** Holds the conversation here at once, or refuses: nothing is awaited before, so this app begins no second reply in it. */
export function reserveChatResponse(
  state: RunState,
  person: Session | undefined,
  { runId, orgId, chatId, messageId }: RunInput,
): Reservation {
  const { runs, activeChatRuns } = state;
  const key = `${orgId}:${chatId}`;
  if (state.changingProviderAccount) throw new Error('Wait until the AI account change finishes.');
  if (state.signingOut) throw new Error('Wait for sign-out to finish.');
  if (state.quitting) throw new Error('Trellane is closing. Send this again after its next start.');
  if (runs.has(runId)) throw new Error('This task is already running.');
  if (activeChatRuns.has(key)) throw new Error('This conversation already has an active response.');
  if (!person) throw new Error('Sign in before starting a response.');

  const controller = new AbortController();
  let settle = () => {};
  const settled = new Promise<void>((resolve) => {
    settle = resolve;
  });
  const entry = { cancel: () => controller.abort(), settled };
  const live: LiveRun = {
    runId,
    orgId,
    chatId,
    messageId: messageId ?? null,
    text: '',
    startedAt: Date.now(),
    activity: [],
  };
  runs.set(runId, entry);
  activeChatRuns.set(key, live);

  return {
    person,
    signal: controller.signal,
    stop: entry.cancel,
    live,
    released: settled,
    assertCurrent() {
      controller.signal.throwIfAborted();
      if (person.signal.aborted)
        throw new Error('The signed-in account changed. Start a new response.');
    },
    release() {
      if (activeChatRuns.get(key) === live) activeChatRuns.delete(key);
      if (runs.get(runId) === entry) runs.delete(runId);
      settle();
    },
  };
}
