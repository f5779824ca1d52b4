import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Database, openDatabase } from '../database/index.ts';
import { freshDatabase } from '../test-cloud.ts';
import { alone, beginAlone, isUnderWay } from './one-at-a-time.ts';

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
  let finish = () => {};
  const waited = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const work = async () => {
    await waited;
    isDone = true;
    return 'new';
  };
  const begun = await Promise.all([1, 2, 3, 4].map(() => beginAlone(database, 'renewal', work)));
  const ends = begun.map(async ({ end }) => ({ own: await end, isDone }));
  expect(await isUnderWay(database, 'renewal')).toBe(true);
  finish();
  const all = await Promise.all(ends);
  expect(all.filter(({ own }) => own?.result === 'new')).toHaveLength(1);
  expect(all.every((attempt) => attempt.isDone)).toBe(true);
  expect(await isUnderWay(database, 'renewal')).toBe(false);
});

test('a work that failed, or whose instance was lost, can be begun again', async () => {
  const failing = alone(database, 'check', () => Promise.reject(new Error('refused')));
  await expect(failing).rejects.toThrow('refused');
  await database
    .insertInto('running_work')
    .values({ key: 'check', holder: randomUUID(), until: new Date(Date.now() - 1000) })
    .execute();
  expect(await alone(database, 'check', async () => 'done')).toEqual({ result: 'done' });
});
