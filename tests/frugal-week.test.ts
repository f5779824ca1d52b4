/*
 * Runs the real task runner through seven simulated days over six websites, with a scripted AI
 * tool, and checks the number of runs and that results and delivered attempts agree. The day's
 * plan fills a queue from which startTurn takes one entry per run, so a quit, a sleep, a limit or
 * an untidy report strikes the first runs of that day, and later runs get a plain report. The
 * entries change the shared `app` and `limit`, which work() and the limits callback read anew each
 * time.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { createAppStart } from '../main/account/app-start/index.ts';
import { studyDevice } from '../main/account/device-id/index.ts';
import { runNextTask, type TaskRunnerOptions } from '../main/actions/runner/index.ts';
import {
  createProviderQuestions,
  createProviderSessions,
  type ProviderRunOptions,
} from '../main/ai/providers/index.ts';
import { prepareBrightfenCore } from '../main/context/runtime-content/index.ts';
import { createWorkingFolders } from '../main/context/working-folder/index.ts';
import { signedInAt } from '../main/test-session.ts';
import { actionRequests } from '../shared/cloud/index.ts';
import { pass, preparePassing } from './support/passing-time.ts';
import { accessesFor } from './support/website-server.ts';

/**
 * In minutes, the unit in which pass() is called here: 24 * 60 = 1440.
 */
const DAY = 24 * 60;
const WEBSITES = 6;
const selection = { provider: 'codex', model: 'm' } as const;

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  await preparePassing(cloud.database);
});
afterAll(() => cloud?.close());

const REPORT = '{"summary":"I looked.","findings":[]}';
/**
 * The report sits between two lines of prose, so the text can't be parsed as JSON as it stands.
 * Unlike the plain report, it holds a finding.
 */
const SLOPPY =
  'Here it is.\n{"summary":"I looked.","findings":[{"title":"A broken link","details":"On the front page","priority":"medium","acceptance":"It leads somewhere","risks":"","target":"/","updates":null,"evidence":"404"}]}\nTell me if you want more.';

/** Each of six websites is looked at every day, by the real runner of a computer to which things happen. */
test('in a week of quits, sleeps, limits and sloppy reports no result of an AI is lost', async () => {
  const { database } = cloud;
  const cookie = await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
  const person = cloud.caller(cookie);
  const { id: userId } = await database
    .selectFrom('users')
    .select('id')
    .where('email', '=', EXAMPLE_ACCOUNT)
    .executeTakeFirstOrThrow();
  const sites = await database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('status', '=', 'verified')
    .orderBy('name')
    .limit(WEBSITES)
    .execute();
  // With fewer websites the totals of the days below could not be reached, so this stops the test
  // early.
  expect(sites).toHaveLength(WEBSITES);
  const org = sites[0]?.workspace_id ?? '';
  const root = mkdtempSync(join(tmpdir(), 'week-'));
  await scheduleLooks(sites, { org, userId, deviceId: await studyDevice(root) });

  let limit: string | null = null;
  let appStart = createAppStart(root);
  let app = new AbortController();
  /** What happens in the next runs of the AI, first the next one. */
  const happenings: ((turn: ProviderRunOptions) => Promise<string | undefined>)[] = [];
  const count = { runs: 0, results: 0, questions: 0 };

  const { session } = signedInAt(cloud.origin, cookie, userId);
  const options = {
    person: session,
    appVersion: '0.1.0',
    orgId: org,
    root,
    workingFolders: createWorkingFolders(prepareBrightfenCore, () => {}),
    accesses: accessesFor(session),
    aiTools: {
      ...createProviderSessions(),
      ...createProviderQuestions({
        autoPermissions: () => true,
        saveDeviceSettings: async () => {},
      }),
      status: async () => ({ connected: true, models: [{ id: selection.model }] }),
      knownModels: () => ({}),
      lookAgain() {},
      limits: () => ({ limits: { [selection.provider]: limit }, modelLimits: {}, ended: {} }),
      async startTurn(turn: ProviderRunOptions) {
        // Whether people had put off what a sloppy report holds.
        const isQuestion = 'declinedOrPutOff' in JSON.parse(turn.prompt);
        // Questions are counted apart and take nothing from the queue, so none of them can use up
        // a happening that was planned for a run.
        count[isQuestion ? 'questions' : 'runs']++;
        const happens = isQuestion ? undefined : happenings.shift();
        const text = await (happens ?? (async () => REPORT))(turn);
        if (text && !isQuestion) count.results++;
        // `aborted` is read after the happening, so a quit in the middle of this run ends it as
        // canceled.
        const end = { type: 'done', text: text ?? '', canceled: turn.signal.aborted } as const;
        // Put off so that the caller has its stop function before the end is reported.
        setImmediate(() => turn.onEvent(end));
        return () => {};
      },
    },
  } as unknown as TaskRunnerOptions;

  /** Until nothing waits that this computer could do. */
  async function work() {
    for (;;) {
      const done = await runNextTask({ ...options, appStart, signal: app.signal });
      if ('idle' in done) return;
      if (!app.signal.aborted) continue;
      // After a quit the loop goes on as a newly opened app would, with a new signal and a new
      // start in the same folder. An aborted controller can't be reset, so it has to be replaced.
      app = new AbortController();
      appStart = createAppStart(root);
    }
  }
  const quits = async () => {
    app.abort();
    return undefined;
  };
  const sleeps = (minutes: number) => async () => {
    await pass(database, minutes);
    // On another screen somebody has the Actions in sight.
    await person.ask(actionRequests.list, { org, query: {} });
    return REPORT;
  };
  const meetsLimit = async ({ onEvent }: ProviderRunOptions) => {
    // Five hours from now, in milliseconds. From here on limits() reports the limit as well, until
    // the loop over the days clears it.
    const limitedUntil = Date.now() + 5 * 3_600_000;
    limit = new Date(limitedUntil).toISOString();
    onEvent({ type: 'error', message: 'Used up.', limitedUntil });
    return undefined;
  };

  // The planned runs come to 6 + 7 + 6 + 7 + 6 + 7 + 6 = 45. The two quits and the one limit leave
  // no result, which makes 42, one for each website on each day. Sleeps and sloppy reports may
  // cost no extra run.
  const week: { happens: typeof happenings; runs: number }[] = [
    { happens: [], runs: WEBSITES },
    { happens: [quits], runs: WEBSITES + 1 },
    { happens: [sleeps(20), sleeps(50)], runs: WEBSITES },
    { happens: [async () => REPORT, meetsLimit], runs: WEBSITES + 1 },
    { happens: [async () => SLOPPY, async () => SLOPPY], runs: WEBSITES },
    { happens: [quits, sleeps(20), async () => SLOPPY], runs: WEBSITES + 1 },
    { happens: [], runs: WEBSITES },
  ];
  for (const [day, { happens, runs }] of week.entries()) {
    await pass(database, DAY);
    // No day plans more than three happenings and each day has at least six runs, so nothing is
    // left over for the next day.
    happenings.push(...happens);
    const before = count.runs;
    await work();
    if (limit) {
      // One run brings a report and the second meets the limit, after which the others have to
      // wait. Once the limit is cleared, work() does the five that are left: 2 + 5 = 7.
      expect(count.runs - before).toBe(2);
      limit = null;
      await work();
    }
    expect([day, count.runs - before]).toEqual([day, runs]);
  }
  const { taken } = await database
    .selectFrom('task_attempts')
    .select(({ fn }) => fn.countAll<number>().as('taken'))
    .where('delivered', '=', true)
    .executeTakeFirstOrThrow();
  // Three sloppy reports hold a finding, so the bound allows one question for each.
  expect(count.questions).toBeLessThanOrEqual(3);
  expect(count.results).toBe(week.length * WEBSITES);
  // The type given to countAll is an assertion, and a driver may hand the count over as text,
  // hence Number. The whole table is counted, so delivered attempts from elsewhere would upset the
  // comparison.
  expect(Number(taken)).toBe(count.results);
});

/** A skill of theirs looks at each of the websites once a day. */
async function scheduleLooks(
  sites: readonly { id: string }[],
  { org, userId, deviceId }: { org: string; userId: string; deviceId: string },
) {
  const { database } = cloud;
  const { id: skill_id } = await database
    .insertInto('skills')
    .values({ workspace_id: org, active: true } as never)
    .returning('id')
    .executeTakeFirstOrThrow();
  await database
    .insertInto('skill_versions')
    .values({ skill_id, version: 1, name: 'Links', instructions: 'Look for broken links.' })
    .execute();
  for (const { id: site_id } of sites) {
    // What is found waits for a person.
    await database
      .insertInto('workflow_settings')
      .values({ site_id, execute: false, revision: 1 })
      .onConflict((conflict) => conflict.column('site_id').doUpdateSet({ execute: false }))
      .execute();
    // Twelve hours ahead, so the first step of 24 hours goes past it. The sleeps add up to 90
    // minutes, well within that margin.
    const first = new Date(Date.now() + 12 * 3_600_000);
    await database
      .insertInto('schedules')
      .values({
        id: randomUUID(),
        workspace_id: org,
        site_id,
        kind: 'skill',
        skill_id,
        cadence: 'daily',
        timezone: 'UTC',
        starts_at: first,
        next_due: first,
        status: 'active',
        user_id: userId,
        device_id: deviceId,
        selection: JSON.stringify(selection),
      })
      .execute();
  }
}
