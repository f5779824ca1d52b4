import type { ActionQuestion } from '../../shared/cloud/index.ts';
import type { Secrets } from '../base/secrets.ts';
import type { Database } from '../database/index.ts';
import { steering } from '../rights/index.ts';
import { recoveryOf } from './recovery.ts';
import { type Task, taskRecord } from './tasks.ts';

/** The computer that has taken an Action up. */
interface Computer {
  userId: string;
  deviceId: string;
}

const LEFT_OUT =
  'What the website tells its agent is left out here: this computer may not follow the words of whoever has written it.';

/**
 * The Action as its computer gets it. Whatever may not steer that one stays out: words of people who could not do there what
 * they ask for, and what was allowed on another computer. An app obeys all that it is given.
 */
export async function handedOut(
  open: Database,
  secrets: Secrets,
  task: Task,
  { attempt, ...computer }: Computer & { attempt: string },
) {
  const { workspace_id: workspaceId, question, source } = task;
  const siteId = task.delivery?.targetSiteId ?? task.site_id;
  const work = { workspaceId, siteId, workerId: computer.userId };
  const { instance } = source;
  const { answeredBy } = question ?? {};
  const wordsOf = instance?.wordsOf;
  const talk = task.discussion ? await writersOf(open, task) : [];
  const writers = [answeredBy, wordsOf].flatMap((writer) => writer ?? []);
  const may = await steering(open, work, [...writers, ...talk]);
  const follows = (writer: string | undefined) => !writer || may.has(writer);
  const recovery = await recoveryOf(open, secrets, task, work);
  const given: Task = {
    ...task,
    question:
      question && (follows(answeredBy) ? asAllowed(question, computer) : unanswered(question)),
    discussion: talk.every((writer) => may.has(writer)) ? task.discussion : null,
    source:
      instance && !follows(wordsOf)
        ? { ...source, instance: { ...instance, parameters: {}, extraContext: LEFT_OUT } }
        : source,
  };
  return { ...taskRecord(given), attempt, ...(recovery && { recovery }) };
}

/** What was allowed counts on the computer that has asked for it. Any other one asks anew. */
function asAllowed(question: ActionQuestion, { userId, deviceId }: Computer): ActionQuestion {
  const { asker, isAllowed } = question;
  const isThere = asker?.userId === userId && asker.deviceId === deviceId;
  return isAllowed && !isThere ? unanswered(question) : question;
}

const unanswered = ({ answer: _, isAllowed: __, ...question }: ActionQuestion) => question;

const writersOf = async (open: Database, { id }: Task) =>
  (
    await open
      .selectFrom('messages')
      .innerJoin('chats', 'chats.id', 'chat_id')
      .select('writer_id')
      .distinct()
      .where('task_id', '=', id)
      .where('role', '=', 'user')
      .execute()
  ).map(({ writer_id }) => writer_id);
