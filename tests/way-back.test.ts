import { execFile, execFileSync, spawnSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { signalCommand } from '../cloud/website-server/commands.ts';
import { bundle } from '../content/index.ts';
import { verifyForTask } from '../main/copies/backups/index.ts';
import { createRestoreCheck } from '../main/copies/database/index.ts';
import { RECEIPT } from '../main/copies/jobs/tree.ts';
import { localPrograms } from '../main/local/app/index.ts';
import { stagedTree } from '../main/setup/clones/folders.ts';
import { compareInventory } from '../main/setup/clones/inventory.ts';
import { listedDatabaseSum, listedLinks, listedTables } from '../main/setup/clones/source-lists.ts';
import { copyRequests } from '../shared/cloud/index.ts';
import { hashOf } from '../shared/hash.ts';
import { EXPORT_OPTIONS, PLACE_COMMANDS, TIDY_REPLACED } from '../shared/server-lists.ts';
import { commandsOf, withValues } from './support/document-commands.ts';
import {
  done,
  hasRealWebsite,
  type Ran,
  type RealWebsite,
  startRealWebsite,
} from './support/real-website.ts';
import { startBackups } from './support/website-backups.ts';
import { environmentOf } from './support/website-server.ts';

type Run = (command: string) => Promise<Ran>;

const hasRsync = !spawnSync('rsync', ['--version']).error;

const WAY_BACK = 'system-skills/brightfen-project/way-back.md';
const guide = join(mkdtempSync(join(tmpdir(), 'guide-')), 'way-back.md');
writeFileSync(guide, bundle.files.find(({ path }) => path === WAY_BACK)?.text ?? '');

test('two websites of one account that come back at once get no files of each other', () => {
  const home = mkdtempSync(join(tmpdir(), 'account-'));
  const [compare = '', bring = ''] = commandsOf(WAY_BACK);
  const website = (name: string, server: string) => {
    const [backup, to] = [join(home, 'backups', name), join(home, name)];
    for (const folder of [join(backup, 'website'), to]) mkdirSync(folder, { recursive: true });
    writeFileSync(join(backup, 'website/index.php'), name);
    writeFileSync(join(to, 'index.php'), 'broken');
    const files = [{ path: 'website/index.php', sha256: hashOf(name) }];
    writeFileSync(join(backup, RECEIPT), JSON.stringify({ files }));
    const values = { backup, server: `"${server}"`, to };
    const set = (commands: string) =>
      writeFileSync(join(home, `${name}.sh`), withValues(commands, values));
    set(withValues(bring, { guide, only: 'index.php' }));
    const run = () =>
      spawnSync('bash', [`${name}.sh`], { cwd: home, env: { ...process.env, HOME: home } });
    return {
      set,
      comesBack: () => run().status,
      changes: () => run().stdout.toString(),
      page: () => readFileSync(join(to, 'index.php'), 'utf8'),
    };
  };
  // The shop is to come back while the bakery's files still arrive.
  const rest = 5000;
  writeFileSync(
    join(home, 'slowly'),
    `cat >sent; { head -c -${rest} sent; until [ -s trellane-restore/lock ]; do sleep 0.1; done; bash shop.sh </dev/null >shop.log 2>&1; tail -c ${rest} sent; } | sh -c "$1"`,
  );
  const shop = website('shop', 'sh -c');
  const bakery = website('bakery', `sh ${home}/slowly`);

  expect(bakery.comesBack()).toBe(0);
  expect(bakery.page()).toBe('bakery');
  expect(readFileSync(join(home, 'shop.log'), 'utf8')).toContain(`${home}/bakery is being brought`);
  expect(shop.page()).toBe('broken');
  expect(shop.comesBack()).toBe(0);
  expect(shop.page()).toBe('shop');

  // Nor is one compared with the other's backup, whose receipt arrives right after its own.
  shop.set(compare);
  writeFileSync(
    join(home, 'between'),
    `[ ! -f arrived ] || bash shop.sh </dev/null >shop.log 2>&1; touch arrived; exec sh -c "$1"`,
  );
  bakery.set(withValues(compare, { server: `"sh ${home}/between"` }));
  expect(bakery.changes()).toBe('0 files differ.\n');
});

/** A WordPress that has its settings and contents outside of its folder, and more than tables in its database. */
describe.skipIf(!hasRealWebsite || !hasRsync)('a website with all that it has', () => {
  let website: RealWebsite;
  let home: string;
  /** Of the backup that the first test makes. */
  let backup: string;
  /** What no copy of the website has. */
  let beside: string[];
  const wp = (command: string, input?: string) => done(website.run(`wp ${command}`, input));

  beforeAll(async () => {
    website = await startRealWebsite();
    const { siteFolder } = website;
    home = resolve(siteFolder, '..');
    const settings = readFileSync(join(siteFolder, 'wp-config.php'), 'utf8')
      .replace("'DB_CHARSET', 'utf8mb4'", "'DB_CHARSET', 'utf8'")
      .replace(
        '$table_prefix',
        "define( 'WP_CONTENT_DIR', __DIR__ . '/contents' );\nrequire __DIR__ . '/vendor/bakery/autoload.php';\n$table_prefix",
      );
    mkdirSync(join(home, 'vendor/bakery'), { recursive: true });
    writeFileSync(join(home, 'vendor/bakery/autoload.php'), '<?php');
    writeFileSync(join(home, '.env'), 'MAIL_KEY=1');
    renameSync(join(siteFolder, 'wp-config.php'), join(home, 'wp-config.php'));
    writeFileSync(join(home, 'wp-config.php'), settings);
    chmodSync(join(home, 'wp-config.php'), 0o600);
    renameSync(join(siteFolder, 'wp-content'), join(home, 'contents'));
    mkdirSync(join(home, 'shared/recipes'), { recursive: true });
    writeFileSync(join(home, 'shared/recipes/rye.txt'), 'rye');
    for (const name of ['recipes', 'bread'])
      symlinkSync('../shared/recipes', join(siteFolder, name));
    symlinkSync('../shared/recipes', join(home, 'contents/recipes'));
    // As it came with WordPress, and is used no more.
    mkdirSync(join(siteFolder, 'wp-content/plugins'), { recursive: true });
    writeFileSync(join(siteFolder, 'wp-content/plugins/old.php'), '<?php');
    mkdirSync(join(home, 'contents/media'));
    writeFileSync(join(home, 'contents/media/oven.txt'), 'oven');
    symlinkSync('../../shared', join(siteFolder, 'wp-content/media'));
    await wp(
      'db query',
      `SET NAMES utf8mb4; UPDATE wp_options SET option_value = 'Rye 🥯' WHERE option_name = 'blogname';
INSERT INTO wp_options (option_name, option_value) VALUES ('media', '${home}/contents/plugins');
CREATE FUNCTION twice(one INT) RETURNS INT DETERMINISTIC RETURN 2 * one;
CREATE VIEW doubled AS SELECT twice(ID) AS id FROM wp_posts;
CREATE EVENT tidy ON SCHEDULE EVERY 1 DAY DO DELETE FROM wp_options WHERE option_name = 'nothing';`,
    );
  });
  afterAll(() => website?.close());

  /** Another website, below this one and in its database. */
  const shop = {
    async open() {
      await done(
        website.run(
          'mkdir -p clients/shop && cp wp-load.php ../wp-config.php clients/shop/ && echo new >clients/shop/sale.php',
        ),
      );
      await wp(
        'db query',
        'CREATE TABLE wp_shop_usermeta (id INT); CREATE TABLE wp_shop_postmeta (id INT); CREATE TABLE wp_shop_sale (id INT); INSERT INTO wp_shop_sale VALUES (7)',
      );
    },
    async close() {
      await done(website.run('rm -r clients'));
      await wp('db query', 'DROP TABLE wp_shop_usermeta, wp_shop_postmeta, wp_shop_sale');
    },
  };

  test('is whole in a backup', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'restore-'));
    execFileSync(process.execPath, ['scripts/local-app.mjs', join(folder, 'Local.app')]);
    const runtime = await localPrograms(join(folder, 'Local.app')).database();
    if (!runtime) throw new Error('There is no database server.');
    const check = createRestoreCheck(resolve('stand-ins/sandbox/launcher.pl'));
    const { backups } = startBackups(website, {
      spacing: 0,
      verifyDatabase: (file, _, signal, _use, tables) =>
        check(
          file,
          runtime,
          signal,
          async ({ query }) => {
            const [name, , event] = (
              await query(
                "SELECT HEX(option_value) FROM wp_options WHERE option_name = 'blogname'; SELECT COUNT(*) FROM doubled; SHOW EVENTS",
              )
            ).split('\n');
            expect(Buffer.from(name ?? '', 'hex').toString()).toBe('Rye 🥯');
            expect(event).toContain('DISABLED');
          },
          tables,
        ),
    });
    const saved = await verifyForTask(backups, {
      orgId: website.site.workspace_id,
      siteId: website.site.id,
      attempt: 'first',
      signal: new AbortController().signal,
      onProgress: async () => {},
    });
    backup = saved.backupDirectory;
    beside = [join(home, 'vendor'), join(home, '.env')];
    expect(saved.gaps).toEqual([
      `The backup lacks what the website needs outside of its folder: ${beside.join(', ')}.`,
    ]);
    const copy = join(backup, 'website');
    expect(readFileSync(join(copy, 'wp-config.php'), 'utf8')).toContain('contents');
    expect(existsSync(join(copy, 'wp-content/plugins/simple-forms'))).toBe(true);
    expect(existsSync(join(copy, 'wp-content/plugins/old.php'))).toBe(false);
  }, 600_000);

  test('is whole in a clone, without the other websites below it and in its database', async () => {
    await shop.open();
    const SKILL = 'system-skills/brightfen-clone-website-to-local';
    const [links = '', rsync = '', , places = '', , , list = '', database = ''] = commandsOf(
      `${SKILL}/transfer.md`,
    );
    // An agent does what the service does for a backup.
    expect(places).toContain(PLACE_COMMANDS);
    expect(database).toContain(EXPORT_OPTIONS);
    const folder = mkdtempSync(join(tmpdir(), 'working folder '));
    const destination = join(folder, 'Application Support');
    for (const name of [
      join(folder, '.trellane'),
      ...['website', 'transfer'].map((name) => join(destination, name)),
    ])
      mkdirSync(name, { recursive: true });
    copyFileSync(website.relay.config, join(folder, '.trellane/ssh-config'));
    const env = environmentOf(website.relay.config);
    const run = (commands: string) =>
      new Promise<string>((ended) => {
        const set = withValues(commands, { destination: `"${destination}"` });
        execFile('bash', ['-c', set], { cwd: folder, env }, (_, output, errors) =>
          ended(`${output}${errors}`.trim()),
        );
      });
    expect(await run(links)).toBe('The links are listed.');
    expect(await run(rsync)).toBe('');
    for (const _ of ['first', 'again']) expect(await run(places)).toBe('All of WordPress is here.');
    expect(await run(list)).toBe('The list is complete.');
    expect(await run(database)).toBe('The database is here.');

    const copy = join(destination, 'website');
    expect(readFileSync(join(copy, 'wp-content/recipes/rye.txt'), 'utf8')).toBe('rye');
    const { signal } = new AbortController();
    const tree = await stagedTree(copy, signal);
    const inventory = join(destination, 'source-inventory.tsv');
    const { totals } = await compareInventory(inventory, copy, tree, signal);
    expect(totals).toEqual({ missing: 0, different: 0, extra: 0 });
    expect(await listedLinks(destination, tree)).toEqual({
      leftOut: [],
      missing: [],
      places: {
        folder: website.siteFolder,
        elsewhere: [
          { path: 'wp-config.php', place: join(home, 'wp-config.php') },
          { path: 'wp-content', place: join(home, 'contents') },
        ],
        linked: expect.arrayContaining(
          ['bread', 'recipes', 'wp-content/recipes'].map((path) => ({
            path,
            place: join(home, 'shared/recipes'),
          })),
        ),
        others: ['clients/shop'],
        beside,
      },
    });
    const sql = readFileSync(join(destination, 'database.sql'), 'utf8');
    expect(sql).toContain('Rye 🥯');
    expect(sql).not.toContain('wp_shop');
    expect(await listedTables(destination)).not.toContain('wp_shop_sale');
    expect(await listedDatabaseSum(destination)).toBe(hashOf(sql));
    await shop.close();
  }, 600_000);

  const [compare = '', bring = ''] = commandsOf(WAY_BACK);
  /** On the person's computer, in the working folder of their agent. */
  async function run(commands: string, values: Record<string, string> = {}) {
    const folder = mkdtempSync(join(tmpdir(), 'working folder '));
    mkdirSync(join(folder, '.trellane'));
    copyFileSync(website.relay.config, join(folder, '.trellane/ssh-config'));
    const env = environmentOf(website.relay.config);
    const known = { backup: `"${backup}"`, ...(commands === bring && { guide }) };
    const set = withValues(commands, { ...known, ...values });
    return new Promise<{ code: number; output: string }>((ended) => {
      execFile('bash', ['-c', set], { cwd: folder, env }, (error, output, errors) =>
        ended({ code: Number(error?.code ?? 0), output: `${output}${errors}`.trim() }),
      );
    });
  }
  const facts = async (at: Run = website.run) =>
    done(
      at(
        `wp option get blogname; wp db query 'SELECT COUNT(*) FROM doubled; SELECT event_name FROM information_schema.events' --skip-column-names; wp plugin list --status=active --field=name; wp eval 'echo basename( WP_CONTENT_DIR ), str_replace( WP_CONTENT_DIR, "", get_option( "media" ) );'`,
      ),
    );

  test('comes back on its server, in part and as a whole', async () => {
    const before = await facts();
    // An ordinary account may not import what MySQL notes for the copies of a server.
    const [exported, noted] = [join(backup, 'database.sql'), join(backup, RECEIPT)];
    const state = `SET @@SESSION.SQL_LOG_BIN= 0;\nSET @@GLOBAL.GTID_PURGED=/*!80000 '+'*/ 'a:1-5,\nb:1-7';\n`;
    appendFileSync(exported, state);
    const receipt = JSON.parse(readFileSync(noted, 'utf8'));
    receipt.database.sha256 = hashOf(readFileSync(exported));
    writeFileSync(noted, JSON.stringify(receipt));
    const plugin = 'contents/plugins/simple-forms';
    await done(website.run(`rm -r ../${plugin}; echo new > sale.php; chmod 600 index.php`));
    await done(website.run('echo "<?php // half done" > wp-login.php; rm wp-cron.php'));
    await wp('post create --post_title=Croissants --post_status=publish');
    await wp(
      'db query',
      "INSERT INTO wp_comments (comment_author, comment_content, comment_date_gmt) VALUES ('June', 'Thank you', UTC_TIMESTAMP())",
    );
    const { output } = await run(compare);
    expect(output).toContain('then: ./wp-cron.php');
    expect(output).toMatch(/^now: {2}post \d+ “Croissants”\nnow: {2}comment \d+ of June\n/m);
    expect(output).toMatch(/^Written to since then: .*wp_comments.*wp_posts/m);
    expect(output).toContain('now:  ./sale.php');
    expect(output).toContain('then: ./wp-content/plugins/simple-forms/simple-forms.php');
    expect(output).not.toContain('opening-hours');
    const part = { only: 'wp-content/plugins/simple-forms/' };
    expect(await run(bring, part)).toMatchObject({ code: 0 });
    expect(statSync(join(home, plugin, 'simple-forms.php')).mode & 0o777).toBe(0o644);
    expect(await run(bring, { only: 'wp-login.php' })).toMatchObject({
      code: 0,
      output: expect.stringContaining('wp-login.php is as it was.'),
    });
    expect(readFileSync(join(website.siteFolder, 'wp-login.php'), 'utf8')).not.toContain('half');
    expect(existsSync(join(website.siteFolder, 'sale.php'))).toBe(true);

    // An update that is brought back stays away, until somebody wants it after all.
    const [update = ''] = commandsOf('system-skills/brightfen-project/update.md');
    expect(await done(website.run(update))).toContain('simple-forms has version 2.4.1');
    const back = await run(bring, { ...part, reason: '"the form is empty"' });
    expect(back.output).toContain('plugin-simple-forms 2.4.1 is not installed again');
    expect(await done(website.run(update))).toContain('was put back (2.4.1: the form is empty)');
    const [, replaced = ''] = /(replaced-[\d-]+)\.$/.exec(back.output) ?? [];
    expect(await run(bring, { undo: replaced })).toMatchObject({ code: 0 });
    expect(await done(website.run('ls ~/db-backups'))).not.toContain('undone');

    await wp(
      'db query',
      "CREATE TABLE sale (id INT); DROP FUNCTION twice; UPDATE wp_options SET option_value = 'x' WHERE option_name = 'blogname'",
    );
    await done(
      website.run(
        'mkdir locked; touch locked/in; chmod 555 locked; rm bread; echo x >recipes/rye.txt',
      ),
    );
    expect(await run(bring)).toMatchObject({
      code: 0,
      output: expect.stringMatching(
        /still in the database: sale\.\n.*\nplugin-simple-forms 2\.4\.1 is not .*\n.* is as it was\./,
      ),
    });
    expect(await facts()).toBe(before);
    expect(readdirSync(website.siteFolder)).not.toContain('sale.php');
    for (const name of ['recipes', 'bread', '../contents/recipes']) {
      expect(readlinkSync(join(website.siteFolder, name))).toBe(join(home, 'shared/recipes'));
      expect(readFileSync(join(website.siteFolder, name, 'rye.txt'), 'utf8')).toBe('rye');
    }
    expect(lstatSync(join(home, 'contents/media')).isDirectory()).toBe(true);
    expect(statSync(join(website.siteFolder, 'index.php')).mode & 0o777).toBe(0o644);
    expect(statSync(join(home, 'wp-config.php')).mode & 0o777).toBe(0o600);
  }, 600_000);

  /** The backup with an export that says more at its end, and still fits its receipt. */
  function backupWith(statements: string) {
    const folder = join(mkdtempSync(join(tmpdir(), 'backup-')), 'backup');
    execFileSync('cp', ['-r', backup, folder]);
    execFileSync('chmod', ['-R', 'u+w', folder]);
    const [sql, noted] = [join(folder, 'database.sql'), join(folder, RECEIPT)];
    appendFileSync(sql, statements);
    const receipt = JSON.parse(readFileSync(noted, 'utf8'));
    receipt.database.sha256 = hashOf(readFileSync(sql));
    writeFileSync(noted, JSON.stringify(receipt));
    return `"${folder}"`;
  }
  /** Sends it to all that brings the website back, as the service does. */
  function signal(name: string) {
    const environment = (id: string) => {
      try {
        return readFileSync(`/proc/${id}/environ`, 'utf8').split('\0');
      } catch {
        return [];
      }
    };
    const own = readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .map(environment)
      .find((values) => values.includes(`HOME=${resolve(home, '..')}`) && values.includes('undo='));
    const [, channel = ''] = /^TRELLANE_CHANNEL=(.*)$/m.exec(own?.join('\n') ?? '') ?? [];
    // Some of them end by themselves meanwhile.
    spawnSync('sh', ['-c', signalCommand(channel, name)]);
  }

  test('leaves the website open when it fails, is stopped or is cut off, and returns to what was there before', async () => {
    const change = (statements: string) => wp('db query', statements);
    await change(`CREATE TABLE wp_loaves (id BIGINT UNSIGNED, CONSTRAINT loaf FOREIGN KEY (id) REFERENCES wp_posts (ID) ON DELETE CASCADE);
CREATE TRIGGER baked BEFORE INSERT ON wp_posts FOR EACH ROW SET NEW.menu_order = 7;
CREATE FUNCTION newer() RETURNS INT DETERMINISTIC RETURN 7;
UPDATE wp_options SET option_value = 'Newer' WHERE option_name = 'blogname'`);
    await done(website.run('echo newer > sale.php; echo newer > ../contents/sale.php'));
    const all = async () => [
      await facts(),
      await done(website.run('cat sale.php ../contents/sale.php')),
      await wp(
        'db query',
        `SELECT newer(); SHOW CREATE TABLE wp_loaves; SELECT trigger_name, event_object_table, action_statement FROM information_schema.triggers; SELECT table_name FROM information_schema.tables WHERE table_name NOT LIKE 'replaced%'`,
      ),
    ];
    const before = await all();
    const isClosed = () => existsSync(join(website.siteFolder, '.maintenance'));

    const failed = await run(bring, { backup: backupWith('INSERT INTO nowhere VALUES (1);') });
    expect(failed).toMatchObject({ code: 1, output: expect.stringContaining('as it was before') });
    expect(isClosed()).toBe(false);
    expect(await all()).toEqual(before);

    const slow = backupWith('SELECT SLEEP(60);');
    const place = { org: website.site.workspace_id, site: website.site.id };
    const state = async () =>
      (await website.person.ask(copyRequests.lastRestore, place)).last?.state;
    for (const name of ['HUP', 'KILL']) {
      const cut = run(bring, { backup: slow });
      await expect.poll(isClosed, { timeout: 60_000 }).toBe(true);
      signal(name);
      expect((await cut).code).not.toBe(0);
      expect(isClosed()).toBe(name === 'KILL');
      expect(await state()).toBe(name === 'KILL' ? 'closed' : 'before');
      if (name === 'KILL') {
        // Somebody else has begun to put it back.
        const puttingBack = website.run('flock ~/trellane-restore/putting-back sleep 5');
        await expect.poll(state, { timeout: 4000 }).toBe('puttingBack');
        await puttingBack;
        await website.person.ask(copyRequests.putBack, place);
      }
      expect(await state()).toBe('before');
      expect(isClosed()).toBe(false);
      expect(await all()).toEqual(before);
    }

    const { output } = await run(bring);
    expect(output).toMatch(
      /^Newer than the backup, and still in the database: .*wp_loaves newer\.$/m,
    );
    expect(await facts()).not.toBe(before[0]);
    const [, whole = ''] = /(replaced-[\d-]+)\.$/.exec(output) ?? [];
    const undone = await run(bring, { undo: whole });
    expect(await all()).toEqual(before);
    const [, again = ''] = /(replaced-[\d-]+)\.$/.exec(undone.output) ?? [];
    expect(await run(bring, { undo: again })).toMatchObject({ code: 0 });
    expect(await facts()).not.toBe(before[0]);

    // One part alone, and what was not there before.
    const part = { only: 'wp-cron.php' };
    await done(website.run('rm wp-cron.php'));
    const back = await run(bring, part);
    const [, replaced = ''] = /(replaced-[\d-]+)\.$/.exec(back.output) ?? [];
    expect(await run(bring, { undo: replaced })).toMatchObject({ code: 0 });
    expect(existsSync(join(website.siteFolder, 'wp-cron.php'))).toBe(false);
    await run(bring, part);

    // Nothing of it stays once nobody wants it, or a month is over.
    const listed = async () =>
      (await done(website.run('ls ~/trellane-restore | grep replaced'))).split('\n');
    const [former = '', ...kept] = await listed();
    await done(website.run(`touch -d '31 days ago' ~/trellane-restore/${former}`));
    await done(website.run(TIDY_REPLACED));
    expect(await listed()).toEqual(kept);
    for (const forget of kept) await run(bring, { forget });
    expect(await wp('db query', "SHOW TABLES LIKE 'replaced%'")).toBe('');
    const work = resolve(home, '../trellane-restore');
    const isBack = () => readdirSync(work).some((name) => existsSync(join(work, name, 'done')));
    expect(readdirSync(work).filter((name) => name.startsWith('replaced'))).toEqual([]);

    // It comes where there is room for it once, and is there whatever ends the commands after that.
    const df = join(website.server.programs, 'df');
    const free = `$([ -f ${work}/room ] && echo 1 || echo 99999999)`;
    writeFileSync(df, `#!/bin/sh\necho "disk 0 0 ${free}"\n`, { mode: 0o755 });
    const cut = run(bring);
    await expect.poll(isBack, { interval: 20, timeout: 60_000 }).toBe(true);
    signal('KILL');
    expect((await cut).code).not.toBe(0);
    rmSync(df);
    expect(await state()).toBe('back');
    await change('DROP TABLE wp_loaves; DROP FUNCTION newer');
  }, 600_000);

  test('is as it was when it is cut off between two disks', async () => {
    const before = await facts();
    const files = () => done(website.run('find . ../contents ! -name .maintenance | sort'));
    const former = await files();
    const stat = join(website.server.programs, 'stat');
    writeFileSync(
      stat,
      '#!/bin/sh\ncase $3 in */trellane-restore*) echo 1 ;; *) echo 2 ;; esac\n',
      {
        mode: 0o755,
      },
    );
    // Cut off when a part of the folder has been copied, on the way there or back.
    const cp = join(website.server.programs, 'cp');
    const work = resolve(home, '../trellane-restore');
    for (const place of [`${work}/replaced`, website.siteFolder]) {
      const half = `case $4 in ${place}*wp-includes*) find "$4" -name "*.php" -delete; touch ${work}/copied; sleep 60 ;; esac`;
      writeFileSync(cp, `#!/bin/sh\n/bin/cp "$@"\n${half}\n`, { mode: 0o755 });
      const cut = run(bring);
      await expect.poll(() => existsSync(join(work, 'copied')), { timeout: 60_000 }).toBe(true);
      signal('KILL');
      await cut;
      rmSync(cp);
      rmSync(join(work, 'copied'));
      const ids = { org: website.site.workspace_id, site: website.site.id };
      await website.person.ask(copyRequests.putBack, ids);
      expect(await files()).toBe(former);
      expect(await facts()).toBe(before);
    }
    rmSync(stat);
  }, 600_000);

  test('names all that is missing before it touches anything', async () => {
    const small = backupWith('');
    const noted = join(small.slice(1, -1), RECEIPT);
    const receipt = JSON.parse(readFileSync(noted, 'utf8'));
    receipt.files[0].bytes = 1e15;
    writeFileSync(noted, JSON.stringify(receipt));
    // Only an administrator may protect a file.
    const lsattr = join(website.server.programs, 'lsattr');
    writeFileSync(
      lsattr,
      '#!/bin/sh\ncase "$1 $3" in "-aR "*) echo "----i---- $2/fixed.php" ;; *index.php) echo "----i---- $3" ;; *) echo "--------- $3" ;; esac\n',
      { mode: 0o755 },
    );
    // From one disk to another each file has to move by itself.
    const stat = join(website.server.programs, 'stat');
    writeFileSync(stat, '#!/bin/sh\ncase $3 in */trellane-restore) echo 1 ;; *) echo 2 ;; esac\n', {
      mode: 0o755,
    });
    const { runId, close } = await website.openRelay();
    const { code, output } = await run(bring, { backup: small });
    for (const program of [lsattr, stat]) rmSync(program);
    close();
    await website.cloud.database.deleteFrom('project_runs').where('id', '=', runId).execute();
    expect(code).toBe(1);
    expect(output).toMatch(
      /At work on this website: .+ in a terminal\..*not enough room.*may not replace .*\/index\.php\..*\/fixed\.php\.\nNothing was changed\.$/s,
    );
  });

  test('sends the server nothing to run where this computer has no room for its commands', async () => {
    // Older shells write them to a file first.
    const full = 'trap "" XFSZ; ulimit -f 4; export BASH_COMPAT=5.0';
    const { code, output } = await run(`${full}\n${bring}`, { guide });
    expect(code).toBe(1);
    expect(output).toMatch(/^[^\n]*cannot create temp file[^\n]*$/);
  });

  test('leaves the other websites below it and in its database as they are', async () => {
    await shop.open();
    await done(website.run('echo new >clients/list.php'));
    // A backup from before they were left out.
    const old = backupWith(
      `DROP TABLE IF EXISTS \`wp_shop_sale\`;\nCREATE TABLE \`wp_shop_sale\` (id INT);\n`,
    );
    expect(await run(bring, { backup: old })).toMatchObject({ code: 0 });
    expect(await wp('db query', 'SELECT * FROM wp_shop_sale')).toContain('7');
    expect(await done(website.run('find clients -name "*.php" | sort'))).toBe(
      ['sale.php', 'wp-config.php', 'wp-load.php'].map((name) => `clients/shop/${name}`).join('\n'),
    );
    await shop.close();
  }, 600_000);

  test('comes back on an empty server', async () => {
    const hostname = 'gb12.hosting.example';
    const { servers, names } = website.server;
    const { username = '', privateKey = '' } = servers[hostname] ?? {};
    const [, port = ''] = names[`${hostname}:22`]?.split(':') ?? [];
    const key = join(mkdtempSync(join(tmpdir(), 'key-')), 'key');
    writeFileSync(key, privateKey, { mode: 0o600 });
    const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
    const login = `ssh -F none -i ${key} -p ${port} ${options.map((option) => `-o${option}`).join(' ')} ${username}@127.0.0.1`;
    const there: Run = (command) =>
      new Promise((ended) => {
        execFile('sh', ['-c', `${login} "$0"`, command], (error, output, errors) =>
          ended({ code: Number(error?.code ?? 0), output: output.trim(), errors: errors.trim() }),
        );
      });
    const to = 'new-website/public_html';
    const writeLogin = (folder: string) =>
      there(
        `mkdir -p ~/trellane-restore && { sed -n "s/^[A-Z][a-z]*: //p" database.txt; echo ${folder}; } > ~/trellane-restore/database`,
      );
    await done(writeLogin(to));
    const values = { server: `"${login}"`, to };
    expect(await run(bring, values)).toMatchObject({
      code: 1,
      output: expect.stringMatching(/needs .*new-website\/vendor, which the backup does not hold/),
    });
    await done(
      there(
        'mkdir -p new-website/vendor/bakery; touch new-website/{.env,vendor/bakery/autoload.php}',
      ),
    );
    // One that stayed when another website of the account could not come back.
    await done(writeLogin('other-website'));
    expect(await run(bring, values)).toMatchObject({
      code: 1,
      output: expect.stringMatching(/does not name .*public_html.*Nothing was changed/s),
    });
    await done(writeLogin(to));
    expect(await run(bring, values)).toMatchObject({
      code: 0,
      output: expect.stringContaining('is as it was.'),
    });
    expect((await there('cat ~/trellane-restore/database')).code).not.toBe(0);
    expect(await facts((command) => there(`cd ${to} && ${command}`))).toBe(await facts());
  }, 600_000);
});
