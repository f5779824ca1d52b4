import type { SiteCopyView } from '../../../shared/bridge/index.ts';
import { userErrorMessage } from '../../../shared/errors/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import type { SiteCopyReceipt } from '../../copies/jobs/index.ts';

interface Website {
  orgId: string;
  siteId: string;
}
/** Finds a proven backup of the website. Asks `admit` before and after its own checks. */
export type BackupReader = (
  website: Website,
  signal: AbortSignal,
  admit: () => Promise<void>,
) => Promise<SiteCopyReceipt | null>;

/** The website backups on this computer, as a setup uses them. */
export interface SetupBackups {
  /** Whoever keeps some. */
  readers: readonly BackupReader[];
  /** Finds the one of a job, also when a newer one has taken its place. */
  earlier(website: Website, jobId: string): Promise<SiteCopyReceipt | undefined>;
  /** Makes one, or tells how that stands. */
  make(
    request: Website & { action: 'status' | 'start' | 'resume' | 'refresh' },
    signal: AbortSignal,
    admit: () => Promise<void>,
  ): Promise<SiteCopyView>;
}

/**
 * All backups of a website, the newest first. One that can't be checked hides the others: a good one may be older than
 * what the person expects to be there.
 */
export async function backupsOf(
  { readers }: Pick<SetupBackups, 'readers'>,
  website: Website,
  signal: AbortSignal,
  admit: () => Promise<void>,
): Promise<SiteCopyReceipt[]> {
  const found = await Promise.allSettled(readers.map((read) => read(website, signal, admit)));
  signal.throwIfAborted();
  await admit();
  const receipts = found.map((result) => {
    if (result.status === 'rejected')
      throw new SafeToolError(
        `The existing recovery backup could not be checked. Retry its saved state; no new copy was started. ${userErrorMessage(result.reason)}`,
      );
    return result.value;
  });
  return receipts
    .filter((receipt) => receipt !== null)
    .sort((one, other) => Date.parse(other.capturedAt) - Date.parse(one.capturedAt));
}
