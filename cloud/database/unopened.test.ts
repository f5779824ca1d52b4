import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PGlite } from '@electric-sql/pglite';
import { expect, test } from 'vitest';
import { openDatabase } from './index.ts';
import { unopened } from './unopened.ts';

const HELP = 'start the service again, restore a backup, or name another database.';

test('what can’t be opened or set up says so, and has all its data once it is whole again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'data-'));
  const dataDir = join(folder, 'database');
  const opened = (reason: string) =>
    expect(openDatabase({ kind: 'folder', folder })).rejects.toThrow(
      `The database in ${dataDir} can’t be opened (${reason}), and its data is untouched: ${HELP}`,
    );
  const others = await PGlite.create(dataDir);
  await others.exec("create table users (name text); insert into users values ('Ann')");
  await others.close();
  await opened('it has the tables of another program');

  const control = join(dataDir, 'global/pg_control');
  const whole = readFileSync(control);
  writeFileSync(control, '');
  await opened('could not read file "global/pg_control": read 0 of 312');
  writeFileSync(control, whole);
  const version = join(dataDir, 'PG_VERSION');
  const aside = join(dataDir, 'aside');
  renameSync(version, aside);
  await opened('PG_VERSION is missing');
  renameSync(aside, version);

  const again = await PGlite.create(dataDir);
  expect((await again.query('select * from users')).rows).toEqual([{ name: 'Ann' }]);
  const tables = "select relname from pg_class where relkind = 'r' and oid >= 16384";
  expect((await again.query(tables)).rows).toEqual([{ relname: 'users' }]);
  await again.close();
  rmSync(folder, { recursive: true });
});

test('a server that does not answer is named without the password', async () => {
  const address = 'postgresql://ann:secret@localhost:1/team';
  await expect(openDatabase({ kind: 'server', address })).rejects.toThrow(
    /^The database “team” at localhost:1 can’t be opened \(connect ECONNREFUSED [^)]+\), and/,
  );
});

test.each([
  ['postgresql://ann:secret@db.example:5433/team', '“team” at db.example:5433'],
  ['postgresql://ann@db.example/team?password=secret', '“team” at db.example:5432'],
  ['postgresql://ann:secret@%2Fvar%2Frun%2Fpostgresql/team', '“team” at /var/run/postgresql'],
  ['postgresql://ann@localhost/team?host=/run/pg&password=secret', '“team” at /run/pg'],
  ['socket:/run/pg?db=team&user=ann&password=secret', '“team” at /run/pg'],
  ['postgresql://ann:1/secret@db.example/team', 'that DATABASE_URL names'],
  ['postgresql://ann:secret#1@db.example/team', 'that DATABASE_URL names'],
  ['host=db.example user=ann password=secret', 'that DATABASE_URL names'],
])('%s is told as the database %s', (address, name) => {
  const { message } = unopened({ kind: 'server', address }, new Error('It broke.'));
  expect(message).toBe(
    `The database ${name} can’t be opened (It broke), and its data is untouched: ${HELP}`,
  );
});
