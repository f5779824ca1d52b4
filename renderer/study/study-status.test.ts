/*
 * Pins down the wording and the sums of the Study status functions. Small builders make coverage
 * and progress with sensible defaults, and each case states only what differs from them. The
 * labels are compared as exact English texts, so a change of wording has to be made here too.
 */
import { expect, test } from 'vitest';
import type { StudyCoverage, StudyProgress, StudyRun } from '../../shared/cloud/index.ts';
import {
  documentationPercent,
  isFullyStudied,
  studyElapsed,
  studyStartError,
  studyStatusLabel,
  studyUsage,
} from './study-status.ts';

/**
 * Ids and paths come from the position: `documents(100, 20)` gives `0.md` at 100 and `1.md` at 20.
 */
const documents = (...levels: StudyCoverage['documents'][number]['level'][]) =>
  levels.map((level, index) => ({ id: `${index}`, path: `${index}.md`, level }));
/**
 * Native by default, so whether work is going on is read from `isAnswering` and not from a run.
 */
const coverage = (changes: Partial<StudyCoverage>): StudyCoverage => ({
  native: true,
  purpose: 'study',
  phase: 'basic',
  documents: documents(100, 20, 0),
  ...changes,
});
/**
 * The cast lets a case give only the run fields it needs; what is left out is absent at run time.
 */
const progress = (changes: {
  coverage?: StudyCoverage;
  run?: Partial<StudyRun>;
  site?: Partial<StudyProgress['site']>;
}) =>
  ({
    canStudy: true,
    stages: [],
    coverage: changes.coverage ?? null,
    run: changes.run ?? null,
    site: { study_method: null, study_revision: null, studied_at: null, ...changes.site },
  }) as StudyProgress;
const run = (status: StudyRun['status']) => ({ run: { status } });
const method = (study_method: string) => ({ site: { study_method } });

// The last column is `isAnswering`. “Basic coverage paused” has a running run on purpose: native
// coverage must ignore the run's status.
test.each<[string, StudyProgress | undefined, boolean]>([
  ['Loading study progress', undefined, false],
  ['Studying Basic coverage', progress({ coverage: coverage({}) }), true],
  ['Basic coverage paused', progress({ coverage: coverage({}), ...run('running') }), false],
  ['Studying Full coverage', progress({ coverage: coverage({ phase: 'full' }) }), true],
  ['Full coverage complete', progress({ coverage: coverage({ phase: 'complete' }) }), true],
  ['Docs update paused', progress({ coverage: coverage({ purpose: 'update' }) }), false],
  ['Basic coverage recorded', progress(method('native-study-basic')), false],
  ['Study needs review', progress(run('incomplete')), false],
  ['Deep study complete', progress(method('site-investigation-v1')), false],
  ['Inventory only', progress({ site: { studied_at: '2026-01-01T00:00:00Z' } }), false],
  ['Not studied', progress({}), false],
])('a Study is called “%s”', (label, known, isAnswering) => {
  expect(studyStatusLabel(known, false, isAnswering)).toBe(label);
  // Preparing wins over whatever is known, even over progress that has not loaded.
  expect(studyStatusLabel(known, true)).toBe('Preparing study');
});

test('a website is fully studied once every document of an accepted Study is', () => {
  const site = { study_revision: 'r' };
  const full = coverage({ phase: 'complete', documents: documents(100, 100) });
  // (100 + 20 + 0) / 3 is 40.
  expect(documentationPercent(coverage({}))).toBe(40);
  expect(documentationPercent(undefined)).toBe(0);
  expect(isFullyStudied(progress({ coverage: full, site }))).toBe(true);
  // Each of the first four breaks one condition of the case that passes: no accepted revision,
  // phase not complete, no documents, one document below 100. The last two have no coverage, or
  // nothing at all.
  for (const known of [
    progress({ coverage: full }),
    progress({ coverage: { ...full, phase: 'full' }, site }),
    progress({ coverage: { ...full, documents: [] }, site }),
    progress({ coverage: { ...full, documents: documents(100, 20) }, site }),
    progress({ site }),
    undefined,
  ])
    expect(isFullyStudied(known)).toBe(false);
});

test('a refusal names the website that is studied instead', () => {
  // Ids of 36 equal digits fit the length and the characters that the tag's pattern asks for.
  const [own, other] = ['1', '2'].map((digit) => digit.repeat(36)) as [string, string];
  const sites = [{ id: other, name: 'Pinewood' }];
  const refused = (tag = '') =>
    studyStartError(new Error(`Study is already running on this desktop.${tag}`), sites, own);
  expect(refused(` [study-site:${other}]`)).toContain('. Pinewood is being studied now. Wait');
  expect(refused(` [study-site:${own}]`)).toContain('. This website is already being studied. ');
  expect(refused()).toContain('. Another website is being studied now. ');
  // A failure that is not about a Study already running keeps its own message.
  expect(studyStartError(new Error('No.'), sites, own)).toBe('No.');
});

// 3725 seconds are 1 hour, 2 minutes and 5 seconds, and the seconds are dropped from an hour
// upwards. The complete run ends at an empty `updated_at`, which is no date, hence “Unavailable”.
test.each([
  ['running', 3725, '1h 2m'],
  ['running', 61, '1m 1s'],
  ['running', 59, '59s'],
  ['complete', 59, 'Unavailable'],
] as const)('a %s run of %d seconds has taken %s', (status, seconds, text) => {
  const started_at = new Date(Date.now() - seconds * 1000).toISOString();
  expect(studyElapsed({ status, started_at, updated_at: '' })).toBe(text);
});

test('what the turns have used is added up, and partial where one has not told it', () => {
  const usage = { inputTokens: 10, outputTokens: 5, cachedInputTokens: 100 };
  const turn = { turnId: '', stage: 0, model: '', elapsedMs: 1000, completed: true };
  // The second turn is settled but has no usage. It makes the token sum partial, while its 1000 ms
  // still count towards the 2000.
  const timings = [
    { ...turn, metrics: { settled: true, usage } },
    { ...turn, metrics: { settled: true, usage: null } },
  ];
  const used = { usage, isPartial: true, activeMs: 2000, isActivePartial: false };
  expect(studyUsage({ status: 'complete', timings })).toEqual(used);
  expect(studyUsage({ status: 'complete', timings: timings.slice(0, 1) }).isPartial).toBe(false);
  // Without turns the active time is unknown, not zero.
  expect(studyUsage({ status: 'running', timings: [] })).toMatchObject({ activeMs: undefined });
});
