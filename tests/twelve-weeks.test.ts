/*
 * Plays twelve weeks of a website's security care against a test cloud, with the test itself
 * acting as the computer and its AI. Each week moves the database on, lets an event from the
 * `weeks` table happen, then claims and answers tasks until none is left, and compares what was
 * done. The `intruder` flag ties the phases together: events set it, generate reports it, execute
 * clears it and qa checks it. Weeks build on what earlier ones left in the cloud, so their order
 * matters.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { sql } from 'kysely';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { desktop } from '../cloud/test-cloud.ts';
import {
  actionRequests,
  attemptRequests,
  hostingRequests,
  scheduleRequests,
  websiteAgentRequests,
} from '../shared/cloud/index.ts';
import { pass, preparePassing } from './support/passing-time.ts';
import { hasSshServer, startServedWebsites } from './support/website-server.ts';

let world: Awaited<ReturnType<typeof startServedWebsites>>;
beforeAll(async () => {
  world = await startServedWebsites();
  await preparePassing(world.cloud.database);
});
afterAll(() => world?.close());

const WEEK = 7 * 24 * 60;
const selection = { provider: 'codex', model: 'm' } as const;
const INTRUDER = {
  title: 'Remove the unknown administrator',
  priority: 'urgent',
  acceptance: 'Only known accounts manage the website.',
  updates: [],
};

/** What a person finds after weeks in which nobody has pressed anything. */
test.skipIf(!hasSshServer)('care goes on by itself for twelve weeks', async () => {
  const { person, site, server, cloud } = world;
  const { database } = cloud;
  const org = site.workspace_id;
  const place = { org, site: site.id, agent: 'agent-security' };
  const keys = join(dirname(server.home), 'servers/server1.studio.example/authorized-keys');
  // Kept from before week 6 empties the file, so that week 7 can put it back.
  const letsIn = readFileSync(keys);
  const intruder = { isThere: false };

  let computer = randomUUID();
  const { currentUserId: userId } = await person.ask(websiteAgentRequests.ofWebsite, place);
  /** Whoever asks is known from then on. */
  const claim = async () => {
    const body = desktop({ deviceId: computer });
    return (await person.ask(attemptRequests.claim, { org, body })).task;
  };
  // The answer is dropped: this call makes the computer known before the runner policy below names
  // it.
  await claim();
  await person.ask(websiteAgentRequests.save, {
    ...place,
    body: {
      revision: 0,
      connected: true,
      parameters: {},
      additionalContext: '',
      runnerPolicy: { runners: [{ userId, deviceId: computer, selection }], excludedUserIds: [] },
      executionSetup: { deviceId: computer, cadence: 'weekly', timezone: 'UTC' },
    },
  });
  // The save above was made against revision 0, so switching on has to name revision 1.
  await person.ask(websiteAgentRequests.activate, {
    ...place,
    body: { revision: 1, enabled: true },
  });

  /** The computer does all that waits for it, with an agent that breaks off in some weeks. Answers what it did. */
  async function work(breaksOff: boolean) {
    const done: string[] = [];
    // Claims anew after each answer, so work that a report brings about is done in the same week:
    // a finding from generate leads to execute, and that to qa.
    for (let task = await claim(); task; task = await claim()) {
      const { id, attempt, phase, title, recovery } = task;
      const held = { org, task: id };
      const run = await person.ask(attemptRequests.openSession, { ...held, body: { attempt } });
      const looked = await person.send(attemptRequests.useReadTool, {
        ...held,
        body: { attempt, runId: run.id, name: 'website_files', arguments: {} },
      });
      const error = breaksOff ? 'The AI has broken off.' : looked.error;
      done.push(`${phase} ${title}${error ? ': failed' : ''}`);
      if (error) {
        const body = { attempt, error, canceled: false };
        await person.ask(attemptRequests.fail, { ...held, body });
        continue;
      }
      // Cleared before the report goes out, so that the qa task claimed next finds the account
      // gone and passes.
      if (phase === 'execute') intruder.isThere = false;
      // `Object` turns a null or undefined recovery into an empty object, which gives no earlier
      // actions.
      const earlier: { id: string; title: string }[] = Object(recovery).earlierActions ?? [];
      const known = earlier.find(({ title }) => title === INTRUDER.title);
      // Names the earlier action with the same title, or `none` when there is none, so the cloud
      // can tell a return from a first find.
      const finding = { ...INTRUDER, repeats: known?.id ?? 'none' };
      const findings = phase === 'generate' && intruder.isThere ? [finding] : [];
      const checks = phase === 'qa' ? [{ name: 'Accounts', passed: !intruder.isThere }] : [];
      const report = { summary: 'I looked.', findings, checks };
      await person.ask(attemptRequests.report, { ...held, body: { attempt, report } });
    }
    return done;
  }
  const failing = async () => {
    const { own } = await person.ask(scheduleRequests.list, { org, query: {} });
    return own.filter(({ failure }) => failure).map(({ failure }) => failure?.error);
  };
  const instance = async () =>
    (await person.ask(websiteAgentRequests.ofWebsite, place)).instances.find(
      ({ agent_id }) => agent_id === place.agent,
    );

  const round = 'generate Website security';
  const repair = [`execute ${INTRUDER.title}`, `qa ${INTRUDER.title}`];
  // Weeks not listed bring no event and expect a single round. From week 4 on nobody repairs, so
  // the intruder stays and each later round that gets to report finds it again; still only `round`
  // is expected, as no new repair may start.
  const weeks: Record<number, { comes: () => unknown; done: string[] }> = {
    2: { comes: () => Object.assign(intruder, { isThere: true }), done: [round, ...repair] },
    3: { comes: () => Object.assign(intruder, { isThere: true }), done: [round, ...repair] },
    // It has come back twice within a month: a person has to look for what brings it back.
    4: { comes: () => Object.assign(intruder, { isThere: true }), done: [round] },
    6: {
      async comes() {
        writeFileSync(keys, '');
        const { id, connection } = await database
          .selectFrom('hostings')
          .select(['id', 'connection'])
          .where('name', '=', 'Studio server')
          .executeTakeFirstOrThrow();
        const body = { fingerprint: connection.ssh?.fingerprint ?? '', trustServer: false };
        await person.ask(hostingRequests.verifyServer, { org, hosting: id, body });
      },
      // No AI begins where nobody is let in.
      done: [],
    },
    7: { comes: () => writeFileSync(keys, letsIn), done: [round] },
    10: {
      async comes() {
        computer = randomUUID();
        await claim();
        const before = await instance();
        const body = { deviceId: computer, selection };
        await person.ask(websiteAgentRequests.takeOver, { ...place, body });
        // Taking over must keep the care switched on and its next date where it was, so week 10
        // still has its round.
        expect(await instance()).toMatchObject({ enabled: true, next_due: before?.next_due });
      },
      done: [round],
    },
  };
  for (let week = 1; week <= 12; week++) {
    await pass(database, WEEK);
    // These times stand in a text, which does not pass by itself.
    await sql`update hostings set connection = jsonb_set(connection, '{ssh,triedAt}', '"2020-01-01T00:00:00Z"')
      where connection #> '{ssh,triedAt}' is not null`.execute(database);
    const { comes, done } = weeks[week] ?? { done: [round] };
    await comes?.();
    // The week stands on both sides so that a failed comparison names it.
    expect([week, await work(week === 8)]).toEqual([
      week,
      week === 8 ? [`${round}: failed`] : done,
    ]);
    // Week 6 shows a failure although no task was done, week 8 one from the AI that broke off. The
    // zeros in weeks 7 and 9 show that a good round clears it.
    expect([week, (await failing()).length]).toEqual([week, week === 6 || week === 8 ? 1 : 0]);
  }

  // What is left says itself why it needs a person.
  const { tasks } = await person.ask(actionRequests.list, { org, query: { only: 'recent' } });
  const repairs = tasks.filter(({ title }) => title === INTRUDER.title);
  // The two complete ones are from weeks 2 and 3; the one from week 4 waits for a person.
  expect(repairs.map(({ status }) => status).sort()).toEqual([
    'complete',
    'complete',
    'needs_approval',
  ]);
  const left = repairs.find(({ status }) => status === 'needs_approval');
  const page = await person.ask(actionRequests.read, { org, task: left?.id ?? '' });
  // Both the list and the single action have to name the two earlier repairs.
  for (const shown of [left, page.task]) expect(shown?.mended_before).toHaveLength(2);
});
