import type { CopyJobStatus } from './copy.ts';

export type Progress = ReturnType<typeof createProgress>;

/** What a running copy has reached. A listener that fails doesn't stop the copy. */
export function createProgress(jobId: string, listener?: (status: CopyJobStatus) => void) {
  let status: CopyJobStatus = {
    jobId,
    state: 'running',
    phase: 'checking-access',
    filesCopied: 0,
    bytesCopied: 0,
    expectedFiles: null,
    expectedBytes: null,
  };
  function change(next: Partial<CopyJobStatus>) {
    status = { ...status, ...next };
    try {
      listener?.(status);
    } catch {
      // It only watches.
    }
  }
  return {
    change,
    addBytes: (length: number) => change({ bytesCopied: status.bytesCopied + length }),
    addFile: () => change({ filesCopied: status.filesCopied + 1 }),
    /** Counts the parts of the check, and the files in each. A restore can't tell how far it has come. */
    checking(parts: number, files: number) {
      let [part, file] = [0, 0];
      const tell = () => change({ checked: (part + Math.min(1, file / files)) / parts });
      tell();
      return {
        onFile() {
          file++;
          tell();
        },
        nextPart() {
          part++;
          file = 0;
          tell();
        },
      };
    },
    get bytesCopied() {
      return status.bytesCopied;
    },
  };
}
