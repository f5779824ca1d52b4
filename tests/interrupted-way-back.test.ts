import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { signalCommand } from '../cloud/website-server/commands.ts';
import { copyRequests } from '../shared/cloud/index.ts';
import { TIDY_REPLACED } from '../shared/server-lists.ts';
import { done } from './support/real-website.ts';
import { hasWholeWebsite, startWholeWebsite, type WholeWebsite } from './support/way-back.ts';

describe.skipIf(!hasWholeWebsite)('a website that comes back from its backup', () => {
  let website: WholeWebsite;
  beforeAll(async () => {
    website = await startWholeWebsite();
    await website.backUp(async () => 'Restored elsewhere.');
  }, 600_000);
  afterAll(() => website?.close());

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
      .find(
        (values) =>
          values.includes(`HOME=${resolve(website.home, '..')}`) && values.includes('undo='),
      );
    const [, channel = ''] = /^TRELLANE_CHANNEL=(.*)$/m.exec(own?.join('\n') ?? '') ?? [];
    // Some of them end by themselves meanwhile.
    spawnSync('sh', ['-c', signalCommand(channel, name)]);
  }

  test('leaves the website open when it fails, is stopped or is cut off, and returns to what was there before', async () => {
    const change = (statements: string) => website.wp('db query', statements);
    await change(`CREATE TABLE wp_loaves (id BIGINT UNSIGNED, CONSTRAINT loaf FOREIGN KEY (id) REFERENCES wp_posts (ID) ON DELETE CASCADE);
CREATE TRIGGER baked BEFORE INSERT ON wp_posts FOR EACH ROW SET NEW.menu_order = 7;
CREATE FUNCTION newer() RETURNS INT DETERMINISTIC RETURN 7;
UPDATE wp_options SET option_value = 'Newer' WHERE option_name = 'blogname'`);
    await done(website.run('echo newer > sale.php; echo newer > ../contents/sale.php'));
    const all = async () => [
      await website.facts(),
      await done(website.run('cat sale.php ../contents/sale.php')),
      await website.wp(
        'db query',
        `SELECT newer(); SHOW CREATE TABLE wp_loaves; SELECT trigger_name, event_object_table, action_statement FROM information_schema.triggers; SELECT table_name FROM information_schema.tables WHERE table_name NOT LIKE 'replaced%'`,
      ),
    ];
    const before = await all();
    const isClosed = () => existsSync(join(website.siteFolder, '.maintenance'));

    const failed = await website.bring({
      backup: website.backupWith('INSERT INTO nowhere VALUES (1);'),
    });
    expect(failed).toMatchObject({ code: 1, output: expect.stringContaining('as it was before') });
    expect(isClosed()).toBe(false);
    expect(await all()).toEqual(before);

    const slow = website.backupWith('SELECT SLEEP(60);');
    const place = { org: website.site.workspace_id, site: website.site.id };
    const state = async () =>
      (await website.person.ask(copyRequests.lastRestore, place)).last?.state;
    for (const name of ['HUP', 'KILL']) {
      const cut = website.bring({ backup: slow });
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

    const { output } = await website.bring();
    expect(output).toMatch(
      /^Newer than the backup, and still in the database: .*wp_loaves newer\.$/m,
    );
    expect(await website.facts()).not.toBe(before[0]);
    const [, whole = ''] = /(replaced-[\d-]+)\.$/.exec(output) ?? [];
    const undone = await website.bring({ undo: whole });
    expect(await all()).toEqual(before);
    const [, again = ''] = /(replaced-[\d-]+)\.$/.exec(undone.output) ?? [];
    expect(await website.bring({ undo: again })).toMatchObject({ code: 0 });
    expect(await website.facts()).not.toBe(before[0]);

    // One part alone, and what was not there before.
    const part = { only: 'wp-cron.php' };
    await done(website.run('rm wp-cron.php'));
    const back = await website.bring(part);
    const [, replaced = ''] = /(replaced-[\d-]+)\.$/.exec(back.output) ?? [];
    expect(await website.bring({ undo: replaced })).toMatchObject({ code: 0 });
    expect(existsSync(join(website.siteFolder, 'wp-cron.php'))).toBe(false);
    await website.bring(part);

    // Nothing of it stays once nobody wants it, or a month is over.
    const listed = async () =>
      (await done(website.run('ls ~/trellane-restore | grep replaced'))).split('\n');
    const [former = '', ...kept] = await listed();
    await done(website.run(`touch -d '31 days ago' ~/trellane-restore/${former}`));
    await done(website.run(TIDY_REPLACED));
    expect(await listed()).toEqual(kept);
    for (const forget of kept) await website.bring({ forget });
    expect(await website.wp('db query', "SHOW TABLES LIKE 'replaced%'")).toBe('');
    const work = resolve(website.home, '../trellane-restore');
    const isBack = () => readdirSync(work).some((name) => existsSync(join(work, name, 'done')));
    expect(readdirSync(work).filter((name) => name.startsWith('replaced'))).toEqual([]);

    // It comes where there is room for it once, and is there whatever ends the commands after that.
    const df = join(website.server.programs, 'df');
    const free = `$([ -f ${work}/room ] && echo 1 || echo 99999999)`;
    writeFileSync(df, `#!/bin/sh\necho "disk 0 0 ${free}"\n`, { mode: 0o755 });
    const cut = website.bring();
    await expect.poll(isBack, { interval: 20, timeout: 60_000 }).toBe(true);
    signal('KILL');
    expect((await cut).code).not.toBe(0);
    rmSync(df);
    expect(await state()).toBe('back');
    await change('DROP TABLE wp_loaves; DROP FUNCTION newer');
  }, 600_000);

  test('is as it was when it is cut off between two disks', async () => {
    const before = await website.facts();
    const files = () => done(website.run('find . ../contents ! -name .maintenance | sort'));
    const former = await files();
    const stat = website.placeOtherDisk();
    // Cut off when a part of the folder has been copied, on the way there or back.
    const cp = join(website.server.programs, 'cp');
    const work = resolve(website.home, '../trellane-restore');
    for (const place of [`${work}/replaced`, website.siteFolder]) {
      const half = `case $4 in ${place}*wp-includes*) find "$4" -name "*.php" -delete; touch ${work}/copied; sleep 60 ;; esac`;
      writeFileSync(cp, `#!/bin/sh\n/bin/cp "$@"\n${half}\n`, { mode: 0o755 });
      const cut = website.bring();
      await expect.poll(() => existsSync(join(work, 'copied')), { timeout: 60_000 }).toBe(true);
      signal('KILL');
      await cut;
      rmSync(cp);
      rmSync(join(work, 'copied'));
      const ids = { org: website.site.workspace_id, site: website.site.id };
      await website.person.ask(copyRequests.putBack, ids);
      expect(await files()).toBe(former);
      expect(await website.facts()).toBe(before);
    }
    rmSync(stat);
  }, 600_000);
});
