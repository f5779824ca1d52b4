import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import pg from 'pg';
import { beforeAll, expect, test } from 'vitest';
import { freshDatabase } from '../test-cloud.ts';
import { lockFolder } from './folder-lock.ts';
import { type Database, migrate, openDatabase, transaction } from './index.ts';
import { together } from './together.ts';

let database: Database;
beforeAll(async () => {
  const { place, drop } = await freshDatabase(process.env.DATABASE_URL);
  database = await openDatabase(place);
  return async () => {
    await database.destroy();
    await drop();
  };
});

const name = async (id: string) =>
  (await database.selectFrom('workspaces').select('name').where('id', '=', id).execute())[0]?.name;

test('a transaction in which a statement failed is not committed, even when nobody looks', async () => {
  const id = 'aaaaaaaa-0000-4000-8000-000000000001';
  const work = transaction(database, async (open) => {
    await open.insertInto('workspaces').values({ id, name: 'Half' }).execute();
    await open
      .insertInto('workspaces')
      .values({ id, name: 'Again' })
      .execute()
      .catch(() => undefined);
  });
  await expect(work).rejects.toThrow();
  expect(await name(id)).toBeUndefined();
});

test('a query beside the open transaction fails instead of waiting for ever', async () => {
  const id = 'aaaaaaaa-0000-4000-8000-000000000002';
  const work = transaction(database, async (open) => {
    await open.insertInto('workspaces').values({ id, name: 'Inside' }).execute();
    await name(id);
  });
  await expect(work).rejects.toThrow('has to go through that transaction');
  expect(await name(id)).toBeUndefined();
});

const { DATABASE_URL } = process.env;
test.skipIf(!DATABASE_URL)(
  'a connection that breaks fails the work on it, and no other',
  async () => {
    const { place, drop } = await freshDatabase(DATABASE_URL);
    const server = await openDatabase(place);
    const work = transaction(server, async (open) => {
      const own = sql<{ pid: number }>`select pg_backend_pid() as pid`;
      const pid = (await own.execute(open)).rows[0]?.pid;
      const other = new pg.Client(DATABASE_URL);
      await other.connect();
      await other.query('select pg_terminate_backend($1)', [pid]);
      await other.end();
      await pause(100);
      await own.execute(open);
    });
    await expect(work).rejects.toThrow();
    expect(await server.selectFrom('workspaces').select('id').execute()).toEqual([]);
    await server.destroy();
    await drop();
  },
);

test.skipIf(!DATABASE_URL)('a migration gives way to people who work with its tables', async () => {
  const { place, drop } = await freshDatabase(DATABASE_URL);
  const server = await openDatabase(place);
  const name = '999-next';
  const text = `
    alter table chats add column later text;
    select pg_sleep(0.3);
    alter table messages add column later text;`;
  let migration: Promise<void> | undefined;
  // Each has what the other needs next.
  await server.transaction().execute(async (open) => {
    await open.selectFrom('messages').select('id').execute();
    migration = migrate(server, [{ name, text }]);
    await pause(200);
    await open.selectFrom('chats').select('id').execute();
  });
  await migration;
  await sql`select chats.later, messages.later from chats, messages`.execute(server);
  await server.destroy();
  await drop();
});

const later = {
  name: '999-next',
  text: "alter table workspaces add column later text default 'new'",
};

test.each([
  ['a new database', []],
  ['one that migrations alone have made', ['001-accounts', '155-websites-without-deployment']],
])('%s gets a later migration once, also from two instances', async (_, names) => {
  const { place, drop } = await freshDatabase(process.env.DATABASE_URL);
  const shared = await openDatabase(place);
  await shared.insertInto('workspaces').values({ name: 'Kept' }).execute();
  for (const name of names)
    await sql`insert into kysely_migration values (${name}, '')`.execute(shared);
  await Promise.all([migrate(shared, [later]), migrate(shared, [later])]);
  const { rows } = await sql`select name, later from workspaces`.execute(shared);
  expect(rows).toEqual([{ name: 'Kept', later: 'new' }]);
  await shared.destroy();
  await drop();
});

test.each([
  ['an older build', '001-accounts', { help: expect.stringContaining('commit fe22b34c') }],
  ['another program', '001-posts', { message: 'it has the tables of another program' }],
])('a database of %s is refused, and left as it is', async (_, name, refusal) => {
  const { place, drop } = await freshDatabase(process.env.DATABASE_URL);
  const old = await openDatabase(place);
  await sql`truncate kysely_migration`.execute(old);
  await sql`insert into kysely_migration values (${name}, '')`.execute(old);
  await expect(migrate(old, [later])).rejects.toMatchObject(refusal);
  const { rows } = await sql`select name from kysely_migration`.execute(old);
  expect(rows).toEqual([{ name }]);
  await old.destroy();
  await drop();
});

test('nothing is left in a database that has the tables of another program', async () => {
  const { place, drop } = await freshDatabase(process.env.DATABASE_URL);
  const others = await openDatabase(place);
  await sql`drop table kysely_migration, members cascade`.execute(others);
  await expect(migrate(others)).rejects.toThrow('it has the tables of another program');
  const left = sql`select where to_regclass('kysely_migration') is null and to_regclass('members') is null`;
  expect((await left.execute(others)).rows).toHaveLength(1);
  await others.destroy();
  await drop();
});

test('a data folder is opened by one process at a time, is private and keeps its data', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'data-'));
  const id = 'aaaaaaaa-0000-4000-8000-000000000003';
  // Left by a first start that was killed.
  mkdirSync(join(folder, 'database-unfinished', 'base'), { recursive: true });
  const first = await openDatabase({ kind: 'folder', folder });
  expect(readdirSync(folder).sort()).toEqual(['database', 'running']);
  expect(statSync(join(folder, 'database')).mode & 0o077).toBe(0);
  await first.insertInto('workspaces').values({ id, name: 'Kept' }).execute();
  await expect(openDatabase({ kind: 'folder', folder })).rejects.toThrow('is in use by process');
  // A copy brings the mark of the service that uses the original.
  const copy = mkdtempSync(join(tmpdir(), 'copy-'));
  cpSync(join(folder, 'running'), join(copy, 'running'));
  lockFolder(copy)();
  rmSync(copy, { recursive: true });
  // Made by the next version, which was there for a while.
  await sql`insert into kysely_migration values ('999-next', '')`.execute(first);
  await first.destroy();
  // Left by a killed service, whose number another process has by now.
  writeFileSync(join(folder, 'running'), `${process.pid} 1`);
  const second = await openDatabase({ kind: 'folder', folder });
  expect(await second.selectFrom('workspaces').select('name').execute()).toEqual([
    { name: 'Kept' },
  ]);
  await second.destroy();
  rmSync(folder, { recursive: true });
});

test('queries whose plans are kept go on when another version adds a column', async () => {
  const { place, drop } = await freshDatabase(process.env.DATABASE_URL);
  const shared = await openDatabase(place);
  await shared.insertInto('service_settings').values({ name: 'ring', value: 'team' }).execute();
  const read = () =>
    together(shared, { settings: shared.selectFrom('service_settings').selectAll() });
  const before = await read();
  await sql`alter table service_settings add column later text`.execute(shared);
  const after = await read();
  expect(after.settings).toEqual(before.settings.map((setting) => ({ ...setting, later: null })));
  await shared.destroy();
  await drop();
});
