/*
 * Moves a website's Study through its phases: Basic for the documents together, then Full one by
 * one, and later updates that go through them again. `prepareStudy` gives a run its next step and
 * a new receipt; `recordStudy` takes the receipt back with the hashes of what was saved. Both
 * demand live access first and then work inside `withStudy`, which locks the website row, creates
 * the study row if there is none and joins its manifest with the present documents. A record also
 * marks the website row, which later helps to decide whether an update may begin.
 */
import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import {
  type NativeStudyProgress,
  STUDY_LEVELS,
  type studyRequests,
} from '../../shared/cloud/index.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { openRepository, type RepositoryStore } from '../repositories/index.ts';
import { liveAccess, liveAccesses } from '../website-server/index.ts';
import { located, newManifest, type StudyDocument } from './manifest.ts';

export interface StudyPlace {
  workspaceId: string;
  siteId: string;
  userId: string;
}

type Study = Row<'studies'>;
type Located = ReturnType<typeof located>;
type Recording = z.infer<typeof studyRequests.record.body>;

/** A Study from now on waits between Basic and Full, unless it has gone further already. A first one does so anyway. */
export async function enrollStudy(store: RepositoryStore, place: StudyPlace): Promise<void> {
  await withStudy(store, place, async (open, study) => {
    if (study.phase === 'basic') await save(open, study, { onboarding: true });
  });
}

/** Names the coverage to an agent that goes on with the Study, and what comes next. */
export async function prepareStudy(
  store: RepositoryStore,
  place: StudyPlace,
  { update, runId: accessId }: { update: boolean; runId: string },
): Promise<NativeStudyProgress> {
  // Comes before `withStudy`, so that a reply without access does not create a study row.
  await demandAccess(store.database, place, accessId);
  return withStudy(store, place, async (open, found, present) => {
    const student = await studentOf(open, found);
    // The same person may go on with another run. It is saved as `run_id` below together with a
    // new receipt, which shuts out records of the earlier run.
    if (student && student.id !== place.userId)
      throw new Refusal(
        409,
        `${student.name} is studying this website now. You can go on once that Study has ended.`,
      );
    let [study, documents] = [found, present];
    // Read again by the same reply, the update goes on, or has come to its end.
    if (update && study.update_run_id !== accessId) {
      // An update that another reply left half done does not count as unfinished here: with four
      // of ten documents updated, a new run keeps those flags and goes on with the other six.
      const isUnfinished = study.purpose !== 'update' && study.phase !== 'complete';
      if (isUnfinished && !(await wasStudiedOtherwise(open, place.siteId)))
        throw new Refusal(409, 'Finish this website’s Study before you update its documentation.');
      if (study.phase === 'complete') {
        // Cleared in both lists: `documents` carries the joined rows and feeds the answer, while
        // `study.documents` is what gets saved.
        documents = begunAnew(documents);
        study = {
          ...study,
          purpose: 'update',
          phase: 'full',
          documents: begunAnew(study.documents),
        };
      }
      // Remembers the run, so that its next read with `update` skips this block. Otherwise a read
      // after the last document would start the update over.
      study = { ...study, update_run_id: accessId };
    }
    // Whoever has begun it: nobody has proved yet that work on the live website is possible.
    if (study.phase === 'basic' && !(await wasStudiedOtherwise(open, place.siteId)))
      study = { ...study, onboarding: true };
    // Each read replaces the receipt: of two replies at work, the one that read last can record,
    // and the other gets a 409 until it reads again.
    const receipt = randomUUID();
    await save(open, study, { ...study, receipt, run_id: accessId });
    return { receipt, ...answer(study, documents, accessId) };
  });
}

/** Whose reply goes on with the Study at this moment. */
export const studentOf = (database: Database, { run_id }: Pick<Study, 'run_id'>) =>
  liveAccesses(database)
    .clearSelect()
    .innerJoin('users', 'users.id', 'project_runs.user_id')
    .select(['users.id', 'users.name'])
    .where('project_runs.id', '=', run_id)
    .executeTakeFirst();

const begunAnew = <Document extends StudyDocument>(documents: readonly Document[]) =>
  documents.map((document) => ({ ...document, updated: false }));

/** By an earlier method, which has left no coverage to bring up to date. The first update is a whole Study instead. */
async function wasStudiedOtherwise(open: Database, siteId: string) {
  const { study_method } = await open
    .selectFrom('websites')
    .select('study_method')
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  // `null` means that no Study has been noted at all, which is not an earlier method. So null and
  // `native-study-basic` give false, and `site-investigation-v1` gives true.
  return study_method !== null && !study_method.startsWith('native-study-');
}

/** Counts what the agent has written, if the website's context holds exactly that. */
export async function recordStudy(
  store: RepositoryStore,
  place: StudyPlace,
  recording: Recording,
): Promise<Omit<NativeStudyProgress, 'receipt'>> {
  const { receipt, runId: accessId, depth } = recording;
  await demandAccess(store.database, place, accessId);
  return withStudy(store, place, async (open, study, documents) => {
    // A record leaves the receipt as it is, so one read serves for a series of records, and a
    // Basic that is sent again still passes here.
    if (study.receipt !== receipt)
      throw new Refusal(
        409,
        'The coverage has changed since you read it. Read trellane_study_progress again.',
      );
    // Sent again after an answer that got lost.
    if (depth === 'basic' && study.basic_run_id === accessId)
      return answer(study, documents, accessId);
    const written =
      depth === 'basic'
        ? wholeManifest(study, documents, recording)
        : nextDocument(study, recording);
    assertSaved(documents, written);

    const hashes = new Map(written.map(({ path, hash }) => [path, hash]));
    // The joined row is taken off, as the manifest in `studies` holds entries alone. Documents
    // that were not sent keep their hash and level.
    const recorded = documents.map(({ document: _, ...one }): StudyDocument => {
      const hash = hashes.get(one.path);
      if (!hash) return one;
      return {
        ...one,
        hash,
        level: STUDY_LEVELS[depth],
        ...(depth === 'full' && { updated: true }),
      };
    });
    // Judged by the new entries: after Basic the levels are still below full, so the phase becomes
    // `full`. The record of the last open document makes it `complete`.
    const changed: Study = {
      ...study,
      documents: recorded,
      phase: recorded.every((one) => isDone(study, one)) ? 'complete' : 'full',
      ...(depth === 'basic' && { basic_run_id: accessId }),
    };
    await save(open, study, changed);
    await tellWebsite(open, place.siteId, depth);
    return answer(changed, recorded, accessId);
  });
}

/**
 * In an update the levels are already full from the Study before it, so the `updated` flag tells
 * what is done. It may be unset, hence the comparison with `true`.
 */
const isDone = ({ purpose }: Study, { level, updated }: StudyDocument) =>
  purpose === 'update' ? updated === true : level === STUDY_LEVELS.full;

/** Basic is there as a whole or not at all. */
function wholeManifest({ phase }: Study, manifest: Located, { documents }: Recording) {
  if (phase !== 'basic') throw new Refusal(409, 'Basic is recorded already. Go on with Full.');
  // Looks for gaps alone. A path that is not in the manifest passes here and is refused in
  // `assertSaved`.
  const sent = new Set(documents.map(({ path }) => path));
  const missing = manifest.filter(({ path }) => !sent.has(path)).map(({ path }) => path);
  if (missing.length)
    throw new Refusal(
      409,
      `Basic covers all documents of the list together. These are missing: ${missing.join(', ')}.`,
    );
  return documents;
}

/**
 * Takes the records of an update too, as its phase is `full`. The phase and the wait are checked
 * before the number of documents, so an agent that is too early learns that first.
 */
function nextDocument(study: Study, { documents, reviewed, runId: accessId }: Recording) {
  if (study.phase === 'basic') throw new Refusal(409, 'Record Basic for all documents first.');
  if (study.phase === 'complete') throw new Refusal(409, 'This Study is complete already.');
  if (waits(study, accessId)) throw new Refusal(409, CHECKS_FIRST);
  if (documents.length !== 1 || !reviewed)
    throw new Refusal(409, 'Record one document at a time, after you have reviewed it anew.');
  return documents;
}

/** Names all that have the same fault, as an agent puts them right together. */
function assertSaved(manifest: Located, written: Recording['documents']) {
  const saved = new Map(manifest.map(({ path, document }) => [path, document]));
  function refuse(isWrong: (one: (typeof written)[number]) => boolean, why: string) {
    const paths = written.filter(isWrong).map(({ path }) => path);
    if (paths.length) throw new Refusal(409, `${why} ${paths.join(', ')}.`);
  }
  // Has to come first: an unknown path has no `content_hash` and would otherwise be named as saved
  // otherwise.
  refuse(({ path }) => !saved.has(path), 'None of this Study’s documents:');
  refuse(
    ({ path, hash }) => saved.get(path)?.content_hash !== hash,
    'Saved otherwise than you have recorded it. Somebody may have changed it meanwhile: read your file again, and record it as it stands there:',
  );
  // An untouched template passes the comparison of hashes if its own hash is sent, so it needs
  // this check.
  refuse(
    ({ path }) => !saved.get(path)?.customized,
    'Still the template’s. Write down what you have seen, and what stays unknown:',
  );
}

/** The two checks of the live website belong to a reply of their own. */
const waits = ({ onboarding, basic_run_id, phase }: Study, accessId: string) =>
  onboarding && phase === 'full' && basic_run_id === accessId;

const CHECKS_FIRST =
  'Basic is recorded. End your reply here: the next one begins by itself, makes the two checks of the live website, and then goes on with Full.';

function answer(
  study: Study,
  documents: readonly StudyDocument[],
  accessId: string,
): Omit<NativeStudyProgress, 'receipt'> {
  const { purpose, phase } = study;
  // Undefined once every document is done. The sentences that contain it are still built then, but
  // the phase is `complete` and picks the one without it.
  const next = documents.find((one) => !isDone(study, one))?.path;
  // Turns false with the first document at full depth, so the later steps of Full no longer
  // mention the checks.
  const checks = study.onboarding && documents.every(({ level }) => level < STUDY_LEVELS.full);
  const deepen = `${checks ? 'Make the two checks of the live website first. Then deepen' : 'Deepen'} ${next}`;
  const sentences = {
    basic: 'Write all listed documents at Basic depth, save them, and record them together.',
    full: waits(study, accessId)
      ? CHECKS_FIRST
      : purpose === 'update'
        ? `Compare ${next} with the website as it is now, bring it up to date, and record it alone.`
        : `${deepen}, review it anew against its sources, and record it alone.`,
    complete: 'Every document has its full depth. There is nothing left to do.',
  };
  return {
    purpose,
    phase,
    documents: documents.map(({ path, level }) => ({ path, level })),
    next: sentences[phase],
    endsReply: waits(study, accessId),
  };
}

/** From the first record on people see the website as studied, and each later save as a change of that. */
async function tellWebsite(open: Database, siteId: string, depth: Recording['depth']) {
  const { head } = await open
    .selectFrom('repositories')
    .select('head')
    .where('site_id', '=', siteId)
    .where('kind', '=', 'context')
    .executeTakeFirstOrThrow();
  // Shares the transaction of the record, so website and Study change together. The new method
  // also makes `wasStudiedOtherwise` answer false from here on.
  await open
    .updateTable('websites')
    .set({
      study_status: 'ready',
      study_method: `native-study-${depth}`,
      study_revision: head,
      studied_at: new Date(),
    })
    .where('id', '=', siteId)
    .execute();
}

async function demandAccess(database: Database, { siteId, userId }: StudyPlace, accessId: string) {
  const access = await liveAccess(database, accessId, userId);
  // Covers a missing access as well as one for another website, since `undefined` differs from the
  // site's id too.
  if (access?.site_id !== siteId)
    throw new Refusal(403, 'This reply’s access to the website has ended. Go on in a new one.');
}

/** Works on the website's Study, which begins when it is first asked for, while nobody else changes it. */
async function withStudy<Result>(
  store: RepositoryStore,
  { workspaceId, siteId }: StudyPlace,
  work: (open: Database, study: Study, documents: Located) => Promise<Result>,
): Promise<Result> {
  await openRepository(store, { workspaceId, siteId, kind: 'context' });
  return transaction(store.database, async (open) => {
    // The row lock lets one `withStudy` at a time work on a website. Without it two first calls
    // could both find no study row and insert one each, or a record could overwrite the manifest
    // of another.
    const { kind } = await open
      .selectFrom('websites')
      .select('kind')
      .where('id', '=', siteId)
      .forUpdate()
      .executeTakeFirstOrThrow();
    const present = await open
      .selectFrom('documents')
      .selectAll()
      .where('site_id', '=', siteId)
      .execute();
    const known = await open
      .selectFrom('studies')
      .selectAll()
      .where('site_id', '=', siteId)
      .executeTakeFirst();
    // A first call stores a manifest made from the website's kind and its documents. The columns
    // not named here take their database defaults.
    const study =
      known ??
      (await open
        .insertInto('studies')
        .values({ site_id: siteId, documents: JSON.stringify(newManifest(kind, present)) })
        .returningAll()
        .executeTakeFirstOrThrow());
    return work(open, study, located(study.documents, present));
  });
}

/**
 * Writes just the columns it is given, as when `enrollStudy` passes `onboarding` alone.
 * `documents` is serialized here, so callers hand over the plain list, and it stays untouched when
 * left out.
 */
const save = (open: Database, { site_id }: Study, { documents, ...changes }: Partial<Study>) =>
  open
    .updateTable('studies')
    .set({ ...changes, ...(documents && { documents: JSON.stringify(documents) }) })
    .where('site_id', '=', site_id)
    .execute();
