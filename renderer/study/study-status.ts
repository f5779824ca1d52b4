/*
 * Turns what is known of a Study into the labels, percentages, durations and usage sums that are
 * shown. `coverageOf` chooses between the coverage recorded with the website and that of the run,
 * and the judgements about a whole `StudyProgress` start from its choice. Only where there is no
 * coverage do the recorded method and the run's status decide. The functions keep no state, and
 * unknown values come out as a text, zero or `undefined`.
 */
import type { StudyCoverage, StudyProgress, StudyRun, Website } from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';

// The texts are English and are shown in the person's language by their wording.

/** Studies of earlier methods, which count as complete. */
const DEEP_METHODS: readonly (string | null)[] = ['deep-wordpress-v1', 'site-investigation-v1'];

/** How deep a Study went that was recorded in a conversation. */
export function nativeDepth(method: string | null | undefined): 'basic' | 'full' | undefined {
  if (method === 'native-study-basic') return 'basic';
  return method === 'native-study-full' ? 'full' : undefined;
}

/** The website's documents as far as they are known: those of a conversation before those of a run. */
export const coverageOf = ({ coverage, run }: StudyProgress): StudyCoverage | undefined =>
  (coverage?.native ? coverage : (run?.coverage as StudyCoverage | null | undefined)) ??
  coverage ??
  undefined;

/** There is documentation that can be brought up to date. */
export function isAccepted(progress: StudyProgress): boolean {
  // Coverage outweighs the recorded method: while it is still in the basic phase the answer is no,
  // even if a method from before is on record.
  const coverage = coverageOf(progress);
  const { study_method } = progress.site;
  return coverage
    ? coverage.phase !== 'basic'
    : nativeDepth(study_method) !== undefined || DEEP_METHODS.includes(study_method);
}

/**
 * Needs an accepted revision, a complete phase and all documents at 100. The length is tested
 * because `every` is true for an empty list.
 */
export const isFullyStudied = (progress: StudyProgress | undefined) => {
  const coverage = progress && coverageOf(progress);
  return (
    Boolean(progress?.site.study_revision) &&
    coverage?.phase === 'complete' &&
    coverage.documents.length > 0 &&
    coverage.documents.every(({ level }) => level === 100)
  );
};

/**
 * The mean of the levels, rounded down: 100, 100 and 20 give 73. Rounding up could show 100 while
 * a document is still short of it. No documents give 0.
 */
export function documentationPercent(coverage: Pick<StudyCoverage, 'documents'> | undefined) {
  const levels = coverage?.documents.map(({ level }) => Number(level)) ?? [];
  return levels.length
    ? Math.floor(levels.reduce((sum, level) => sum + level, 0) / levels.length)
    : 0;
}

/**
 * Used only when there is neither coverage nor a native depth. The `Record` type makes the
 * compiler demand a label for each status.
 */
const RUN_LABELS: Record<StudyRun['status'], string> = {
  running: 'Studying website',
  complete: 'Deep study complete',
  interrupted: 'Study interrupted',
  canceled: 'Study stopped',
  incomplete: 'Study needs review',
};

/**
 * The first answer that applies wins, so the order matters: preparing, loading, coverage, native
 * depth, the run, an earlier deep method, and last whether the site was ever looked at.
 */
export function studyStatusLabel(
  progress: StudyProgress | undefined,
  isPreparing = false,
  isAnswering = false,
): string {
  if (isPreparing) return 'Preparing study';
  if (!progress) return 'Loading study progress';
  const { site, run } = progress;
  const coverage = coverageOf(progress);
  // Native coverage is worked on in a conversation, so the caller has to tell whether one is
  // answering. Other coverage follows the status of its run.
  if (coverage)
    return coverageLabel(coverage, coverage.native ? isAnswering : run?.status === 'running');
  const depth = nativeDepth(site.study_method);
  if (depth) return depth === 'full' ? 'Full coverage recorded' : 'Basic coverage recorded';
  if (run) return RUN_LABELS[run.status];
  if (DEEP_METHODS.includes(site.study_method)) return 'Deep study complete';
  return site.studied_at ? 'Inventory only' : 'Not studied';
}

/**
 * Updates have their own wording and are dealt with first, whatever phase they are in.
 */
function coverageLabel({ purpose, phase, documents }: StudyCoverage, isWorking: boolean): string {
  if (purpose === 'update') {
    if (isWorking) return 'Updating docs';
    return phase === 'complete' ? 'Docs updated' : 'Docs update paused';
  }
  if (phase === 'basic') return isWorking ? 'Studying Basic coverage' : 'Basic coverage paused';
  if (phase === 'complete') return 'Full coverage complete';
  if (isWorking) return 'Studying Full coverage';
  // Here the phase is past basic, but nobody is working. Levels 100 and 20 read as a paused full
  // Study; 20 and 20 mean that no document has reached full depth, so the basic coverage is named
  // instead.
  const hasBegun = documents.some(({ level }) => level === 100);
  return hasBegun ? 'Full coverage paused' : 'Basic coverage recorded';
}

/**
 * Matched against the text of the failure, so it must stay the same as the wording of that
 * refusal.
 */
const RUNS_ALREADY = 'Study is already running on this desktop';
const TAG = /\s*\[study-site:([0-9a-f-]{36})\]/i;

/** Why a Study did not begin. A refusal may name the website that is studied instead. */
export function studyStartError(
  failure: unknown,
  sites: readonly Pick<Website, 'id' | 'name'>[],
  siteId: string,
): string {
  const message = cloudErrorMessage(failure, 'The study could not start.');
  if (!message.includes(RUNS_ALREADY)) return message;
  // Without a tag `studied` is `undefined`; no name is found, and the sentence speaks of another
  // website.
  const studied = TAG.exec(message)?.[1];
  const name = sites.find(({ id }) => id === studied)?.name;
  const other = name ? `${name} is being studied now.` : 'Another website is being studied now.';
  // The person's own website is tested first, since it may be in `sites` too and would otherwise
  // be named like a different one.
  const which = studied === siteId ? 'This website is already being studied.' : other;
  return `Trellane studies one website at a time on this computer. ${which} Wait for it to finish, or pause it on its Study tab, then start again.`;
}

/** From the start to now, or to the last that was heard of a run that has ended. */
export function studyElapsed(
  { status, started_at, updated_at }: Pick<StudyRun, 'status' | 'started_at' | 'updated_at'>,
  now = Date.now(),
): string {
  const end = status === 'running' ? now : Date.parse(updated_at);
  // A start that lies ahead of this clock counts as 0. An unreadable date stays `NaN` through
  // `Math.max` and is worded by `studyDuration`.
  return studyDuration(Math.max(0, end - Date.parse(started_at)));
}

export function studyDuration(milliseconds: number | undefined): string {
  if (milliseconds === undefined || Number.isNaN(milliseconds)) return 'Unavailable';
  // Whole units only, cut off and not rounded: 61,900 ms give 61 seconds and so “1m 1s”. From 60
  // minutes on, the seconds are left out.
  const seconds = Math.floor(milliseconds / 1000);
  const minutes = Math.floor(seconds / 60);
  if (minutes >= 60) return `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
  return minutes ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}

/** What the turns of a run have used, as far as they have told it. */
export function studyUsage({ status, timings }: Pick<StudyRun, 'status' | 'timings'>) {
  // The empty array makes `flatMap` drop turns that have told no usage, so the sums need no check
  // for null.
  const known = timings.flatMap(({ metrics }) => metrics?.usage ?? []);
  const sum = (name: keyof (typeof known)[number]) =>
    known.reduce((total, usage) => total + usage[name], 0);
  // `usage` is `undefined` if no turn has told any, which keeps unknown apart from zero. A turn
  // without metrics makes the usage partial but not the active time, since `elapsedMs` is on the
  // turn itself.
  return {
    usage: known.length
      ? {
          inputTokens: sum('inputTokens'),
          outputTokens: sum('outputTokens'),
          cachedInputTokens: sum('cachedInputTokens'),
        }
      : undefined,
    isPartial:
      status !== 'complete' ||
      timings.some(
        ({ completed, metrics }) => !completed || !metrics?.settled || metrics.usage === null,
      ),
    activeMs: timings.length
      ? timings.reduce((total, { elapsedMs }) => total + elapsedMs, 0)
      : undefined,
    isActivePartial: timings.some(({ metrics }) => metrics && !metrics.settled),
  };
}
