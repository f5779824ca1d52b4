import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { pass, preparePassing } from './support/passing-time.ts';
import { DAY, websiteWithRounds } from './support/weekly-rounds.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await preparePassing(cloud.database);
});
afterAll(() => cloud?.close());

/** In which phase of its work somebody closes the app that week, or presses "Stop". */
const ENDS: Readonly<Record<number, [phase: string, end: 'stop' | 'close' | 'close midway']>> = {
  2: ['execute', 'close'],
  4: ['execute', 'close midway'],
  6: ['qa', 'close'],
  7: ['execute', 'stop'],
  8: ['generate', 'close'],
  9: ['execute', 'close'],
  10: ['execute', 'close'],
  13: ['execute', 'close midway'],
  15: ['qa', 'close'],
  18: ['execute', 'close'],
  21: ['execute', 'close'],
  23: ['qa', 'close'],
};

test('half a year with an app that is closed during ten Actions leaves nothing urgent silent, and does nothing that people had settled', async () => {
  const { database } = cloud;
  const pages = createServer((_, answer) => answer.end());
  await once(pages.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(pages.address() as AddressInfo).port}`;

  let week = 0;
  let hasEnded = false;
  /** An account that people keep, what they put off, and from week to week an intruder. */
  const there = new Set(['anna', 'pictures']);
  const done: string[] = [];
  const robin = await cloud.person('robin@example.com');
  const { site, work, decide, execute } = await websiteWithRounds(cloud, robin, url, {
    finds: (earlier) =>
      [...there].map((target) => ({
        title: target === 'pictures' ? 'Compress the pictures' : 'Remove the unknown administrator',
        details: target,
        target,
        repeats: earlier.find((one) => one.target === target)?.id ?? 'none',
        updates: [],
        priority: target === 'pictures' ? 'normal' : 'urgent',
      })),
    reaches: () => true,
    ends({ phase }) {
      const [when, end] = ENDS[week] ?? [];
      if (hasEnded || phase !== when) return;
      hasEnded = true;
      return end;
    },
    does({ details }) {
      there.delete(details);
      done.push(details);
      return 'done';
    },
  });
  const actions = () =>
    database
      .selectFrom('tasks')
      .select(['id', 'revision', 'details', 'status', 'error', 'live'])
      .where('site_id', '=', site)
      .where('phase', '!=', 'generate')
      .execute();

  await pass(database, 7 * DAY);
  await work();
  for (const task of await actions())
    await decide(task, task.details === 'anna' ? 'decline' : 'backlog');
  await execute(true);

  const silent: string[] = [];
  for (week = 1; week <= 26; week++) {
    hasEnded = false;
    there.add(`wp_${week}`);
    await pass(database, 7 * DAY);
    await work();
    // The app is open again. What it was doing waits for a person, or for the next look.
    await work();
    const all = await actions();
    for (const one of there)
      if (one.startsWith('wp_') && !all.some(({ details, error }) => details === one && error))
        silent.push(`${one} in week ${week}`);
    // Half of it may be live: only a person has that go on.
    for (const task of all) if (task.live?.state === 'part') await decide(task, 'retry');
  }
  pages.close();

  // Somebody has pressed "Stop" then.
  expect(silent).toEqual(Array.from({ length: 20 }, (_, at) => `wp_7 in week ${at + 7}`));
  expect([...there]).toEqual(['anna', 'pictures', 'wp_7']);
  expect(done.toSorted()).toEqual(
    Array.from({ length: 26 }, (_, at) => `wp_${at + 1}`)
      .filter((one) => one !== 'wp_7')
      .toSorted(),
  );
  expect((await actions()).filter(({ error }) => error)).toEqual([]);
}, 300_000);
