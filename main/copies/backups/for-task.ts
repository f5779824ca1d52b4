import { setTimeout as pause } from 'node:timers/promises';
import type { SiteCopyRequest, SiteCopyView } from '../../../shared/bridge/index.ts';
import { EXPORT_CUT_OFF } from '../../../shared/cloud/index.ts';
import {
  certificateNotTrusted,
  cloudErrorMessage,
  didNotAnswer,
  notReached,
} from '../../../shared/errors/index.ts';
import type { WebsiteBackups } from './website-backups.ts';

interface TaskBackup {
  orgId: string;
  siteId: string;
  /** Each has a copy of its own. */
  attempt: string;
  /** The one that it has is too old. */
  isAnew?: boolean;
  signal: AbortSignal;
  onProgress(view: SiteCopyView): Promise<void>;
  /** Milliseconds between two looks at the copy. */
  pollInterval?: number;
}

const NOT_READY =
  'The current website backup is not ready. Existing copies were preserved; finish website setup before retrying this task.';

/** A service that is away or starts anew comes back, and so does one behind the sign-in page of a Wi-Fi. */
const PASSING = new Set([notReached, didNotAnswer, certificateNotTrusted, EXPORT_CUT_OFF]);

/** Answers where a fresh copy of the website lies, once it is saved and proven. Otherwise nothing of it stays. */
export async function verifyForTask(
  backups: Pick<WebsiteBackups, 'handle' | 'abandon'>,
  task: TaskBackup,
): Promise<NonNullable<SiteCopyView['saved']>> {
  try {
    return await savedCopy(backups, task);
  } catch (error) {
    await backups.abandon(task.attempt).catch(() => {});
    throw error;
  }
}

/** While the service is away it waits, for as long as the attempt lives, and then goes on with the copy. */
async function savedCopy(
  backups: Pick<WebsiteBackups, 'handle'>,
  task: TaskBackup,
): Promise<NonNullable<SiteCopyView['saved']>> {
  const { orgId, siteId, attempt, isAnew, signal, onProgress, pollInterval = 2000 } = task;
  const context = { kind: 'task', attempt, signal } as const;
  const nextLook = () => pause(pollInterval, undefined, { signal });
  async function ask(action: SiteCopyRequest['action']): Promise<SiteCopyView> {
    try {
      return await backups.handle({ orgId, siteId, action }, context);
    } catch (error) {
      signal.throwIfAborted();
      if (!PASSING.has(cloudErrorMessage(error))) throw error;
    }
    await nextLook();
    return ask(action);
  }
  let view = await ask(isAnew ? 'refresh' : 'start');
  for (;;) {
    signal.throwIfAborted();
    await onProgress(view);
    if (view.ready && view.saved) return view.saved;
    const hasEnded = view.job?.state !== 'running';
    const isCutOff = hasEnded && PASSING.has(view.fault ?? '');
    if (hasEnded && !isCutOff) throw new Error(view.fault || NOT_READY);
    await nextLook();
    view = await ask(isCutOff ? 'resume' : 'status');
  }
}
