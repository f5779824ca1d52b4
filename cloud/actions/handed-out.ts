import { type ExpressionBuilder, sql } from 'kysely';
import type { ActionQuestion, ActionSource } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { Secrets } from '../base/secrets.ts';
import type { Database, Tables } from '../database/index.ts';
import { steering, steeringEach, type WorkOfPerson } from '../rights/index.ts';
import { peopleIn, readableQuestion, unanswered } from './questions.ts';
import { recoveryOf } from './recovery.ts';
import { APPROVALS, type Task, taskRecord } from './tasks.ts';

/** The computer that has taken an Action up, or on which its person talks with their AI about it. */
interface Computer {
  userId: string;
  deviceId?: string;
}

/** Agents read it, in place of a text. */
export const LEFT_OUT =
  '[This text is left out: this computer may not follow the words of whoever has written it. Go by the Action itself.]';

/** The Action as its computer gets it. */
export async function handedOut(
  open: Database,
  secrets: Secrets,
  task: Task,
  { attempt, ...computer }: Computer & { attempt: string },
) {
  const { given, isUnheard } = await asReadBy(open, task, computer);
  const work = workOn(task, computer);
  const recovery = await recoveryOf(open, secrets, task, work, isUnheard);
  return { ...taskRecord(given), attempt, ...(recovery && { recovery }) };
}

/** The Action that a conversation belongs to, as the person's AI gets it there. */
export async function taskOfChat(database: Database, chatId: string, userId: string) {
  const task = await database
    .selectFrom('tasks')
    .innerJoin('chats', 'chats.task_id', 'tasks.id')
    .selectAll('tasks')
    .where('chats.id', '=', chatId)
    .executeTakeFirst();
  if (!task) return null;
  const read = await lastReadIn(database, chatId, userId);
  const said = await database
    .selectFrom('messages')
    .select(['id', 'writer_id'])
    .where('chat_id', '=', chatId)
    .where('writer_id', 'is not', null)
    .where(({ or, eb, exists, selectFrom }) =>
      or([
        eb('position', '>', read?.position ?? 0),
        // A message also tells how far its reply has come, and a computer at work says its own anew.
        sql<boolean>`reply->>'state' = 'running' and (reply->>'at')::timestamptz > ${read?.created_at ?? null}`,
        exists(
          selectFrom('task_attempts')
            .select('task_attempts.id')
            .where('task_id', '=', task.id)
            .where('role', '=', 'assistant')
            .whereRef('user_id', '=', 'writer_id')
            .where(sql<boolean>`coalesce(ended_at, now()) > ${read?.created_at ?? null}`),
        ),
      ]),
    )
    .execute();
  const { given, may, worded } = await asReadBy(database, task, { userId });
  const since = worded.filter(({ created_at }) => !read || created_at > read.created_at);
  const unread = {
    isOrder: isByOthers(since, may),
    messages: said.flatMap(({ id, writer_id }) => (may.has(writer_id) ? [] : id)),
  };
  const byOthers = unread.isOrder || unread.messages.length > 0;
  return { ...taskRecord(given), ...(byOthers && { byOthers, unread }) };
}

/**
 * The last message of the person that their AI has answered in an Action's conversation: before it did, they have read what
 * others had written there and in the Action.
 */
const lastReadIn = (database: Database, chatId: string, userId: string) =>
  database
    .selectFrom('messages as asked')
    .innerJoin('messages as reply', (join) =>
      join
        .onRef('reply.chat_id', '=', 'asked.chat_id')
        .on(sql<boolean>`reply.id::text = asked.reply->>'id'`),
    )
    .select(['asked.position', 'asked.created_at'])
    .where('asked.chat_id', '=', chatId)
    .where('asked.writer_id', '=', userId)
    .where('reply.role', '=', 'assistant')
    .where('reply.writer_id', '=', userId)
    .where('reply.status', '=', 'complete')
    .orderBy('asked.position', 'desc')
    .limit(1)
    .executeTakeFirst();

interface Recorded {
  task_id: string;
  note: string;
  /** Whose agent has written it in a conversation; it is a worker’s otherwise. */
  writer_id: string | null;
}

/** Actions as the person's AI reads them among others, with what was last recorded of each. */
export async function tasksReadBy(
  database: Database,
  tasks: readonly Task[],
  { userId, recorded = [] }: { userId: string; recorded?: readonly Recorded[] },
): Promise<{ task: Task; result: string; byOthers: boolean }[]> {
  const noters = recorded.map(({ writer_id }) => writer_id);
  const read = await allReadBy(database, tasks, { userId }, noters);
  return read.map(({ given, may, isUnheard, byOthers }) => {
    const { note = '', writer_id } = recorded.find(({ task_id }) => task_id === given.id) ?? {};
    const isLeftOut = writer_id ? !may.has(writer_id) : isUnheard;
    return { task: given, result: note && isLeftOut ? LEFT_OUT : note, byOthers };
  });
}

/** Those of the Actions of which the person's AI may not follow what a computer has reported, and those by whose own words. */
export async function unfollowedTasks(
  database: Database,
  ids: readonly string[],
  userId: string,
): Promise<Record<'reported' | 'worded', ReadonlySet<string>>> {
  const tasks = ids.length
    ? await database.selectFrom('tasks').selectAll().where('id', 'in', ids).execute()
    : [];
  const read = await allReadBy(database, tasks, { userId });
  return {
    reported: new Set(read.flatMap(({ given, isUnheard }) => (isUnheard ? given.id : []))),
    worded: new Set(read.flatMap(({ given, byOthers }) => (byOthers ? given.id : []))),
  };
}

const workOn = (task: Task, { userId }: Computer): WorkOfPerson => ({
  workspaceId: task.workspace_id,
  siteId: task.delivery?.targetSiteId ?? task.site_id,
  workerId: userId,
});

async function asReadBy(open: Database, task: Task, computer: Computer) {
  const [read] = await allReadBy(open, [task], computer);
  if (!read) throw new Error('This Action was not read.');
  return read;
}

/** All of them by the same few questions, however many there are. */
async function allReadBy(
  open: Database,
  tasks: readonly Task[],
  computer: Computer,
  others: readonly (string | null)[] = [],
) {
  const ids = tasks.map(({ id }) => id);
  if (!ids.length) return [];
  const all = {
    talk: await writersOf(open, ids),
    worded: await wordedBy(open, ids),
    tried: await triedBy(open, ids),
  };
  const writers = [
    ...others,
    ...tasks.flatMap(writersIn),
    ...[...all.talk, ...all.worded].map(({ writer_id }) => writer_id),
    ...all.tried.flatMap(({ user_id, publishers }) => [user_id, ...publishers]),
  ];
  const works = tasks.map((task) => workOn(task, computer));
  const followed = await steeringEach(open, works, writers);
  return tasks.map((task, at) => {
    const may = followed[at] ?? new Set();
    const ofTask = <Row extends { task_id: string | null }>(rows: readonly Row[]) =>
      rows.filter(({ task_id }) => task_id === task.id);
    const { talk, worded, tried } = all;
    const records = { talk: ofTask(talk), worded: ofTask(worded), tried: ofTask(tried) };
    return { may, worded: records.worded, ...readWith(may, task, computer, records) };
  });
}

const writersIn = ({ question, source }: Task) => [
  ...(question ? peopleIn(question) : []),
  ...[source.instance?.wordsOf, source.skill?.writer].flatMap((writer) => writer ?? []),
];

interface Records {
  talk: Awaited<ReturnType<typeof writersOf>>;
  worded: Awaited<ReturnType<typeof wordedBy>>;
  tried: Awaited<ReturnType<typeof triedBy>>;
}

/**
 * Whatever may not steer the computer stays out: words of people who could not do there what they ask for, also those that
 * their own computer has reported, and what was allowed on another computer. An AI obeys all that it is given.
 */
function readWith(
  may: ReadonlySet<string | null>,
  task: Task,
  computer: Computer,
  { talk, worded, tried }: Records,
) {
  const { question, source, error, outcome, live } = task;
  const wordsOf = source.instance?.wordsOf;
  const unheard = tried.filter(({ user_id }) => !may.has(user_id));
  // Whoever publishes has read what came of it on staging.
  const isReported = unheard.every(({ publishers }) => publishers.some((one) => may.has(one)));
  const given: Task = {
    ...task,
    question: question && asAllowed(readableQuestion(question, may), computer),
    discussion: talk.every(({ writer_id }) => may.has(writer_id))
      ? task.discussion
      : withoutOthers(task.discussion, may),
    error: error && unheard.length ? LEFT_OUT : error,
    outcome: isReported ? outcome : null,
    live: live && unheard.length ? { ...live, backup: undefined } : live,
    source: wordsOf && !may.has(wordsOf) ? withoutWords(source, may) : source,
  };
  return {
    given,
    isUnheard: unheard.length > 0,
    byOthers: isByOthers(worded, may),
  };
}

/** What the others have said there stays. Older discussions don't tell who has said what. */
function withoutOthers(
  discussion: Task['discussion'],
  may: ReadonlySet<string | null>,
): Task['discussion'] {
  const messages = discussion?.messages.filter(({ writer }) => writer && may.has(writer)) ?? [];
  return messages.length ? { messages } : null;
}

/** Whether it holds words of somebody who may not steer the computer, and nobody who may has approved them since. */
function isByOthers(
  worded: Awaited<ReturnType<typeof wordedBy>>,
  may: ReadonlySet<string | null>,
): boolean {
  for (const { kind, writer_id, is_followed } of worded) {
    const isApproval = is_followed || APPROVALS.includes(kind);
    if ((may.has(writer_id) || is_followed) === isApproval) return !isApproval;
  }
  return false;
}

/** Whether somebody whom the person's computer may not follow has worded it anew since that revision. */
export async function isRewordedSince(
  database: Database,
  task: Task,
  { userId, revision }: Computer & Pick<Task, 'revision'>,
): Promise<boolean> {
  const changes = await wordedBy(database, [task.id]);
  const writers = changes.flatMap((change) =>
    change.kind === 'update' && change.revision > revision ? change.writer_id : [],
  );
  const may = await steering(database, workOn(task, { userId }), writers);
  return writers.some((writer) => !may.has(writer));
}

/** Who has written what is to be done, or approved it as it stood, the last one first. */
const wordedBy = (open: Database, ids: readonly string[]) =>
  open
    .selectFrom('task_events')
    .select(['task_id', 'kind', 'revision', 'writer_id', 'is_followed', 'created_at'])
    .where('task_id', 'in', ids)
    .where('kind', 'in', ['generated', 'update', ...APPROVALS])
    .where('writer_id', 'is not', null)
    .orderBy('position', 'desc')
    .execute();

/** The text of a skill stays where its writer may steer the computer. */
function withoutWords(source: ActionSource, may: ReadonlySet<string | null>): ActionSource {
  const { skill, instance } = source;
  const isForeign = skill?.writer && !may.has(skill.writer);
  const left = { instructions: LEFT_OUT, files: {}, sha256: hashOf(LEFT_OUT) };
  return {
    ...source,
    ...(isForeign && { skill: { ...skill, ...left } }),
    ...(instance && { instance: { ...instance, parameters: {}, extraContext: LEFT_OUT } }),
  };
}

/** What was allowed counts on the computer that has asked for it. Any other one asks anew. */
function asAllowed(question: ActionQuestion | null, { userId, deviceId }: Computer) {
  // An AI that only reads of the Action would get the words of others which its worker may not follow yet.
  if (!deviceId && question?.permission?.kind === 'words') {
    const { permission: _, ...said } = question;
    return said;
  }
  const { asker, isAllowed } = question ?? {};
  const isThere = asker?.userId === userId && asker.deviceId === deviceId;
  return question && isAllowed && !isThere ? unanswered(question) : question;
}

/** On whose computers it was tried before, and who has published what came of that. */
const triedBy = (open: Database, ids: readonly string[]) =>
  open
    .selectFrom('task_attempts')
    .select(['task_id', 'user_id', (attempt) => publishersSince(attempt).as('publishers')])
    .distinct()
    .where('task_id', 'in', ids)
    .where('ended_at', 'is not', null)
    .execute();

const publishersSince = ({ selectFrom }: ExpressionBuilder<Tables, 'task_attempts'>) =>
  sql<string[]>`array(${selectFrom('task_events')
    .select('writer_id')
    .distinct()
    .whereRef('task_events.task_id', '=', 'task_attempts.task_id')
    .where('kind', '=', 'publish')
    .where('writer_id', 'is not', null)
    .whereRef('created_at', '>', 'ended_at')})`;

/** Older replies name no writer. */
const writersOf = (open: Database, ids: readonly string[]) =>
  open
    .selectFrom('messages')
    .innerJoin('chats', 'chats.id', 'chat_id')
    .select(['task_id', 'writer_id'])
    .distinct()
    .where('task_id', 'in', ids)
    .where(({ or, eb }) => or([eb('role', '=', 'user'), eb('writer_id', 'is not', null)]))
    .execute();
