import type { SiteCopyView } from '../../../shared/bridge/index.ts';
import { Pace } from '../jobs/index.ts';

/** Says, while a backup is made, what happens, how much of it is done and how long the rest takes. */
export function createProgressText(): (view: SiteCopyView) => string {
  const paces = new Map<string, Pace>();
  return (view) => {
    const stage = stageOf(view);
    const pace = paces.get(stage) ?? new Pace();
    paces.set(stage, pace);
    const { done, total, note } = measureOf(view);
    const seconds = pace.timeLeft(done, total);
    return [stage, note, seconds !== null && timeText(seconds)].filter(Boolean).join(' ');
  };
}

function stageOf({ tools, ready, job, export: reading }: SiteCopyView): string {
  if (tools) return 'Preparing database verification tools.';
  if (ready) return 'Fresh website copy and recovery backup verified.';
  if (job?.phase === 'saving-backup') return 'Restoring and verifying the separate backup.';
  if (job?.phase === 'verifying-copy') return 'Verifying the website files and database.';
  if (reading) return 'Reading the website on its server.';
  return 'Copying the current website files and database.';
}

interface Measure {
  done: number;
  total: number | null;
  note: string;
}

function measureOf({ tools, ready, job, export: reading }: SiteCopyView): Measure {
  if (tools) return shareOf(tools.bytes, tools.total);
  if (ready) return { done: 0, total: null, note: '' };
  if (job?.checked !== undefined) return shareOf(job.checked, 1);
  const { filesCopied = 0, bytesCopied = 0 } = reading ?? job ?? {};
  const files = reading ? reading.expectedFiles : job?.expectedFiles;
  const bytes = reading ? reading.fileBytes : job?.expectedBytes;
  if (!files || !bytes)
    return { done: 0, total: null, note: `Files so far: ${filesCopied} (${sizeOf(bytesCopied)}).` };
  const of = `${filesCopied}/${files} files, ${sizeOf(bytesCopied)}/${sizeOf(bytes)}`;
  return shareOf(bytesCopied, bytes, ` (${of})`);
}

const shareOf = (done: number, total: number, of = ''): Measure => ({
  done,
  total,
  note: `Done so far: ${total ? Math.min(99, Math.floor((100 * done) / total)) : 0}%${of}.`,
});

const sizeOf = (bytes: number) => `${(bytes / 1024 ** 2).toFixed(1)} MB`;

function timeText(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  return minutes ? `About ${minutes} min left.` : 'Less than a minute left.';
}
