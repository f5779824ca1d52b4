import { execFileSync } from 'node:child_process';
import {
  createReadStream,
  existsSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { text as toText } from 'node:stream/consumers';
import { describe, expect, test } from 'vitest';
import { localPrograms } from '../../local/app/index.ts';
import { createRestoreCheck, importable } from './index.ts';

const folder = mkdtempSync(join(tmpdir(), 'restore-'));
execFileSync(process.execPath, ['scripts/local-app.mjs', join(folder, 'Local.app')]);
const runtime = await localPrograms(join(folder, 'Local.app')).database();
const LAUNCHER = resolve('stand-ins/sandbox/launcher.pl');
const verify = createRestoreCheck(LAUNCHER);
const leftBehind = () => readdirSync('/tmp').filter((name) => name.startsWith('trellane-db-'));

function exportOf(text: string) {
  const file = join(mkdtempSync(join(folder, 'export-')), 'database.sql');
  writeFileSync(file, text);
  return file;
}

const TABLES = `CREATE TABLE \`odd \`\` ї\` (id INT PRIMARY KEY);
INSERT INTO \`odd \`\` ї\` VALUES (1), (2);
CREATE TABLE wp_options (name LONGTEXT);
`;

describe.runIf(runtime)('an export', () => {
  if (!runtime) return;

  test('is restored where nothing else can reach, and nothing of that stays', async () => {
    let root = '';
    const evidence = await verify(exportOf(TABLES), runtime, undefined, async (restored) => {
      root = restored.root;
      expect(await restored.query('SELECT COUNT(*) FROM `odd `` ї`')).toBe('2\n');
      await expect(restored.query(`SELECT 1 INTO OUTFILE '${folder}/out'`)).rejects.toThrow(
        'A database program has failed.',
      );
    });
    expect(evidence).toBe(
      'Isolated MySQL restore passed; 2 tables readable; TCP and file import/export disabled.',
    );
    expect(existsSync(root)).toBe(false);
  });

  const missing = { tables: 1, examples: ['wp_posts'] };
  test.each<[string, object, string[]?]>([
    ['CREATE TABL a (id INT);', { stage: 'import', exitCode: 1, databaseCode: 1064 }],
    ['-- nothing\n', { stage: 'tables' }],
    ['', { stage: 'input' }],
    [TABLES, { stage: 'input', reason: 'cut-off' }, ['wp_options']],
    [`${TABLES}-- Dump completed`, { stage: 'tables', missing }, ['WP_Options', 'wp_posts']],
  ])('with the content %j fails, and says where', async (text, failure, tables) => {
    await expect(
      verify(exportOf(text), runtime, undefined, undefined, tables),
    ).rejects.toMatchObject({
      message: 'The isolated database restore did not pass. Downloads are preserved.',
      failure,
    });
  });

  test('is whole though the accounts are missing here that its views and triggers run as', async () => {
    const definer = 'DEFINER=`shop`@`10.0.%`';
    const views = `CREATE ${definer} SQL SECURITY DEFINER VIEW names AS SELECT name FROM wp_options;
CREATE ${definer} TRIGGER named BEFORE INSERT ON wp_options FOR EACH ROW SET NEW.name = 'set';`;
    const query = 'INSERT INTO wp_options VALUES (1); SELECT * FROM names';
    const evidence = await verify(
      exportOf(TABLES + views),
      runtime,
      undefined,
      async (restored) => {
        expect(await restored.query(query)).toBe('set\n');
      },
    );
    expect(evidence).toContain('3 tables readable');
  });

  test('keeps its functions and events, and a view whose maker is gone', async () => {
    // As the server tells of such a view.
    const view = `CREATE DEFINER=\`gone\`@\`localhost\` VIEW names AS SELECT \`bakery-1\`.\`wp_options\`.\`name\` AS name, '${'-'.repeat(70_000)}' AS line, \`bakery-1\`.\`twice\`(1) AS two FROM wp_options;`;
    const text = `-- Host: localhost    Database: bakery-1
${TABLES}DELIMITER ;;
CREATE DEFINER=\`shop\`@\`%\` FUNCTION twice(one INT) RETURNS INT DETERMINISTIC RETURN 2 * one ;;
/*!50106 CREATE*/ /*!50117 DEFINER=\`shop\`@\`%\`*/ /*!50106 EVENT tidy ON SCHEDULE EVERY 1 SECOND DO DELETE FROM wp_options */ ;;
DELIMITER ;
INSERT INTO wp_options VALUES ('rye');
${view}
-- Dump completed`;
    await verify(
      exportOf(text),
      runtime,
      undefined,
      async ({ query }) => {
        expect(await query('SELECT name, two FROM names')).toBe('rye\t2\n');
        expect(await query('SHOW EVENTS')).toContain('tidy');
      },
      ['wp_options'],
    );
  });

  test('keeps apart the database and a table that is called the same', async () => {
    const views = [
      'VIEW `own` AS select `shop`.`id` AS `id` from (`shop` join `other` on(`shop`.`id` = `other`.`id`))',
      'VIEW `told` AS select `shop`.`shop`.`id` AS `id` from (`shop`.`shop` join `shop`.`other` on(`shop`.`shop`.`id` = `shop`.`other`.`id`))',
    ].map((view) => `/*!50001 CREATE ALGORITHM=UNDEFINED */\n/*!50001 ${view} */;\n`);
    const tables = ['shop', 'other'].map(
      (name) => `CREATE TABLE \`${name}\` (id INT);\nINSERT INTO \`${name}\` VALUES (7);\n`,
    );
    const text = ['-- Host: localhost    Database: shop\n', ...tables, ...views].join('');
    await verify(exportOf(text), runtime, undefined, async ({ query }) => {
      expect(await query('SELECT * FROM own, told')).toBe('7\t7\n');
    });
  });

  test('of a newer MariaDB server is one that MySQL can restore, too', async () => {
    const text = `CREATE TABLE wp_options (
  name TEXT,
  value TEXT COLLATE utf8mb4_uca1400_nopad_as_cs,
  word VARCHAR(9) COLLATE utf8mb4_uca1400_as_ci UNIQUE
) DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_uca1400_ai_ci;
INSERT INTO wp_options (name, word) VALUES
('utf8mb4_uca1400_ai_ci', 'pate'),
('', 'pâté');
/*!50003 SET sql_mode              = 'ANSI_QUOTES,NO_AUTO_CREATE_USER,NO_ENGINE_SUBSTITUTION' */ ;
CREATE TRIGGER named BEFORE INSERT ON wp_options FOR EACH ROW SET NEW.value = NEW.name;
`;
    const collations =
      'SELECT collation_name FROM information_schema.columns WHERE table_schema = DATABASE() ORDER BY column_name';
    const modes =
      'SELECT sql_mode FROM information_schema.triggers WHERE trigger_schema = DATABASE()';
    await verify(exportOf(text), runtime, undefined, async ({ query }) => {
      expect(await query(collations)).toBe('utf8mb4_unicode_520_ci\nutf8mb4_bin\nutf8mb4_bin\n');
      expect(await query(modes)).toBe('ANSI_QUOTES,NO_ENGINE_SUBSTITUTION\n');
      expect(await query("SELECT name FROM wp_options WHERE word = 'pate'")).toBe(
        'utf8mb4_uca1400_ai_ci\n',
      );
    });
  });

  test('may hold a text as long as the export programs take', async () => {
    const text = `${TABLES}INSERT INTO wp_options VALUES ('${'-'.repeat(20 * 1024 ** 2)}');\n`;
    await expect(verify(exportOf(text), runtime)).resolves.toContain('2 tables readable');
  });

  test('holds no command that only the client of MariaDB knows', async () => {
    const text = '/*!999999\\- enable the sandbox mode */ \nCREATE TABLE a (id INT);\n';
    const pieces = importable(createReadStream(exportOf(text)));
    expect(await toText(pieces)).toBe('/* enable the sandbox mode */ \nCREATE TABLE a (id INT);\n');
  });

  test('can be given up at any moment', async () => {
    const started = join(folder, 'started');
    const launcher = join(folder, 'launcher');
    const script = `#!/bin/sh\necho "$@" >> '${started}'\nexec '${LAUNCHER}' "$@"\n`;
    writeFileSync(launcher, script, { mode: 0o700 });
    const file = exportOf(`${TABLES}DO SLEEP(600);\n`);
    const before = leftBehind();
    for (const [stage, program] of [
      ['initialize', '--initialize-insecure'],
      ['connect', '--skip-networking'],
      ['import', '--database='],
    ] as const) {
      writeFileSync(started, '');
      const person = new AbortController();
      const restore = createRestoreCheck(launcher)(file, runtime, person.signal);
      const isStarted = () => readFileSync(started, 'utf8').includes(program);
      await expect.poll(isStarted, { interval: 10 }).toBe(true);
      person.abort();
      await expect(restore).rejects.toMatchObject({ failure: { stage } });
    }
    await expect(verify(file, runtime, AbortSignal.abort())).rejects.toThrow();
    linkSync(file, `${file}.link`);
    await expect(verify(file, runtime)).rejects.toMatchObject({ failure: { stage: 'input' } });
    // Those of tests beside this one go, too.
    const left = leftBehind().filter((name) => !before.includes(name));
    const remaining = () => leftBehind().filter((name) => left.includes(name));
    await expect.poll(remaining).toEqual([]);
  });
});
