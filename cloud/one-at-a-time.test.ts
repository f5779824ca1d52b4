/*
 * Lets several callers ask for the same named work on one database, and checks that it runs once,
 * that the rest wait, and that failed or abandoned work does not block its key.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Database, openDatabase } from './database/index.ts';
import { alone, isUnderWay } from './one-at-a-time.ts';
import { freshDatabase } from './test-cloud.ts';

let database: Database;
let drop: () => Promise<void>;
beforeAll(async () => {
  const fresh = await freshDatabase(process.env.DATABASE_URL);
  drop = fresh.drop;
  database = await openDatabase(fresh.place);
});
afterAll(async () => {
  await database?.destroy();
  await drop?.();
});

test('of those who come at the same moment one does the work, and the others wait for its end', async () => {
  let isDone = false;
  const attempts = Array.from({ length: 8 }, async () => {
    const own = await alone(database, 'renewal', async () => {
      await pause(300);
      isDone = true;
      return 'new';
    });
    // Read only after alone has returned. A caller that did not wait would still see false here,
    // 300 ms too early.
    return { own, isDone };
  });
  const all = await Promise.all(attempts);
  expect(all.filter(({ own }) => own?.result === 'new')).toHaveLength(1);
  expect(all.every((attempt) => attempt.isDone)).toBe(true);
  expect(await isUnderWay(database, 'renewal')).toBe(false);
});

test('a work that failed, or whose instance was lost, can be begun again', async () => {
  const failing = alone(database, 'check', () => Promise.reject(new Error('refused')));
  await expect(failing).rejects.toThrow('refused');
  // Stands for an instance that vanished in the middle of its work: a foreign holder whose time
  // ran out a second ago.
  await database
    .insertInto('running_work')
    .values({ key: 'check', holder: randomUUID(), until: new Date(Date.now() - 1000) })
    .execute();
  expect(await alone(database, 'check', async () => 'done')).toEqual({ result: 'done' });
});
