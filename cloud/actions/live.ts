import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import type { Database } from '../database/index.ts';
import type { Services } from '../http/route.ts';
import { leftBehind, touching } from '../website-server/index.ts';
import type { Attempt } from './attempts.ts';
import { commitsOf } from './difference.ts';
import { statusOf } from './homepage.ts';
import { changeTask } from './steps.ts';
import { isAtRest, settingOf, type Task, wasOn } from './tasks.ts';
import { filesThere } from './there.ts';

/**
 * What an attempt that ended early leaves on its website. What an earlier one has left there stays, and the way back is
 * the backup from before all of them.
 */
export async function liveAfter(
  open: Database,
  task: Task,
  attempt: Attempt,
): Promise<Task['live']> {
  // Only a look, of which nobody asks that.
  if (task.phase === 'generate') return null;
  const before = liveBefore(task, attempt.site_id);
  const command = await open
    .selectFrom('server_commands')
    .select('id')
    .where('attempt_id', '=', attempt.id)
    .limit(1)
    .executeTakeFirst();
  const at = new Date().toISOString();
  const place = { siteId: attempt.site_id, at, ...formerly(task, attempt) };
  // Its agent may have put all files back.
  const isUnchanged = !command || attempt.source?.paths?.length === 0;
  // It was to be published, and is still there where it was tried.
  if (isUnchanged && attempt.site_id === task.site_id && isTried(task)) return task.live;
  if (isUnchanged && before && before.state !== 'nothing') return before;
  // Its commands may have changed more than files.
  const backup = before?.backup ?? (command && (await backupOf(open, attempt)));
  return { state: isUnchanged ? 'nothing' : 'part', ...place, ...(backup && { backup }) };
}

/** A conversation works on it no more, and has not brought it to its end. Its page says what is live. */
export const returnToPerson = async (open: Database, task: Task) =>
  changeTask(open, task, 'waiting_for_user', {
    revision: task.revision + 1,
    question: task.question,
    live: await liveAfterConversation(open, task),
  });

/**
 * What a conversation leaves that has carried the Action out, by all that ran on the website itself since. What was tried on
 * its staging website is still there, with the backup that leads back from it.
 */
export async function liveAfterConversation(open: Database, task: Task): Promise<Task['live']> {
  const { site_id, live, taken_up_in, taken_up_at } = task;
  if (!taken_up_in || !taken_up_at) return live;
  const command = await open
    .selectFrom('server_commands')
    .select('id')
    .where(ofReply(task))
    .where(touching(site_id))
    .limit(1)
    .executeTakeFirst();
  const at = new Date().toISOString();
  if (!command) return live ?? { state: 'nothing', siteId: site_id, at };
  if (live && isTried(task)) return { ...live, wasLive: true };
  const before = { ...liveBefore(task, site_id), failureThen: undefined };
  return { ...before, state: 'part', siteId: site_id, at };
}

/** The whole of it is there, whether or not it turns out right. */
export async function allLive(open: Database, task: Task, attempt: Attempt): Promise<Task['live']> {
  const backup = liveBefore(task, attempt.site_id)?.backup ?? (await backupOf(open, attempt));
  const place = { siteId: attempt.site_id, at: new Date().toISOString() };
  return { state: 'all', ...place, ...formerly(task, attempt), ...(backup && { backup }) };
}

/** What is live of an Action that turned out right on that website. Its backup still leads back, for as long as nobody has said that it may stay. */
export function verifiedLive(task: Task, siteId: string): Task['live'] {
  const live = liveBefore(task, siteId);
  return live ? { ...live, state: 'all', isVerified: true } : null;
}

const liveBefore = ({ live }: Task, siteId: string) => (live?.siteId === siteId ? live : undefined);

/** Its staging website has some of it. */
const isTried = ({ live, site_id }: Task) =>
  Boolean(live && live.siteId !== site_id && live.state !== 'nothing');

/** How things stood before this work: it was live, and is tried elsewhere now; and visitors got the website's pages. */
const formerly = (task: Task, { site_id, answered }: Attempt) => ({
  ...(site_id !== task.site_id && wasOn(task, task.site_id) && { wasLive: true }),
  ...((liveBefore(task, site_id)?.answered ?? answered) && { answered: true }),
});

async function backupOf(open: Database, { backup, user_id, device_id }: Attempt) {
  if (!backup) return;
  const computer = await open
    .selectFrom('runner_devices')
    .select('name')
    .where('user_id', '=', user_id)
    .where('device_id', '=', device_id)
    .executeTakeFirst();
  return { ...backup, computer: computer?.name ?? '', deviceId: device_id };
}

/** How things stand at this moment: what the Action has left running, and whether its website still answers. */
export async function liveNow(services: Services, task: Task): Promise<Task['live']> {
  const live = task.live ?? beforeWork(task);
  if (!live) return null;
  const [state, elsewhere] = await Promise.all([
    stateOn(services, task, live),
    filesElsewhere(services, task, live.siteId),
  ]);
  return { ...state, ...elsewhere };
}

/** What the website has that the last attempt worked on. */
async function stateOn(
  services: Services,
  task: Task,
  live: NonNullable<Task['live']>,
): Promise<NonNullable<Task['live']>> {
  const { database, servers } = services;
  const running = await leftBehind(database)
    .select('putting_back')
    .where(ofAction(task))
    .orderBy('putting_back', 'desc')
    .limit(1)
    .executeTakeFirst();
  const state = { running: running !== undefined, puttingBack: running?.putting_back ?? false };
  if (running) return { ...live, ...state };
  const files = hasFiles(task) && {
    files: (await filesNow(services, { task, siteId: live.siteId })) ?? 'unknown',
  };
  if (live.state === 'nothing') return { ...live, ...state, ...files };
  const { url } =
    (await database
      .selectFrom('websites')
      .select('url')
      .where('id', '=', live.siteId)
      .executeTakeFirst()) ?? {};
  const failure = url && (await failureOf(servers, new URL(url)));
  return { ...live, ...state, ...files, ...(failure && { failure }) };
}

/** The other websites that have some of its change in their files, whoever has brought it there, or that don’t tell. */
async function filesElsewhere(
  services: Services,
  task: Task,
  lookedAt: string,
): Promise<Pick<NonNullable<Task['live']>, 'elsewhere' | 'unseen'>> {
  if (!hasFiles(task)) return {};
  const places = (await reachedBy(services.database, task)).filter((id) => id !== lookedAt);
  const found = await Promise.all(
    places.map(async (siteId) => ({ siteId, files: await filesNow(services, { task, siteId }) })),
  );
  const elsewhere = found.flatMap(({ siteId, files }) =>
    files === 'all' || files === 'part' ? { siteId, files } : [],
  );
  const unseen = found.flatMap(({ siteId, files }) => (files ? [] : siteId));
  return { ...(elsewhere.length > 0 && { elsewhere }), ...(unseen.length > 0 && { unseen }) };
}

/**
 * Every website to which its change may have come: by its own work, also on a former route, or with others’ on the present
 * one.
 */
async function reachedBy(database: Database, { id, site_id, delivery }: Task): Promise<string[]> {
  const worked = await database
    .selectFrom('task_attempts')
    .select('site_id')
    .distinct()
    .where('task_id', '=', id)
    .where('phase', '=', 'execute')
    .execute();
  const { stagingSiteId } = (await settingOf(database, site_id)).delivery;
  const all = [site_id, delivery?.targetSiteId, delivery?.triedOn, stagingSiteId];
  const known = [...all, ...worked.map((attempt) => attempt.site_id)];
  return [...new Set(known.flatMap((siteId) => siteId ?? []))];
}

/** Nobody works on it, and it has changed the repository. */
const hasFiles = (task: Task) => isAtRest(task) && commitsOf(task).length > 0;

/** It waits for a person, and has changed nothing but the repository. */
function beforeWork(task: Task): Task['live'] {
  const { delivery, site_id } = task;
  if (!hasFiles(task)) return null;
  const siteId = delivery?.targetSiteId ?? site_id;
  return { state: 'nothing', siteId, at: new Date().toISOString() };
}

/**
 * What is in the repository may be on the website by a deployment, or by another Action’s delivery of the same files; and
 * what was there may be gone the same way. Nothing where the website could not be looked at in time.
 */
async function filesNow(
  services: Services,
  { task, siteId }: { task: Task; siteId: string },
): Promise<NonNullable<Task['live']>['files']> {
  const looked = filesThere(services, { task, siteId, limit: PATIENCE_FOR_FILES });
  // The repository may be as far away as the website.
  const found = await Promise.race([
    looked.catch(() => undefined),
    pause(PATIENCE_FOR_FILES, undefined, { ref: false }),
  ]);
  if (!found) return;
  const changed = found.filter(({ hasChange }) => hasChange !== undefined);
  if (!changed.length) return 'unknown';
  const there = changed.filter(({ hasChange }) => hasChange).length;
  return there === changed.length ? 'all' : there ? 'part' : 'nothing';
}

const PATIENCE = 2000;
const PATIENCE_FOR_FILES = 5000;

/** Nothing while the website answers, and where only it is not known what it would. */
async function failureOf(servers: Pick<Services['servers'], 'visit'>, url: URL) {
  const status = (await statusOf(servers, url, PATIENCE)) ?? 0;
  return status === 404 || status >= 500 ? status : undefined;
}

/** The commands of its workers, and those of the reply that has taken it up. */
export const ofAction = (task: Task) => sql<boolean>`(
  attempt_id in (select id from task_attempts where task_id = ${task.id}) or ${ofReply(task)}
)`;

const ofReply = ({ taken_up_in, taken_up_at, incident_id }: Task) => sql<boolean>`(
  chat_id = ${taken_up_in} and begun_at >= ${taken_up_at} and incident_id = ${incident_id}
)`;
