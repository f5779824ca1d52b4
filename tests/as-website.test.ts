import { readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { hostingRequests } from '../shared/cloud/index.ts';
import { REAL_WEBSITE } from '../shared/example-websites.ts';
import { commandsOf, withValues } from './support/document-commands.ts';
import { done } from './support/real-website.ts';
import { hasWholeWebsite, startWholeWebsite, type WholeWebsite } from './support/way-back.ts';

const [update = ''] = commandsOf('system-skills/brightfen-project/update.md');
const INTERNET = resolve('stand-ins/website-server/php/internet.php');
const WP_CLI = resolve('stand-ins/website-server/php/wp.php');

describe.skipIf(!hasWholeWebsite)('commands on a website’s server', () => {
  let website: WholeWebsite;
  beforeAll(async () => {
    website = await startWholeWebsite();
  }, 600_000);
  afterAll(() => website?.close());

  /** Connects the website anew, as its hosting's settings do. */
  async function connect(phpBinary: string) {
    const { person, cloud, site, siteFolder } = website;
    const { id, connection } = await cloud.database
      .selectFrom('hostings')
      .innerJoin('websites', 'hosting_id', 'hostings.id')
      .select(['hostings.id', 'hostings.connection'])
      .where('websites.id', '=', site.id)
      .executeTakeFirstOrThrow();
    const { fingerprint = '' } = connection.ssh ?? {};
    return person.ask(hostingRequests.verifyWordPress, {
      org: site.workspace_id,
      hosting: id,
      body: { siteId: site.id, sitePath: siteFolder, phpBinary, fingerprint, trustServer: true },
    });
  }
  const nameBy = async (wp = 'wp', folder = '.') =>
    (await website.run(`cd ${folder} && ${wp} option get blogname`)).output.split('\n').at(-1);
  /** What a backup has of the database, from which the website has come back. */
  async function thereAndBack() {
    const { backupDirectory } = await website.backUp(async () => 'Restored elsewhere.');
    await website.run("wp option update blogname 'After the backup'");
    expect(await website.bring()).toMatchObject({
      code: 0,
      output: expect.stringContaining('is as the backup has it'),
    });
    const database = readFileSync(join(backupDirectory, 'database.sql'), 'utf8');
    return /'blogname','([^']*)'/.exec(database)?.[1];
  }

  test.each([
    ['the website has a PHP command', '#!/usr/bin/env php', 'fitting-php'],
    ['the first line of wp alone names one that can', '#!fitting-php', 'php'],
  ])(
    'work where plain PHP can’t load WordPress, and %s',
    async (_, first, php) => {
      const { programs } = website.server;
      const place = (file: string, ...lines: string[]) =>
        writeFileSync(join(programs, file), `${lines.join('\n')}\n`, { mode: 0o755 });
      const placed = (words: string) => words.replace('fitting', join(programs, 'fitting'));
      const usual = readFileSync(join(programs, 'wp'), 'utf8');
      place(
        'fitting-php',
        '#!/bin/sh',
        `exec /usr/bin/php -d auto_prepend_file='${INTERNET}' "$@"`,
      );
      place('php', '#!/bin/sh', 'exec /usr/bin/php -n "$@"');
      const version = `'cli' !== $argv[1] || die( "WP-CLI 2.12.0\n" );`;
      place('wp', placed(first), `<?php ${version} require '${WP_CLI}';`);
      expect((await website.run('cd ~ && php -m')).output).not.toContain('mysqli');

      expect(await connect(placed(php))).toEqual({ ok: true });
      await website.run(
        `sed -i 's/^Version: .*/Version: 2.3.0/' ../contents/plugins/simple-forms/simple-forms.php`,
      );
      expect(await website.run(withValues(update, { name: 'simple-forms' }))).toMatchObject({
        code: 0,
        output: expect.stringContaining('simple-forms has version 2.4.1, WordPress loads'),
      });
      expect(await thereAndBack()).toBe('Rye 🥯');
      expect(await nameBy()).toBe('Rye 🥯');
      place('wp', usual.trim());
      await website.run(`rm ${programs}/php`);
      expect(await connect('php')).toEqual({ ok: true });
    },
    600_000,
  );

  describe('whose settings go by the host', () => {
    const HOST = "( $_SERVER['HTTP_HOST'] ?? '' )";
    /** As PHP has it between single quotes. */
    const PASSWORD = 'say "5 # 4" \\\\s';
    let file: string;
    let usual: string;
    /** Opens a copy of the database, in which the website has another name. */
    let toCopy: string;
    const begin = (php: string) => writeFileSync(file, usual.replace('<?php', `<?php\n${php}`));
    beforeAll(async () => {
      file = join(website.home, 'wp-config.php');
      usual = readFileSync(file, 'utf8').replace(
        /^define\( '(DB_(?:NAME|USER|PASSWORD|HOST))'/gm,
        "defined( '$1' ) || define( '$1'",
      );
      const note = resolve(website.home, '../../home-gb12.hosting.example/database.txt');
      const login = [...readFileSync(note, 'utf8').matchAll(/^\w+: (.*)$/gm)];
      toCopy = ['NAME', 'USER', 'PASSWORD', 'HOST']
        .map((part, at) => `define( 'DB_${part}', '${login[at]?.[1]}' );`)
        .join(' ');
      const tables = `$(wp db query 'SHOW TABLES' --skip-column-names | grep ^wp_ | paste -sd ,)`;
      await done(website.run(`wp db export ../all.sql --tables="${tables}"`));
      begin(toCopy);
      await website.run('wp db import ../all.sql && wp option update blogname Copy');
    });
    const unless = (host: string) => `if ( '${host}' !== ${HOST} ) { ${toCopy} }`;
    const leadOn = (condition: string) =>
      `if ( ${condition} ) { header( 'Location: https://www.${REAL_WEBSITE}/' ); exit( 'Moved' ); }`;

    test.each([
      ['open its database', () => unless(REAL_WEBSITE)],
      [
        'lead to "www." before that',
        () => `${leadOn(`'${REAL_WEBSITE}' === ${HOST}`)} ${unless(`www.${REAL_WEBSITE}`)}`,
      ],
      ['lead on whoever has one', () => leadOn("isset( $_SERVER['HTTP_HOST'] )")],
    ])('reach the website where these %s', async (_, settings) => {
      begin(settings());
      expect([await nameBy(), await nameBy('wp', 'wp-includes')]).toEqual(['Rye 🥯', 'Rye 🥯']);
    });

    test('know the host to which the web server leads visitors', async () => {
      const moveTo = async (address: string) => {
        for (const settings of [toCopy, '']) {
          begin(settings);
          await done(website.run(`wp option update home ${address}`));
        }
      };
      await moveTo(`https://www.${REAL_WEBSITE}`);
      begin(unless(`www.${REAL_WEBSITE}`));
      expect(await nameBy()).toBe('Copy');
      expect(await connect('php')).toEqual({ ok: true });
      expect(await nameBy()).toBe('Rye 🥯');
      await moveTo(`https://${REAL_WEBSITE}`);
      expect(await connect('php')).toEqual({ ok: true });
    });

    test('open no live database from a copy, beside the website or below it', async () => {
      begin(unless(REAL_WEBSITE));
      await done(
        website.run(
          `cp -a .. ../../staging.example && cp -a . ../below && mv ../below new &&
            sed 's/__DIR__/dirname( __DIR__, 2 )/' ../wp-config.php >new/wp-config.php`,
        ),
      );
      for (const copy of ['../../staging.example/public_html', 'new'])
        expect([await nameBy('wp', copy), await nameBy(`wp --path=${copy}`)]).toEqual([
          'Copy',
          'Copy',
        ]);
      await done(website.run('rm -r new ../../staging.example'));
    });

    test('back up and bring back the live one, also of a network, whatever its password and its settings print', async () => {
      begin('');
      await done(
        website.run(
          'wp eval-file -',
          `<?php
          global $wpdb;
          $wpdb->query( $wpdb->prepare( 'SET PASSWORD = PASSWORD( %s )', '${PASSWORD}' ) );
          require_once ABSPATH . 'wp-admin/includes/upgrade.php';
          foreach ( $wpdb->tables( 'ms_global' ) as $name => $table ) { $wpdb->$name = $table; }
          install_network();
          populate_network( 1, '${REAL_WEBSITE}', 'hello@${REAL_WEBSITE}', 'Harbor', '/', false );`,
        ),
      );
      usual = usual.replace(/(?<='DB_PASSWORD', ').*(?=' )/, () => PASSWORD);
      begin(
        `echo 'Good morning', PHP_EOL; ${unless(REAL_WEBSITE)} define( 'MULTISITE', true ); define( 'SUBDOMAIN_INSTALL', false ); define( 'DOMAIN_CURRENT_SITE', '${REAL_WEBSITE}' ); define( 'PATH_CURRENT_SITE', '/' );`,
      );
      expect(await thereAndBack()).toBe('Rye 🥯');
      expect(await nameBy()).toBe('Rye 🥯');
      begin(toCopy);
      expect(await nameBy()).toBe('Copy');
    }, 600_000);
  });
});
