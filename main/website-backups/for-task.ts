/*
 * Makes a website copy for one attempt of a task and waits until it is ready. The start request
 * and every later one go through the same backups service with the same context, and each view
 * that comes back decides whether to prepare the local copy, wait two seconds more or give up. The
 * same views are also turned into a line of progress text for the person.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { SiteCopyRequest, SiteCopyView } from '../../shared/bridge/index.ts';
import type { WebsiteBackups } from './website-backups.ts';

interface TaskBackup {
  orgId: string;
  siteId: string;
  /** Each has a copy of its own. */
  attempt: string;
  localFirst: boolean;
  signal: AbortSignal;
  onProgress(view: SiteCopyView): Promise<void>;
}

const NOT_READY =
  'The current website backup is not ready. Existing copies were preserved; finish website setup before retrying this task.';

/** Resolves once a fresh copy of the website is saved and proven. */
export async function verifyForTask(backups: WebsiteBackups, task: TaskBackup): Promise<void> {
  const { orgId, siteId, attempt, localFirst, signal, onProgress } = task;
  const context = { kind: 'task', attempt, localFirst, signal } as const;
  const ask = (action: SiteCopyRequest['action']) =>
    backups.handle({ orgId, siteId, action }, context);
  let view = await ask('start');
  for (;;) {
    signal.throwIfAborted();
    // A complete job isn't the end yet. The view is replaced by the answer to prepare-local, so
    // progress, readiness and failure below are judged on the newer state.
    if (view.job?.state === 'complete' && view.local?.state === 'available')
      view = await ask('prepare-local');
    await onProgress(view);
    if (view.ready) return;
    // With no job running and no local copy starting, another status request would have nothing to
    // wait for.
    if (view.job?.state !== 'running' && view.local?.state !== 'starting')
      throw new Error(view.fault ? `${view.fault} ${NOT_READY}` : NOT_READY);
    // An abort rejects this pause at once instead of after the two seconds.
    await pause(2000, undefined, { signal });
    view = await ask('status');
  }
}

/** What the person reads while the copy is made. */
export function backupProgress(view: SiteCopyView): string {
  // Counts of the export go before those of the job; with neither, both read 0.
  const { filesCopied = 0, bytesCopied = 0 } = view.export ?? view.job ?? {};
  return `${stageOf(view)}. ${filesCopied} files; ${bytesCopied} bytes.`;
}

/**
 * The first match wins, so a local copy that is starting hides the job's phase.
 */
function stageOf({ tools, local, ready, job }: SiteCopyView): string {
  if (tools) return 'Preparing database verification tools';
  if (local?.state === 'starting') return 'Starting the isolated local WordPress preview';
  if (ready) return 'Fresh website copy and recovery backup verified';
  if (job?.phase === 'saving-backup') return 'Restoring and verifying the separate backup';
  if (job?.phase === 'verifying-copy') return 'Verifying the website files and database';
  return 'Copying the current website files and database';
}
