/**
 * Everything that is held for the signed-in person, and how each service lets go of it. All of it is named
 * here, so that nothing of one person is left for the next.
 */
export interface PersonalServices {
  cancelProviderLogin(): void;
  resetTerminals(): void;
  clearServiceConnectors(): void;
  clearRepositories(): void;
  forgetWebsiteSources(): void;
  stopHostingChatBrowser(): Stopping;
  stopLocalWordPress(): Stopping;
  stopWebsiteCopies(): Stopping;
  stopWebsiteClones(): Stopping;
  /** What replies have written goes on to the cloud after them: waiting for that, and ending it. */
  finishContextUploads(): Stopping;
  stopContextUploads(): Stopping;
  /** Replies and edits that the cloud does not have yet stay on this computer, for their person. */
  stopKeptReplies(): void;
  forgetHostingConnectors(): void;
  clearActionNotices(): void;
  clearProviderSessions(): void;
  /** By their own will: what they were writing to support goes, and the update controller wants to know. */
  signedOut(person: string | undefined): void;
  /** The person is confirmed, so support messages of theirs that still wait may go out. */
  reconcileSupport(): void;
  /** The same for their replies and edits. */
  sendKeptReplies(): void;
}

/** Nothing when there was nothing to stop: then nobody waits for it. */
export type Stopping = Promise<void> | undefined;

/** Completes when every run has ended, with its last words. */
export async function endRuns({ runs }: Pick<IdentityState, 'runs'>) {
  const ending = [...runs.values()];
  for (const run of ending) run.cancel();
  await Promise.allSettled(ending.map((run) => run.settled));
}

/** Who is signed in, as the whole main process reads it. */
export interface IdentityState {
  signingOut: boolean;
  registrationHandoff: string | undefined;
  runs: ReadonlyMap<string, { cancel(): void; settled: Promise<void> }>;
}
