import { execFile, execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { createRestoreCheck } from '../main/copies/database/index.ts';
import type { SiteCopyReceipt } from '../main/copies/jobs/index.ts';
import { createCopyPreviews } from '../main/copies/preview/index.ts';
import {
  type LocalPreparationAction,
  type LocalPreparationRequest,
  localAuthority,
  localPrograms,
  preparedFolder,
} from '../main/local/app/index.ts';
import { preparation } from '../main/local/preparation/test-copy.ts';
import { macosLocalWordPress } from '../main/local/websites/index.ts';
import { freePort } from '../stand-ins/free-port.ts';
import { startLocalApp } from '../stand-ins/local-app/index.ts';

const run = promisify(execFile);
const wordpress = resolve('node_modules/.cache/wordpress');
const canRun = existsSync('/usr/sbin/nginx') && existsSync(join(wordpress, 'wp-load.php'));

/** What a page for visitors is made of. */
const NEEDED = /^(?!wp-admin\/(?!includes)).*\.php$|^wp-content\/themes\/.*\./;

/** As plugins for several languages do, which have a front page in each. */
const LANGUAGES = `<?php add_filter( 'redirect_canonical', function ( $to ) {
  return is_front_page() ? home_url( '/' ) : $to;
} );`;

/** As many themes do that keep their fonts by themselves, and write them by what WordPress has for that. */
const FONTS = `<?php add_action( 'template_redirect', function () {
  $styles = wp_remote_get( 'https://fonts.googleapis.com/css2?family=Rye' );
  wp_remote_retrieve_body( $styles ) || wp_die( 'There is no style.' );
  require_once ABSPATH . 'wp-admin/includes/file.php';
  WP_Filesystem();
  $GLOBALS['wp_filesystem']->mkdir( WP_CONTENT_DIR . '/fonts' );
} );`;

/** As plugins do that compare addresses, send whoever comes without https there, and mails by PHP itself. */
const ADDRESSES = `<?php add_action( 'template_redirect', function () {
  if ( ! is_ssl() ) { wp_redirect( "https://{$_SERVER['HTTP_HOST']}{$_SERVER['REQUEST_URI']}" ); exit; }
  $asked = ( is_ssl() ? 'https' : 'http' ) . "://{$_SERVER['HTTP_HOST']}/";
  0 === strpos( home_url( '/' ), $asked ) || wp_die( 'This is another page.' );
  mail( 'june@mail.example', 'Rye', 'Is there any?' ) || wp_die( 'It is not sent.' );
  setcookie( 'oven', 'rye', 0, '/', '', is_ssl() );
  foreach ( $_FILES as $sent ) {
    require_once ABSPATH . 'wp-admin/includes/file.php';
    exit( wp_handle_upload( $sent )['error'] );
  }
} );`;

/** A person's Local app, and what our app does in it for one website. */
async function computer() {
  // A socket's path has to be short.
  const home = mkdtempSync('/tmp/lw-');
  onTestFinished(() => rmSync(home, { recursive: true }));
  const localApp = join(home, 'Local.app');
  execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);
  const routerPort = await freePort();
  const sources = resolve('stand-ins/local-app');
  const local = await startLocalApp({ home, localApp, wordpress, sources }, routerPort);
  onTestFinished(() => local.close());
  const sandboxLauncher = resolve('stand-ins/sandbox/launcher.pl');
  const websites = macosLocalWordPress({ home, localApp, sandboxLauncher, routerPort });
  onTestFinished(() => websites.stop());

  const order: Omit<LocalPreparationRequest, 'action'> = {
    root: join(home, 'records'),
    userId: 'ann',
    orgId: 'org',
    setupId: 'setup',
    website: { id: 'bakery', url: 'https://bakery.example' },
  };
  const { signal } = new AbortController();
  const admit = async () => {};
  return {
    order,
    websites,
    async preview(receipt: SiteCopyReceipt) {
      const { wpCli, ...programs } = localPrograms(localApp);
      const [runtime, php] = [await programs.database(), await programs.php()];
      if (!runtime || !php) throw new Error('The Local app has no programs.');
      const verifyDatabase = createRestoreCheck(sandboxLauncher);
      const open = createCopyPreviews({ sandboxLauncher, wpCli, verifyDatabase });
      const shown = await open({ receipt, runtime, php, signal });
      onTestFinished(() => shown.stop());
      return (await run('curl', ['-s', shown.url])).stdout;
    },
    take: (action: LocalPreparationAction) =>
      websites.provision({ ...order, action }, signal, admit, admit),
    runs: () => websites.running(localAuthority(order)),
    /** With its headers. */
    page: async (host: string, ...sent: string[]) =>
      (
        await run('curl', [
          '-si',
          '-H',
          `Host: ${host}`,
          ...sent,
          `http://127.0.0.1:${routerPort}/`,
        ])
      ).stdout,
  };
}

test.runIf(canRun)(
  'a local WordPress runs with a person’s own settings, as long as it loads the guard',
  async () => {
    const { order, websites, take, runs, page, preview } = await computer();
    await expect
      .poll(async () => (await take('create')).state, { timeout: 200_000 })
      .toBe('created');
    const { runtime, site } = await take('environment');
    if (!runtime || !site) throw new Error('The Local app has made no website.');
    const { wordpress: live, environment: env } = runtime;
    const wp = (cwd: string, ...args: string[]) =>
      run(runtime.php, [runtime.wpCli, ...args], { cwd, env });

    // What the Local app has made stands for the live website.
    await wp(live, 'option', 'update', 'show_on_front', 'page');
    await wp(live, 'option', 'update', 'page_on_front', '2');
    const files = readdirSync(live, { recursive: true, encoding: 'utf8' }).filter((name) =>
      NEEDED.test(name),
    );
    const { copy, folder } = await preparation({
      files: {
        ...Object.fromEntries(files.map((name) => [name, readFileSync(join(live, name), 'utf8')])),
        'wp-content/mu-plugins/languages.php': LANGUAGES,
        'wp-content/mu-plugins/fonts.php': FONTS,
        'wp-content/mu-plugins/addresses.php': ADDRESSES,
      },
      database: (await wp(live, 'db', 'export', '-')).stdout,
    });
    onTestFinished(() => rmSync(folder, { recursive: true }));
    expect(await preview(copy)).toMatch(/href="http:\/\/127\.0\.0\.1:\d+\//);
    order.copy = copy;
    await take('prepare-files');
    await take('prepare-database');
    expect(await take('verify')).toMatchObject({ http: { home: true, login: true } });
    expect(await take('start-runtime')).toMatchObject({ localRuntime: { state: 'running' } });
    delete order.copy;

    const { host } = new URL(site.url);
    const front = await page(host);
    expect(front).toMatch(/^Set-Cookie: oven=rye; path=\/\r$/im);
    expect(front).not.toContain(`https://${host}`);
    // It can keep no files, and says so beside forms' fields and to whoever adds pictures.
    const sentence = 'This is a copy on your computer, and it keeps no new files.';
    expect(front).toContain(sentence);
    expect(await page(host, '-F', 'menu=@package.json')).toMatch(`\r\n\r\n${sentence}`);

    const settings = join(preparedFolder(site.path), 'wp-config.php');
    const own = readFileSync(settings, 'utf8');
    const write = (text: string) => writeFileSync(settings, text);
    const withLine = (line: string) => own.replace('<?php', `<?php\n${line}`);
    // As a live server's settings are, with a person's own line, and with a line break before them, which PHP sends at once.
    write(
      `\n${withLine("define( 'WP_DEBUG_LOG', true );").replace(/define\( 'WP_(HOME|SITEURL)'.*\n/g, '')}`,
    );
    expect(runs()).toBe(false);
    expect(await take('resume-runtime')).toMatchObject({ localRuntime: { state: 'running' } });
    expect(runs()).toBe(true);
    expect(await page(host)).toContain(`href="http://${host}/`);
    // An agent's terminal hears nothing of the guard, also where the settings have written something before it.
    expect((await wp(join(settings, '..'), 'option', 'get', 'home')).stderr).toBe('');
    // Its mails go nowhere, and its forms thank whoever tries them.
    const sends = `echo (int) wp_mail( 'june@mail.example', 'Rye', 'Is there any?' );`;
    expect((await wp(join(settings, '..'), 'eval', sends)).stdout.trim()).toBe('1');

    const unguarded = "define( 'WPMU_PLUGIN_DIR', __DIR__ . '/own-plugins' );";
    const refused = { state: 'attention', note: expect.stringContaining('Let WPMU_PLUGIN_DIR') };
    write(withLine(unguarded));
    for (const isShown of [true, false]) {
      expect(await take('resume-runtime')).toMatchObject(refused);
      // Its server has ended, and at the next start the Local app gets its address back.
      expect(await websites.isLeft(settings.replace('.php', '/'))).toBe(isShown);
    }
    write(withLine('not PHP'));
    expect(await take('resume-runtime')).toMatchObject({
      state: 'attention',
      note: expect.stringContaining('inspect wp-config.php'),
    });
  },
);
