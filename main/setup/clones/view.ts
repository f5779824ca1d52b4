import { z } from 'zod';
import type { CloneTrack, SiteCloneView } from '../../../shared/bridge/index.ts';
import { localRoute } from '../../../shared/cloud/index.ts';
import {
  databaseRestoreFailure,
  databaseRestoreRecovery,
  gapsOf,
  type SiteCopyReceipt,
} from '../../copies/jobs/index.ts';
import type { WorkRecord } from '../launched-work/index.ts';
import { CLONE_FAULTS, CLONE_PROBLEMS, type CloneProblem } from './problems.ts';
import type { CloneRecord } from './record.ts';
import type { CloneSource } from './source.ts';
import type { LiveClone, Measured } from './store.ts';

interface CloneFacts {
  record: CloneRecord;
  source: CloneSource;
  live: LiveClone;
  measured: Measured;
  isReady: boolean;
  /** The AI work that this clone is. */
  process: WorkRecord | undefined;
  /** Its conversation is being answered. */
  isAnswering: boolean;
  hasPhp: boolean;
  /** The saved copy, once it was looked at. */
  receipt: SiteCopyReceipt | undefined;
  /** Why the clone may not go on at all. */
  refusal?: CloneProblem | undefined;
  now: number;
}

const paths = z.array(z.string());
const differing = z
  .object({ missing: paths, different: paths, extra: paths })
  .transform(({ missing, different, extra }) => [...missing, ...different, ...extra]);

const websiteOf = ({ website, environment, workflow }: CloneSource) => ({
  url: website.url,
  environment,
  localFirst: localRoute(workflow.mode),
});

/** How things stand before a clone was asked for. */
export function emptyCloneView(source: CloneSource, refusal?: CloneProblem): SiteCloneView {
  const nothing = {
    state: 'pending',
    receivedBytes: 0,
    expectedBytes: null,
    secondsRemaining: null,
  } as const;
  return {
    operationId: null,
    chatId: null,
    state: refusal ? 'blocked' : 'starting',
    running: false,
    website: websiteOf(source),
    files: { ...nothing, receivedFiles: 0, expectedFiles: null },
    database: nothing,
    preparing: false,
    verification: 'idle',
    ...(refusal && { problem: problemOf(refusal) }),
    links: [],
    gaps: [],
    ready: false,
  };
}

const problemOf = (category: CloneProblem) => ({ category, message: CLONE_PROBLEMS[category] });

/** How things stand with a clone, as the person reads it. Remembers what was measured, for the time that is left. */
export function cloneView(facts: CloneFacts): SiteCloneView {
  const { record, source, live, isReady, process, isAnswering, refusal } = facts;
  const hasPassed = record.verification.state === 'passed';
  const verification = live.verifying && !hasPassed ? 'running' : record.verification.state;
  const showsLocally = localRoute(source.workflow.mode) && hasPassed && !refusal;
  const local = showsLocally
    ? (live.preview?.state ?? (facts.hasPhp ? 'starting' : 'missing'))
    : undefined;
  const problem = problemIn(facts, verification, local);
  const state = stateOf(facts, verification, local, problem?.category);
  const isAtWork = state === 'verified' || state === 'working' || state === 'verifying';
  const tracks = tracksOf(facts, hasPassed);
  return {
    operationId: record.operationId,
    chatId: process?.chatId ?? null,
    state,
    running: isAnswering,
    website: websiteOf(source),
    ...tracks,
    preparing: tracks.files.state === 'preparing',
    verification,
    ...(local && { local: { state: local } }),
    ...(problem && !isAtWork && { problem }),
    links: (hasPassed && facts.receipt?.links) || [],
    gaps: hasPassed && facts.receipt ? gapsOf(facts.receipt) : [],
    ready: isReady,
  };
}

function problemIn(
  { record, live, measured, process, isAnswering, refusal }: CloneFacts,
  verification: SiteCloneView['verification'],
  local: NonNullable<SiteCloneView['local']>['state'] | undefined,
): SiteCloneView['problem'] {
  if (refusal) return problemOf(refusal);
  if (local === 'missing') return problemOf('local-runtime');
  if (local === 'failed') return problemOf('local-preview');
  if (isAnswering) return;
  if (record.blocker) return problemOf(record.blocker);
  if (live.launchFailed) return problemOf(live.launchFailed);
  const outcome = process?.turns.at(-1)?.outcome;
  if (outcome === 'failed') return problemOf('ai-provider');
  const isFailed = verification === 'failed';
  if (outcome === 'canceled') return;
  if (outcome === 'interrupted' || (isFailed && record.verification.reason === 'interrupted'))
    return problemOf('interrupted');
  if (verification === 'idle' && outcome === 'complete') return unfinished(measured);
  if (!isFailed) return;
  const failure = databaseRestoreFailure(record.verification.details?.restoreFailure);
  if (failure) return { ...problemOf('verification'), message: databaseRestoreRecovery(failure) };
  const { category, message } = problemOf('verification');
  const { data: names } = differing.safeParse(record.verification.details?.examples);
  const fault = names?.length
    ? `Files of the copy are missing or differ: ${names.join(', ')}.`
    : CLONE_FAULTS[record.verification.reason ?? ''];
  const { doubt } = Object(record.verification.details);
  // Only a person can mend that, on the website’s server.
  if (record.verification.reason === 'same-names') return { category, message: doubt };
  return { category, message: [fault, doubt, message].filter(Boolean).join(' ') };
}

/** What an AI has not even brought that ended without a check; nothing where all has arrived. */
function unfinished({ websiteFiles, databaseBytes }: Measured): SiteCloneView['problem'] {
  if (websiteFiles && databaseBytes) return;
  const { category, message } = problemOf('unfinished');
  const fault = CLONE_FAULTS[websiteFiles ? 'database-missing' : 'files-missing'];
  return { category, message: `${fault} ${message}` };
}

function stateOf(
  { record, live, isReady, process, isAnswering, refusal }: CloneFacts,
  verification: SiteCloneView['verification'],
  local: NonNullable<SiteCloneView['local']>['state'] | undefined,
  problem: string | undefined,
): SiteCloneView['state'] {
  const last = process?.turns.at(-1);
  if (refusal) return 'blocked';
  if (isReady && local !== 'failed') return 'verified';
  if (verification === 'running' || local === 'starting') return 'verifying';
  if (local === 'missing' || local === 'failed') return 'blocked';
  if (isAnswering) return 'working';
  if (live.isWaiting) return 'waiting';
  if (record.blocker) return 'blocked';
  if (last?.outcome === 'canceled' || problem === 'interrupted') return 'stopped';
  if (problem === 'ai-provider' || problem === 'launch') return 'failed';
  if (last?.state === 'dispatched') return 'starting';
  // Of another one its AI has not heard: the start was stopped, or the app ended with it.
  return last?.state === 'settled' ? 'attention' : 'stopped';
}

function tracksOf(
  { record, live, measured, isAnswering, now }: CloneFacts,
  hasPassed: boolean,
): Pick<SiteCloneView, 'files' | 'database' | 'check'> {
  const { checkpoints, expected, transfer } = record;
  const details = record.verification.details ?? {};
  const proven = (name: string) => (typeof details[name] === 'number' ? details[name] : 0);
  const isArchive = transfer === 'archive' && !checkpoints['files-received'];
  const files = hasPassed
    ? { received: proven('fileBytes'), expected: proven('fileBytes') }
    : isArchive
      ? { received: measured.transferBytes, expected: expected.archiveBytes }
      : { received: measured.websiteBytes, expected: expected.fileBytes };
  const database = hasPassed
    ? { received: proven('databaseBytes'), expected: proven('databaseBytes') }
    : {
        received: measured.databaseBytes || measured.exportedBytes,
        expected: expected.databaseBytes,
      };

  const stageOf = (track: 'files' | 'database'): CloneTrack['state'] => {
    if (hasPassed) return 'verified';
    if (checkpoints[`${track}-received`]) return 'received';
    if (checkpoints[`${track}-transferring`]) return 'transferring';
    return track === 'files' && checkpoints['source-preparing'] ? 'preparing' : 'pending';
  };
  const trackOf = (name: 'files' | 'database', size: typeof files): CloneTrack => {
    const state = stageOf(name);
    const seconds = live.paces[name].timeLeft(size.received, size.expected, now);
    return {
      state,
      receivedBytes: size.received,
      expectedBytes: size.expected ?? null,
      secondsRemaining: state === 'transferring' && isAnswering ? seconds : null,
    };
  };
  return {
    ...(live.verifying &&
      !hasPassed && { check: checkOf(live, files.received + database.received, now) }),
    files: {
      ...trackOf('files', files),
      receivedFiles: hasPassed ? proven('files') : measured.websiteFiles,
      expectedFiles: hasPassed ? proven('files') : (expected.fileCount ?? null),
    },
    database: trackOf('database', database),
  };
}

/** As much as if every byte were checked once. */
function checkOf({ paces, checked = 0 }: LiveClone, bytes: number, now: number): CloneTrack {
  return {
    state: 'transferring',
    receivedBytes: Math.floor(checked * bytes),
    expectedBytes: bytes,
    secondsRemaining: paces.check.timeLeft(checked, 1, now),
  };
}
