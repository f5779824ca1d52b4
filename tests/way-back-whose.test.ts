import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { RECEIPT } from '../main/copies/jobs/tree.ts';
import { hashOf } from '../shared/hash.ts';
import { done } from './support/real-website.ts';
import {
  COMPARE,
  hasWholeWebsite,
  placeGuide,
  startWholeWebsite,
  type WholeWebsite,
} from './support/way-back.ts';

const STAGING = 'http://staging.harborbakery.example';
const MOVED = '/former/harbor';

/** As a terminal runs it that Trellane has not opened: nobody says there whose backup it is. */
function guideWithoutTrellane() {
  const guide = join(mkdtempSync(join(tmpdir(), 'guide-')), 'way-back.md');
  const text = readFileSync(placeGuide(), 'utf8');
  writeFileSync(guide, text.replace('[ "$to" != . ] ||', 'true ||'));
  return guide;
}

describe.skipIf(!hasWholeWebsite)('a backup', () => {
  let website: WholeWebsite;
  /** Of the other database, which belongs to another account: name, user, password and host. */
  let login: string[];
  let home = '';
  let facts = '';
  const guide = guideWithoutTrellane();
  const run = (command: string, input?: string) => done(website.run(command, input));
  const database = () => run('wp config get DB_NAME');
  const address = () => run('wp option get home');
  const setAddress = async (to: string) => {
    for (const option of ['home', 'siteurl']) await website.wp(`option update ${option} ${to}`);
  };
  const inOther = (query: string) =>
    run(
      `"$(command -v mariadb || command -v mysql)" --user=${login[1]} --password=${login[2]} --socket=${login[3]?.split(':')[1]} ${login[0]} --force -N 2>/dev/null; true`,
      query,
    );
  const writeLogin = () =>
    run(
      'mkdir -p ~/trellane-restore && cat >~/trellane-restore/database',
      [...login, website.siteFolder].join('\n'),
    );

  /** The backup with another receipt. */
  function backupWith(former: string, now: string) {
    const folder = website.backupWith('');
    const file = join(folder.slice(1, -1), RECEIPT);
    writeFileSync(file, readFileSync(file, 'utf8').replaceAll(former, now));
    return folder;
  }
  /** Of another website that Trellane knows, in a folder of the same path. */
  async function backupOfAnother() {
    const other = await website.cloud.database
      .selectFrom('websites')
      .select('id')
      .where('id', '!=', website.site.id)
      .executeTakeFirstOrThrow();
    return backupWith(website.site.id, other.id);
  }

  /** The settings lead into the other database, whose website has this address. */
  async function leadElsewhere(to: string) {
    await inOther(`DROP DATABASE ${login[0]}; CREATE DATABASE ${login[0]}`);
    const exported = await run('wp db export - 2>/dev/null');
    await inOther(exported.replace(/DEFINER=`[^`]*`@`[^`]*`|`harbor_bakery`\./g, ''));
    const sets = ['NAME', 'USER', 'PASSWORD', 'HOST'].map(
      (one, at) => `-e "s|'DB_${one}', *'[^']*'|'DB_${one}', '${login[at]}'|"`,
    );
    await run(`chmod u+w ../wp-config.php; sed -i ${sets.join(' ')} ../wp-config.php`);
    expect(await database()).toBe(login[0]);
    await setAddress(to);
  }

  beforeAll(async () => {
    website = await startWholeWebsite();
    home = await address();
    await run('cat >.htaccess', '# then');
    facts = await website.facts();
    await website.backUp(async () => 'Restored elsewhere.');
    await run('cp ../wp-config.php ../kept-config');
    const note = readFileSync(
      resolve(website.home, '../../home-gb12.hosting.example/database.txt'),
      'utf8',
    );
    login = [...note.matchAll(/^\w+: (.*)$/gm)].map(([, value = '']) => value);
  }, 600_000);
  beforeEach(async () => {
    await run('cp -f ../kept-config ../wp-config.php; rm -f ~/trellane-restore/database');
    await setAddress(home);
    await run('cat >.htaccess', '# now');
  }, 600_000);
  afterAll(() => website?.close());

  test('brings back a website that has another one’s settings, once the person says that it is its own', async () => {
    await website.wp('post create --post_title=Croissants --post_status=publish');
    await leadElsewhere(STAGING);
    await inOther("UPDATE wp_posts SET post_title = 'Another’s' WHERE post_title = 'Croissants'");
    // What is lost is in the database that comes back.
    expect((await website.runHere(COMPARE)).output).toContain('“Croissants”');
    // WordPress itself writes down there when it has looked for what is due.
    const other =
      "SHOW TABLES; CHECKSUM TABLE wp_posts; SELECT SUM(CRC32(CONCAT(option_name, option_value))) FROM wp_options WHERE option_name NOT REGEXP '^cron$|_transient_'";
    const before = await inOther(other);
    const refused = await website.bring({ guide });
    expect(refused).toMatchObject({ code: 1 });
    for (const named of [STAGING, login[0], home, 'harbor_bakery@', 'own=no'])
      expect(refused.output).toContain(named);
    // Trellane knows it by its folder, which may be another one’s by now.
    const ways: Record<string, string>[] = [{}, { own: 'no' }, { only: 'wp-login.php' }];
    for (const values of ways)
      expect(await website.bring(values)).toMatchObject({
        code: 1,
        output: expect.stringMatching(`${STAGING}.*Nothing was changed`),
      });
    // The login of that moment may open nothing any more.
    const then = readFileSync(join(website.home, 'kept-config'), 'utf8');
    const locked = then.replace(/('DB_PASSWORD', *')[^']*/, '$1former');
    const backup = backupWith(hashOf(then), hashOf(locked));
    writeFileSync(join(backup.slice(1, -1), 'website/wp-config.php'), locked);
    expect(await website.bring({ guide, backup, own: 'yes' })).toMatchObject({
      code: 1,
      output: expect.stringMatching(/settings of .*Write the login of its own database/),
    });

    expect(await website.bring({ guide, own: 'yes' })).toMatchObject({
      code: 0,
      output: expect.stringContaining(`${home} is as the backup has it.`),
    });
    expect(await database()).toBe('harbor_bakery');
    expect(await address()).toBe(home);
    expect(await website.facts()).toBe(facts);
    expect(await inOther(other)).toBe(before);
  }, 600_000);

  test('leaves a website the database to which it has moved, though the former one still answers', async () => {
    await leadElsewhere(home.replace('://', '://www.'));
    // An older receipt says no address.
    const backup = backupWith(`"address":"${home}",`, '');
    expect(await website.bring({ guide, backup })).toMatchObject({ code: 0 });
    expect(await database()).toBe(login[0]);
    expect(await address()).toBe(home);
    expect(await website.facts()).toBe(facts);
  }, 600_000);

  test('brings all of a website back whose folder has another name', async () => {
    const backup = backupWith(website.home, MOVED);
    expect(await website.bring({ guide, backup })).toMatchObject({
      code: 1,
      output: expect.stringContaining(`in ${MOVED}/`),
    });
    expect(await website.bring({ backup })).toMatchObject({ code: 0 });
    expect(await run('cat .htaccess')).toBe('# then');
    expect(await database()).toBe('harbor_bakery');
    expect(await website.facts()).toBe(facts);
  }, 600_000);

  test('names the address that a website has got since, and leads there again without harm to others', async () => {
    const [host = ''] = /[^/]+$/.exec(home) ?? [];
    const now = `https://${host}.org`;
    const texts = [
      [`See ${home}. Or ${home}/rolls`, `See ${now}. Or ${now}/rolls`],
      [`//${host}/bread.jpg`, `${now}/bread.jpg`],
      [`{"page":"https:\\/\\/${host}\\/cake"}`, `{"page":"https:\\/\\/${host}.org\\/cake"}`],
      ...[`${now}/others`, `https://old.${host}`, `/home/${host}/log`, `info@${host}`].map(
        (same) => [same, same],
      ),
    ] as [string, string][];
    const values = texts.map(
      ([text], at) => `('text-${at}', '${text.replaceAll('\\', '\\\\')}', 'no')`,
    );
    const backup = website.backupWith(
      `INSERT INTO wp_options (option_name, option_value, autoload) VALUES ${values};\n`,
    );
    await setAddress(now);
    // Nobody can ask the website itself.
    await run("sed -i '0,/;/s///' ../wp-config.php");
    const named = expect.stringMatching(new RegExp(`${now}\\b.*${home}\\b`));
    expect(await website.runHere(COMPARE, { backup })).toMatchObject({ output: named });
    const { code, output } = await website.bring({ backup });
    expect({ code, output }).toEqual({ code: 0, output: named });
    expect(await address()).toBe(home);
    const [command = ''] = /^wp search-replace .*$/m.exec(output) ?? [];
    await run(command);
    expect(await address()).toBe(now);
    const led = await Promise.all(texts.map((_, at) => run(`wp option get text-${at}`)));
    expect(led).toEqual(texts.map(([, text]) => text));
  }, 600_000);

  test('leads there also where the settings of the backup name its address', async () => {
    const now = `${home}.org`;
    const then = readFileSync(join(website.home, 'kept-config'), 'utf8');
    const fixed = then.replace('<?php', `<?php\ndefine( 'WP_HOME', '${home}' );`);
    const backup = backupWith(hashOf(then), hashOf(fixed));
    writeFileSync(join(backup.slice(1, -1), 'website/wp-config.php'), fixed);
    await setAddress(now);
    const { output } = await website.bring({ backup });
    expect(await address()).toBe(home);
    const [command = ''] = /^wp config set .*$/m.exec(output) ?? [];
    await run(command);
    expect([await address(), await run('wp option get siteurl')]).toEqual([now, now]);
  }, 600_000);

  test('comes to a new server with the login that is written down there', async () => {
    await inOther(`DROP DATABASE ${login[0]}; CREATE DATABASE ${login[0]}`);
    await writeLogin();
    const backup = backupWith(website.home, MOVED);
    expect(await website.bring({ guide, backup, own: 'yes' })).toMatchObject({ code: 0 });
    expect(await run('cat .htaccess')).toBe('# then');
    expect(await database()).toBe(login[0]);
    expect(await website.facts()).toBe(facts);
  }, 600_000);

  test('leaves a staging website its database, address and protections, in a folder of the same path', async () => {
    await leadElsewhere(STAGING);
    const tables = (await inOther("SHOW TABLES LIKE 'wp\\_%'")).split('\n');
    const renamed = tables.map((name) => `${name} TO stg_${name.slice(3)}`);
    await inOther(`DROP VIEW doubled; RENAME TABLE ${renamed}`);
    await run(`sed -i "s/= 'wp_'/= 'stg_'/" ../wp-config.php`);
    expect(await address()).toBe(STAGING);

    const { code, output } = await website.bring({ backup: await backupOfAnother() });
    expect(code).toBe(0);
    // What undo needs is no litter.
    expect(output).not.toContain('stg_');
    expect(await database()).toBe(login[0]);
    expect(await address()).toBe(STAGING);
    expect(await run('cat .htaccess')).toBe('# now');
    const [, undo = ''] = /(replaced-[\d-]+)\.$/.exec(output) ?? [];
    expect(await website.bring({ undo })).toMatchObject({
      code: 0,
      output: expect.stringContaining(`${STAGING} is as it was.`),
    });
    expect(await run('wp config get table_prefix')).toBe('stg_');
  }, 600_000);

  test('leaves them, too, to a copy of the whole server, whose login is the same', async () => {
    await setAddress(STAGING);
    expect(await website.bring({ backup: await backupOfAnother() })).toMatchObject({ code: 0 });
    expect(await address()).toBe(STAGING);
    expect(await run('cat .htaccess')).toBe('# now');
  }, 600_000);

  test('comes to no staging website of another server that works in the live database', async () => {
    expect(await website.bring({ backup: await backupOfAnother() })).toMatchObject({
      code: 1,
      output: expect.stringMatching(/has the database of the website in .* on another server/),
    });
  }, 600_000);

  test('brings WordPress back in a subfolder, to which the first page does not lead any more', async () => {
    await run(`mkdir wp && mv wp-admin wp-includes wp-*.php wp/ && mv ../wp-config.php ../contents wp/ && cp -r ../vendor wp/
sed -i "s|/wp-blog-header|/wp&|" index.php`);
    expect(await address()).toBe(home);
    const { backupDirectory } = await website.backUp(async () => 'Restored elsewhere.');
    const then = readFileSync(join(website.siteFolder, 'index.php'), 'utf8');
    await website.wp('post create --post_title=Croissants --post_status=publish');
    await run(
      'echo defaced >index.php; rm -r wp/contents/themes; echo planted >wp/contents/shell.php; mkdir -p wp/contents/mu-plugins; echo closed >wp/contents/mu-plugins/closed-on-request.php',
    );
    const changes = await website.runHere(COMPARE);
    expect(changes.output).toContain('now:  ./wp/contents/shell.php');
    expect(changes.output).toContain('“Croissants”');
    expect(await website.bring({ backup: `"${backupDirectory}"` })).toMatchObject({ code: 0 });
    expect(readFileSync(join(website.siteFolder, 'index.php'), 'utf8')).toBe(then);
    expect(await run('ls wp/contents')).toMatch(/^(?!.*shell).*themes/s);
    // That was the person's own wish.
    expect(await run('cat wp/contents/mu-plugins/closed-on-request.php')).toBe('closed');
  }, 600_000);
});
