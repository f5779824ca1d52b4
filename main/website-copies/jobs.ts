import type { CopyJobStatus, CopyOrder, CopyScope, SiteCopyReceipt } from './copy.ts';

export interface SiteCopyJobsOptions {
  /** A private folder that exists. */
  root: string;
  deviceId: string;
}

export interface KnownCopy {
  scope: CopyScope;
  status: CopyJobStatus;
  /** When the copy was whole; absent for one that isn't. */
  capturedAt?: string;
}

/** The copies on this computer, one for each scope. */
export interface SiteCopyJobs {
  /** Answers at once; the copy goes on in the background. An unfinished one goes on where it stopped. */
  start(order: CopyOrder): Promise<CopyJobStatus>;
  /** Reads every byte of a complete copy again; while one runs, the answer costs nothing. */
  inspect(scope: CopyScope): Promise<{ job?: CopyJobStatus; receipt?: SiteCopyReceipt }>;
  status(scope: CopyScope): Promise<CopyJobStatus | undefined>;
  /** Ends the running copy of the scope, and waits for its end. What has arrived stays. */
  stopOperation(scope: CopyScope): Promise<void>;
  cancel(scope: CopyScope): Promise<CopyJobStatus | undefined>;
  /** Removes a copy that is neither running nor complete, and tells whether there was one. */
  discardUnfinished(scope: CopyScope): Promise<boolean>;
  /** Every copy of this computer that has ended, the oldest first. Nothing of them is read again. */
  ended(): Promise<KnownCopy[]>;
  /** Removes an ended copy with its backup, and tells whether it did. */
  remove(scope: CopyScope): Promise<boolean>;
  /** Ends all copies, for sign-out and quit. */
  stop(): Promise<void>;
}
