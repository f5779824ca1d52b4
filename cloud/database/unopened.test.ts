import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { freshDataFolder } from '../test-cloud.ts';
import { openDatabase } from './index.ts';
import { unopened } from './unopened.ts';

const HELP = 'start the service again, restore a backup, or name another database.';

// It needs no server, and each start of the embedded one takes its time.
const { DATABASE_URL } = process.env;
test.skipIf(DATABASE_URL)(
  'a damaged database says so, and has all its data once it is whole again',
  async () => {
    const folder = await freshDataFolder();
    const open = () => openDatabase({ kind: 'folder', folder });
    const first = await open();
    await first.insertInto('workspaces').values({ name: 'Kept' }).execute();
    await first.destroy();
    const inside = (name: string) => join(folder, 'database', name);
    const refused = (reason: string) =>
      expect(open()).rejects.toThrow(
        `The database in ${join(folder, 'database')} can’t be opened (${reason}`,
      );

    const control = readFileSync(inside('global/pg_control'));
    writeFileSync(inside('global/pg_control'), '');
    await refused('could not read file "global/pg_control"');
    writeFileSync(inside('global/pg_control'), control);
    // As a copy leaves it that was cut off.
    const missing = ['PG_VERSION', 'pg_hba.conf', 'postgresql.conf'];
    for (const name of missing) renameSync(inside(name), join(folder, name));
    await refused('PG_VERSION is missing');
    for (const name of missing) renameSync(join(folder, name), inside(name));

    const again = await open();
    const workspaces = again.selectFrom('workspaces').select('name');
    expect(await workspaces.execute()).toEqual([{ name: 'Kept' }]);
    await again.destroy();
    rmSync(folder, { recursive: true });
  },
);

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
  ['host=db.example user=ann password=secret', 'that DATABASE_URL names'],
])('%s is told as the database %s', (address, name) => {
  const { message } = unopened({ kind: 'server', address }, new Error('It broke.'));
  expect(message).toBe(
    `The database ${name} can’t be opened (It broke), and its data is untouched: ${HELP}`,
  );
});

test.each(['1/secret', '99?host=secret', '12#secret', 'secret/1'])(
  'nothing of the password %s is told, but how it must be written',
  async (password) => {
    const address = `postgresql://ann:${password}@localhost:1/team`;
    await expect(openDatabase({ kind: 'server', address })).rejects.toThrow(
      /^The database that DATABASE_URL names can’t be opened \(E[A-Z_]+: in its password, [^a-z]+ must be written as %2F %3F %23\), and/,
    );
  },
);
