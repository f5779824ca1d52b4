import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { SiteCopyRequest, SiteCopyView } from '../shared/bridge/index.ts';
import { installedWordPress } from '../stand-ins/website-server/index.ts';
import { canHide } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { startSignedIn } from './support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const files = installedWordPress(resolve());
const localApp = join(mkdtempSync(join(tmpdir(), 'local-')), 'Local.app');
const leftBehind = () => readdirSync('/tmp').filter((name) => /^trellane-(wp|db)-/.test(name));

describe.skipIf(!files || !canHide || !hasSshServer)('a website on a local route', () => {
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let example: Awaited<ReturnType<typeof serveExampleWebsites>>;
  let place: { orgId: string; siteId: string };
  beforeAll(async () => {
    execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);
    started = await startSignedIn({
      ...startedOnce,
      TRELLANE_LOCAL_APP: localApp,
      TRELLANE_SANDBOX_LAUNCHER: resolve('stand-ins/sandbox/launcher.pl'),
    });
    const { database } = started.cloud;
    example = await serveExampleWebsites(started.cloud);
    if (!files || !(await example.startRealWebsite(files))) throw new Error('No real website.');
    const site = await database
      .selectFrom('websites')
      .select(['id', 'workspace_id'])
      .where('name', '=', 'Harbor Bakery')
      .executeTakeFirstOrThrow();
    place = { orgId: site.workspace_id, siteId: site.id };
    const delivery = { mode: 'local-first', stagingSiteId: null, instructions: '' } as const;
    await database
      .insertInto('workflow_settings')
      .values({ site_id: site.id, delivery: JSON.stringify(delivery) })
      .onConflict((conflict) =>
        conflict.column('site_id').doUpdateSet({ delivery: JSON.stringify(delivery) }),
      )
      .execute();
  });
  afterAll(async () => {
    await started?.stop();
    await example?.close();
  });

  const copy = (action: SiteCopyRequest['action']): Promise<SiteCopyView> =>
    started.app.page.evaluate(
      (request) =>
        (
          window as never as { trellane: { siteCopy(asked: object): Promise<SiteCopyView> } }
        ).trellane.siteCopy(request),
      { ...place, action },
    );

  test('is copied, and its copy opens in a window of its own', async () => {
    const before = leftBehind();
    const website = join(example.home, 'harborbakery.example/public_html');
    // Its settings name another address than its database, and its pages show by which they know it.
    const live = 'https://harborbakery.example';
    const change = `require 'wp-load.php'; update_option( 'blogdescription', '${live}/oven' );
      foreach ( array( 'home', 'siteurl' ) as $name ) { update_option( $name, 'https://before.example' ); }`;
    execFileSync('php', ['-r', change], { cwd: website });
    const settings = join(website, 'wp-config.php');
    const text = readFileSync(settings, 'utf8');
    writeFileSync(settings, text.replace('<?php', `<?php define( 'WP_HOME', '${live}' );`));
    // Of a host whose cache server nobody reaches from here.
    writeFileSync(
      join(website, 'wp-content/object-cache.php'),
      '<?php exit( "There is no cache server." );',
    );
    // Its homepage leads to a language, and everybody to https.
    const plugins = join(website, 'wp-content/mu-plugins');
    mkdirSync(plugins, { recursive: true });
    writeFileSync(
      join(plugins, 'ways.php'),
      `<?php add_action( 'template_redirect', function () {
        if ( ! is_ssl() ) { wp_redirect( 'https://' . $_SERVER['HTTP_HOST'] . $_SERVER['REQUEST_URI'] ); exit; }
        if ( '/' === $_SERVER['REQUEST_URI'] ) { wp_redirect( home_url( '/?lang=en' ) ); exit; }
      } );`,
    );
    await copy('start');
    const patience = { timeout: 110_000, interval: 1000 };
    await expect.poll(async () => (await copy('status')).job?.state, patience).toBe('complete');
    await copy('prepare-local');
    await expect.poll(async () => (await copy('status')).local?.state, patience).toBe('ready');
    const { local } = await copy('open-local');

    const partitions = join(started.app.profile, 'partitions');
    const [partition = ''] = readdirSync(partitions);
    const [port] = readFileSync(join(partitions, partition, 'DevToolsActivePort'), 'utf8').split(
      '\n',
    );
    const window = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const [page] = window.contexts()[0]?.pages() ?? [];
    expect(page?.url()).toBe(`${local?.url}/?lang=en`);
    expect(await page?.getByRole('link', { name: 'Harbor Bakery' }).count()).toBeGreaterThan(0);
    expect(await page?.getByText(`${local?.url}/oven`).count()).toBe(1);
    await window.close();
    const answer = async (path: string) => {
      const { status, headers } = await fetch(local?.url + path, { redirect: 'manual' });
      return [status, headers.get('content-type')?.split(';')[0]];
    };
    expect(await answer('/wp-includes/css/dashicons.min.css')).toEqual([200, 'text/css']);
    expect(await answer('/.htaccess')).toEqual([404, 'text/html']);
    expect(await answer('/wp-config.php')).toEqual([404, 'text/html']);
    for (const path of ['/wp-login.php', '/wp-admin/'])
      expect(await (await fetch(local?.url + path)).text()).toContain('sign-in and administration');

    const servers = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' });
    const [, server] =
      new RegExp(`^ *(\\d+) \\S*/php .* -S ${new URL(local?.url ?? '').host} `, 'm').exec(
        servers,
      ) ?? [];
    const used = leftBehind().filter((name) => !before.includes(name));
    expect(used).not.toEqual([]);
    process.kill(Number(server));
    await expect.poll(async () => (await copy('status')).local?.state).toBe('failed');
    // Those of journeys beside this one go, too.
    const remaining = () => leftBehind().filter((name) => used.includes(name));
    await expect.poll(remaining).toEqual([]);
  });
});
