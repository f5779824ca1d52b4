import { CLOSED } from '../../shared/cloud/index.ts';
import { beginningOf } from '../../shared/excerpt.ts';
import type { Database } from '../database/index.ts';
import { queue } from './decisions.ts';
import type { Report } from './report.ts';
import { reachesStaging } from './route.ts';
import { changeTask, madeIn } from './steps.ts';
import { recordEvent, settingOf, type Task } from './tasks.ts';

/**
 * Each finding becomes an Action of its own, which runs by itself where the website allows that. One that an open Action
 * covers already makes no second one. An update to a newer version takes the place of those that nobody has begun.
 */
export async function propose(
  open: Database,
  assessment: Task,
  { findings }: Report,
  sourcePaths: ReadonlySet<string>,
) {
  const { workspace_id, site_id, user_id } = assessment;
  const { execute } = await settingOf(open, site_id);
  const { requireApproval, ...source } = assessment.source;
  const runsByItself =
    execute &&
    !requireApproval &&
    user_id !== null &&
    (await reachesStaging(open, { workspace_id, site_id, user_id }));
  const waiting = await open
    .selectFrom('tasks')
    .selectAll()
    .where('site_id', '=', site_id)
    .where('phase', '!=', 'generate')
    .where('status', 'not in', CLOSED)
    .forUpdate()
    .execute();
  const covered = new Set(waiting.map(({ title }) => subjectOf(title)));
  for (const { evidence, details, ...fields } of findings) {
    const { title } = fields;
    if (covered.has(subjectOf(title))) continue;
    covered.add(subjectOf(title));
    const outdated = await unbegun(
      open,
      waiting.filter((task) => isNewer(title, task.title)),
    );
    for (const task of outdated)
      await changeTask(
        open,
        task,
        'decline',
        { live: task.live, queued_at: null },
        { note: `“${title}” takes its place.` },
      );
    const seen = evidence.length
      ? `\n\nEvidence:\n${evidence.map((one) => `- ${one}`).join('\n')}`
      : '';
    // What a person has put off stays so.
    const isPutOff = outdated.some(({ status }) => status === 'backlog');
    const task = await open
      .insertInto('tasks')
      .values({
        workspace_id,
        site_id,
        ...fields,
        details: beginningOf(`${details}${seen}`, 12_000),
        ...madeIn(isPutOff ? 'backlog' : 'needs_approval'),
        origin: 'agent',
        source: JSON.stringify(source),
        selection: JSON.stringify(assessment.selection),
      })
      .returningAll()
      .executeTakeFirstOrThrow();
    await recordEvent(open, task, 'generated');
    if (runsByItself && !isPutOff)
      await queue(open, task, user_id, { step: 'approve', note: 'Auto-run', sourcePaths });
  }
}

/** The same, whatever its spelling. */
const subjectOf = (title: string) =>
  title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}.]+/gu, ' ')
    .trim();

/** A number without a dot is one only where an update leads to it: elsewhere it counts or names something. */
const VERSION = /\d+(?:\.\d+)+|(?<=\s(?:to|до)\s+v?)\d+(?=\s*(?:$|[,;(]|(?:and|та|і)\s))/gi;

/** Whether both update the same things, and the first one to newer versions. */
function isNewer(title: string, other: string): boolean {
  const withoutVersions = (text: string) => subjectOf(text.replace(VERSION, ''));
  const [versions, others] = [title.match(VERSION) ?? [], other.match(VERSION) ?? []];
  return (
    withoutVersions(title) === withoutVersions(other) &&
    versions.length === others.length &&
    versions.some(
      (version, at) => version.localeCompare(others[at] ?? '', 'en', { numeric: true }) > 0,
    )
  );
}

/** Those that no computer has taken up yet. */
async function unbegun(open: Database, tasks: readonly Task[]): Promise<Task[]> {
  const ids = tasks.map(({ id }) => id);
  if (!ids.length) return [];
  const begun = await open
    .selectFrom('task_attempts')
    .select('task_id')
    .where('task_id', 'in', ids)
    .execute();
  return tasks.filter(
    ({ id, status }) =>
      ['needs_approval', 'backlog', 'queued'].includes(status) &&
      !begun.some(({ task_id }) => task_id === id),
  );
}
