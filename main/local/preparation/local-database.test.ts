/*
 * Runs the whole preparation of a database against a real server, from an SQL text to the records
 * on disk. Each test gets a fresh copy and its own records through "started", while all share one
 * server, whose databases and global settings outlast a test. That is why new databases are found
 * by comparing lists from before and after. Calling "run" repeatedly in one test works on the same
 * records, which is how repeats, retries and crashes are played through.
 */
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import { prepareLocalDatabase } from './local-database.ts';
import type { RuntimeStep } from './step.ts';
import { filesIn, preparation } from './test-copy.ts';
import { hasPrograms, startDatabaseServer } from './test-database.ts';

const tables = (...names: string[]) =>
  names.map((name) => `CREATE TABLE \`${name}\` (id INT, name TEXT);\n`).join('');
/**
 * The least that holdsWebsite accepts for the prefix wp_.
 */
const WORDPRESS_TABLES = tables('wp_options', 'wp_posts', 'wp_postmeta', 'wp_usermeta', 'wp_users');

// Skipped as a whole on a computer without the programs for a database server.
describe.runIf(hasPrograms)('a website’s database', () => {
  let server: Awaited<ReturnType<typeof startDatabaseServer>>;
  beforeAll(async () => {
    server = await startDatabaseServer();
  });
  // The server is undefined if it failed to start, and then there is nothing to stop.
  afterAll(() => server?.stop());
  const folders: string[] = [];
  afterEach(async () => {
    // Taking the folders out of the list while going through it leaves it empty for the next test.
    for (const folder of folders.splice(0)) await rm(folder, { recursive: true, force: true });
  });

  // Joins the prepared step with the server's own runtime and provider. The changes apply to one
  // run alone, so a test can fail once and then go on with the real ones.
  async function started(database: string) {
    const { folder, step, copy } = await preparation({ database });
    folders.push(folder);
    const { runtime, provider } = server;
    const whole: RuntimeStep = { ...step, runtime, provider };
    const run = (
      action: RuntimeStep['request']['action'] = 'prepare-database',
      changes: Partial<RuntimeStep> = {},
    ) => prepareLocalDatabase({ ...whole, ...changes, request: { ...step.request, action } });
    return { run, copy, records: join(step.records, 'database') };
  }
  const databases = async () =>
    (await server.query('SHOW DATABASES')).split('\n').filter((name) => /^trellane/.test(name));

  test('gets an account that reaches no other, and is imported once', async () => {
    // Ends in "options" but has no wp_shop_posts beside it, so it must not count as a second
    // website.
    const shop = tables('wp_shop_options');
    // The server can't check a table in memory, and its answer to that has to pass as sound.
    const inMemory = 'CREATE TABLE wp_role_counts (id INT) ENGINE=MEMORY;';
    const { run, records } = await started(
      `${WORDPRESS_TABLES}${shop}${inMemory}INSERT INTO wp_options VALUES (0, 'їжа');`,
    );
    const before = await databases();
    // Five WordPress tables, the shop's options and the table in memory make seven.
    expect((await run()).database).toEqual({ state: 'imported', tables: 7 });
    // A retry after success must answer the same without importing again; the empty list of others
    // below proves that one database was made.
    expect((await run('retry-database')).database).toEqual({ state: 'imported', tables: 7 });
    const [made = '', ...others] = (await databases()).filter((name) => !before.includes(name));
    expect(others).toEqual([]);
    expect(await server.query(`SELECT name FROM ${made}.wp_options`)).toBe('їжа\n');
    const grants = await server.query(`SHOW GRANTS FOR '${made}'@localhost`);
    // USAGE on everything means no rights at all, so the second grant is the only one that allows
    // anything.
    expect(grants.match(/ ON .+? TO/g)).toEqual([' ON *.* TO', ` ON \`${made}\`.* TO`]);
    expect(grants).toContain('GRANT USAGE ON *.*');
    expect(await readdir(records)).toEqual(['client.cnf', 'complete.json', 'intent.json']);

    // Plugins come and go.
    await server.query(`CREATE TABLE ${made}.later (id INT); DROP TABLE ${made}.wp_shop_options`);
    expect((await run()).database.state).toBe('imported');
    // Without its posts there is no website any more, unlike the plugin's table that was dropped
    // before.
    await server.query(`DROP TABLE ${made}.wp_posts`);
    await expect(run()).rejects.toThrow('The prepared database changed.');
  });

  test('comes with its views, triggers and functions, whose accounts are known to the live server alone, and with events that are off', async () => {
    const maker = 'DEFINER=`shop`@`10.0.%`';
    // The header names the live database, and the last view refers to it by that name, where the
    // new account has no rights. The row of 70,000 letters is longer than the 64 KiB that a file
    // stream reads at once, so a line also has to survive being cut into pieces.
    const { run } = await started(`-- Host: localhost    Database: live-bakery
${WORDPRESS_TABLES}DELIMITER ;;
CREATE ${maker} FUNCTION twice(one INT) RETURNS INT DETERMINISTIC RETURN 2 * one ;;
/*!50106 CREATE*/ /*!50117 ${maker}*/ /*!50106 EVENT \`tidy\` ON SCHEDULE EVERY 1 SECOND ON COMPLETION NOT PRESERVE ENABLE DO DELETE FROM wp_options */ ;;
/*!50003 CREATE*/ /*!50017 ${maker}*/ /*!50003 TRIGGER named BEFORE INSERT ON wp_options FOR EACH ROW
BEGIN SET NEW.name = '${maker}'; END */;;
DELIMITER ;
/*!50001 CREATE ALGORITHM=UNDEFINED */
/*!50013 ${maker} SQL SECURITY DEFINER */
/*!50001 VIEW names AS SELECT name FROM wp_options */;
INSERT INTO wp_options VALUES (1, '${'x'.repeat(70_000)}');
CREATE ${maker} SQL SECURITY DEFINER VIEW ids AS SELECT \`live-bakery\`.\`twice\`(id) AS id FROM \`live-bakery\`.wp_options;`);
    const before = await databases();
    // SHOW TABLES lists views too: five tables and two views.
    expect((await run()).database).toEqual({ state: 'imported', tables: 7 });
    const made = (await databases()).find((name) => !before.includes(name));
    // The trigger puts the maker's text in place of the long name, which shows that a DEFINER
    // inside a body is left alone. The function turns id 1 into 2.
    expect(await server.query(`SELECT name, id FROM ${made}.names, ${made}.ids`)).toBe(
      `${maker}\t2\n`,
    );
    // If it were on, this event could empty wp_options every second.
    expect(await server.query(`SHOW EVENTS FROM ${made}`)).toContain('DISABLED');
  });

  test('may hold longer texts than its server takes by itself', async () => {
    // Earlier imports may have raised this on the shared server, so it is set back to 16 MiB. The
    // text below has 20 MiB and gets in only if the import raises the limit itself.
    await server.query('SET GLOBAL max_allowed_packet = 16777216');
    const long = `INSERT INTO wp_options VALUES (1, '${'-'.repeat(20 * 1024 ** 2)}');`;
    // TEXT ends at 65,535 bytes, so the columns have to be LONGTEXT.
    const { run } = await started(`${WORDPRESS_TABLES.replaceAll('TEXT', 'LONGTEXT')}${long}`);
    expect((await run()).database.state).toBe('imported');
  });

  test('is imported anew after a wrong password, and after a crash that left the administrator’s', async () => {
    const { run, records } = await started(WORDPRESS_TABLES);
    const wrong = async () => ({
      data: { site: { id: 'a1', mysql: { user: 'admin', password: 'other' } } },
    });
    // The account is only read in the credentials stage; the first login with it happens at
    // "create", where the server answers 1045.
    expect(await run('prepare-database', { provider: wrong })).toMatchObject({
      database: { state: 'attention' },
      note: expect.stringContaining('stopped at create (database code 1045).'),
    });
    // Stands for a crash before the file was removed. The next run reports the recorded failure
    // instead of importing, and clears the file away.
    await writeFile(join(records, 'admin.cnf'), 'password');
    expect((await run()).note).toContain('unfinished at create (database code 1045).');
    expect(await readdir(records)).not.toContain('admin.cnf');
    expect((await run('retry-database')).database.state).toBe('imported');
    // A retry moves the old records aside, each attempt in a folder of its own, so the second part
    // of a path is the file's name.
    const kept = await filesIn(`${records}-attempts`);
    expect(Object.keys(kept).map((path) => path.split('/')[1])).toEqual([
      'client.cnf',
      'failure.json',
      'intent.json',
    ]);
  });

  test('is not begun while Local doesn’t tell its account', async () => {
    const { run, records } = await started(WORDPRESS_TABLES);
    const before = await databases();
    const silent = () => Promise.reject(new Error('Local API unavailable'));
    expect((await run('prepare-database', { provider: silent })).note).toContain(
      'No database was created.',
    );
    // Intent and client account are both gone again, so the plain action below can begin anew
    // without a retry.
    expect(await readdir(records)).toEqual([]);
    expect(await databases()).toEqual(before);
    expect((await run()).database.state).toBe('imported');
  });

  // The first two are refused by the server itself, for bad syntax and for a right the account
  // lacks, and so carry a number. The others are imported whole and fail on their names: a hyphen,
  // two websites in one database, and a website without its users and metadata.
  test.each([
    ['import (database code 1064)', 'CREATE TABL a (id INT);', 'replay into it.'],
    ['import (database code 1044)', 'CREATE DATABASE other;', 'replay into it.'],
    ['tables', tables('wp-posts'), 'underscores alone: wp-posts.'],
    ['tables', WORDPRESS_TABLES + tables('wp_2_options', 'wp_2_posts'), 'WordPress database.'],
    ['tables', tables('wp_options', 'wp_posts'), 'WordPress database.'],
  ])('stops at %s with %j', async (stage, text, reason) => {
    const { run } = await started(text);
    const { note } = await run();
    expect(note).toContain(`stopped at ${stage}.`);
    expect(note).toContain(reason);
  });

  test('is given up as soon as the right to it is gone', async () => {
    const { run, records } = await started(`${WORDPRESS_TABLES}SELECT SLEEP(200);`);
    // Leave is lost only once the server is seen at work on the import's last statement, so the
    // start of the import is still allowed.
    const admit = async () => {
      if ((await server.query('SHOW PROCESSLIST')).includes('SLEEP(200)')) throw new Error('Gone.');
    };
    const startedAt = Date.now();
    expect((await run('prepare-database', { admit })).note).toContain('stopped at import.');
    // Well below the 200 seconds of the sleep, so the client was stopped and not waited for.
    expect(Date.now() - startedAt).toBeLessThan(100_000);
    expect(await readdir(records)).not.toContain('admin.cnf');
  });

  test('tells no password to a program’s arguments, or to files that others can read', async () => {
    const { run, records } = await started(WORDPRESS_TABLES);
    const mysql = join(records, '../client.sh');
    const seen = join(records, '../seen');
    await mkdir(dirname(mysql), { recursive: true });
    // Stands in for the client: it writes down its arguments and environment, then becomes the
    // real one through exec.
    await writeFile(
      mysql,
      `#!/bin/sh\n{ echo "$@"; env; } >> '${seen}'\nexec '${server.runtime.mysql}' "$@"`,
      {
        mode: 0o700,
      },
    );
    await run('prepare-database', { runtime: { ...server.runtime, mysql } });
    const client = await readFile(join(records, 'client.cnf'), 'utf8');
    const [, password = 'none'] = /password=(\w{64})\n/.exec(client) ?? [];
    const told = await readFile(seen, 'utf8');
    expect(told).toContain(`--defaults-file=${records}/admin.cnf`);
    expect(told).not.toMatch(new RegExp(`${password}|pass.*word`));
    // The mask keeps the bits of group and others, so 0o600 gives 0 and a file that others may
    // read doesn't.
    for (const name of await readdir(records))
      expect((await stat(join(records, name))).mode & 0o077).toBe(0);
  });
});
