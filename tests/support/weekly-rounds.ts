import { randomUUID } from 'node:crypto';
import { desktop, type Person, type TestCloud } from '../../cloud/test-cloud.ts';
import { commandRecord } from '../../cloud/website-server/index.ts';
import { repeatsQuestion } from '../../main/actions/runner/repeats.ts';
import { type ActionReport, readReport } from '../../shared/action-report.ts';
import {
  type ActionDecision,
  actionRequests,
  attemptRequests,
  type ListedAction,
  type WorkflowTask,
  workspaceRequests,
} from '../../shared/cloud/index.ts';

export const DAY = 24 * 60;
const selection = { provider: 'codex', model: 'm' } as const;

/** An Action as a look at the website reads of it. */
export interface Known {
  id: string;
  title: string;
  status: string;
  target?: string;
}

/** As the app asks about it. */
export type Asked = Pick<ActionReport['findings'][number], 'title' | 'target' | 'details'>;

interface Ai {
  finds(earlier: readonly Known[]): readonly object[];
  /**
   * Which of these a finding repeats, once the app has asked it about those that name no earlier Action: its id, "none", or
   * nothing where it breaks off. Without it, it has named all.
   */
  recognizes?(finding: Asked, decided: readonly Known[]): string | undefined;
  /** Whether the website's server answers it, whose work ends otherwise before it begins. */
  reaches(task: WorkflowTask): boolean;
  /** The work on the website itself, unless it meets the limit of the AI. */
  does(task: WorkflowTask): 'done' | 'limit';
  /** What ends this work: somebody presses its "Stop", or closes the app before its first command or after that. */
  ends?(task: WorkflowTask): 'stop' | 'close' | 'close midway' | undefined;
}

/** What the app hands over of it, which asks its agent first about what that has left open. */
function asked(ai: Ai, sent: object, recovery: unknown): object {
  const read = readReport(sent, 'generate');
  const question = 'report' in read ? repeatsQuestion(read.report, recovery) : undefined;
  if (!question) return sent;
  const { findings, declinedOrPutOff } = JSON.parse(question.prompt);
  const answers = findings.map((finding: Asked & { number: number }) => [
    finding.number,
    ai.recognizes ? ai.recognizes(finding, declinedOrPutOff) : 'none',
  ]);
  return question.answered(JSON.stringify({ repeats: Object.fromEntries(answers) }));
}

/** A website at which a skill looks every week, and a computer that does all that waits for it. Nothing runs by itself at first. */
export async function websiteWithRounds(cloud: TestCloud, person: Person, url: string, ai: Ai) {
  const { database } = cloud;
  const device = randomUUID();
  const record = commandRecord(cloud, () => null);
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const added = async (table: 'hostings' | 'websites' | 'skills' | 'schedules', values: object) =>
    (
      await database
        .insertInto(table)
        .values({ workspace_id: org, ...values } as never)
        .returning('id')
        .executeTakeFirstOrThrow()
    ).id;
  const hosting_id = await added('hostings', { name: 'Server', provider: 'manual' });
  const site = await added('websites', { hosting_id, name: 'Shop', url });
  const skill_id = await added('skills', { active: true });
  await database
    .insertInto('skill_versions')
    .values({ skill_id, version: 1, name: 'Care', instructions: 'Look after the website.' })
    .execute();
  const first = new Date(Date.now() + 6 * DAY * 60_000);
  await added('schedules', {
    site_id: site,
    kind: 'skill',
    skill_id,
    cadence: 'weekly',
    timezone: 'UTC',
    starts_at: first,
    next_due: first,
    status: 'active',
    user_id: person.user.id,
    device_id: device,
    selection: JSON.stringify(selection),
  });
  const execute = (on: boolean) =>
    database
      .insertInto('workflow_settings')
      .values({ site_id: site, execute: on, revision: 1 })
      .onConflict((conflict) => conflict.column('site_id').doUpdateSet({ execute: on }))
      .execute();
  await execute(false);

  async function runCommand(accessId: string, command: string) {
    const id = randomUUID();
    await record.begin(id, { accessId }, command);
    await record.end(id, 0);
  }

  async function work() {
    const computer = desktop({ deviceId: device, limits: { codex: null } });
    for (;;) {
      const { task } = await person.ask(attemptRequests.claim, { org, body: computer });
      if (!task) return;
      const { attempt, phase, recovery } = task;
      const held = { org, task: task.id };
      const fail = (why: object) =>
        person.ask(attemptRequests.fail, {
          ...held,
          body: { attempt, error: 'The server is away.', canceled: false, ...why },
        });
      const report = (report: object) =>
        person.ask(attemptRequests.report, { ...held, body: { attempt, report } });
      const end = ai.ends?.(task);
      const isClosed = end !== undefined && end !== 'stop';
      const ending = { error: 'Task interrupted.', canceled: true, wasCutOff: isClosed };
      if (end && end !== 'close midway') {
        await fail(ending);
        if (isClosed) return;
        continue;
      }
      if (phase === 'generate') {
        const findings = ai.finds(Object(recovery).earlierActions ?? []);
        await report(asked(ai, { summary: 'I looked.', findings }, recovery));
        continue;
      }
      if (!ai.reaches(task)) {
        if (phase === 'execute') await fail({});
        else await report({ summary: 'The website is away.', disposition: 'impossible' });
        continue;
      }
      const backup = { at: new Date().toISOString(), folder: '/backup' };
      const run = await person.ask(attemptRequests.openSession, {
        ...held,
        body: { attempt, ...(phase === 'execute' && { backup }) },
      });
      if (phase === 'execute') await runCommand(run.id, 'wp …');
      if (isClosed) return fail(ending);
      if (phase === 'execute' && ai.does(task) === 'limit') {
        await fail({ limitedUntil: new Date(Date.now() + 3_600_000).toISOString() });
        return;
      }
      await report({ summary: 'Done.', checks: [{ name: 'It is well', passed: true }] });
    }
  }

  return {
    org,
    site,
    execute,
    runCommand,
    work,
    list: async () =>
      (await person.ask(actionRequests.list, { org, query: { only: 'recent' } })).tasks,
    decide: ({ id, revision }: Pick<ListedAction, 'id' | 'revision'>, action: ActionDecision) =>
      person.ask(actionRequests.decide, { org, task: id, body: { action, revision } }),
  };
}
