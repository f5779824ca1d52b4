import { execFile, execFileSync } from 'node:child_process';
import { cpSync, mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { beforeAll, describe, expect, test } from 'vitest';
import { composeDesktopPlatform } from '../main/platform/index.ts';
import { copySiteSnapshot, type SiteCopyReceipt } from '../main/website-copies/index.ts';
import { startDatabase } from '../stand-ins/website-server/database.ts';
import {
  connectWebsite,
  installedWordPress,
  PHP,
  websiteTemplate,
} from '../stand-ins/website-server/wordpress.ts';
import { canHide } from './support/ai-tools.ts';

const files = installedWordPress(resolve());
const place = mkdtempSync(join(tmpdir(), 'previews-'));
const unused = { prepare: async () => '' };
const native = composeDesktopPlatform(
  'darwin',
  { sealedCore: unused, windowsCore: unused },
  {
    sandboxLauncher: resolve('stand-ins/sandbox/launcher.pl'),
    localApp: join(place, 'Local.app'),
  },
).siteCopyNative;

const leftBehind = () => readdirSync('/tmp').filter((name) => /^trellane-(wp|db)-/.test(name));

describe.skipIf(!files || !canHide)('a saved copy of a real website', () => {
  let receipt: SiteCopyReceipt;
  beforeAll(async () => {
    if (!files) return;
    execFileSync(process.execPath, ['scripts/local-app.mjs', join(place, 'Local.app')]);
    const template = await websiteTemplate({
      ...files,
      sources: resolve('stand-ins/website-server'),
    });
    receipt = await copyOf(template);
  });

  test('is shown as a website that reaches nobody, and leaves nothing behind', async () => {
    const before = leftBehind();
    const [runtime, php] = [await native.runtime(), await native.php()];
    if (!runtime || !php) throw new Error('The programs are missing.');
    const { signal } = new AbortController();
    const preview = await native.startPreview({ receipt, runtime, php, signal });
    const page = async (path: string) => {
      const answer = await fetch(preview.url + path, { redirect: 'manual' });
      return { status: answer.status, text: await answer.text() };
    };
    const home = await page('/');
    expect(home.text).toContain('Harbor Bakery');
    expect(home.text).toContain(`${preview.url}/`);
    expect(home.text).not.toContain('harbor-bakery.example');
    expect(await page('/wp-includes/css/dashicons.min.css')).toMatchObject({ status: 200 });
    expect(await page('/wp-config.php')).toMatchObject({ status: 404 });
    expect(await page('/.htaccess')).toMatchObject({ status: 404, text: '' });
    expect(preview.alive()).toBe(true);

    const [, server] =
      new RegExp(`^ *(\\d+) \\S*/php .* -S ${new URL(preview.url).host} `, 'm').exec(
        execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }),
      ) ?? [];
    process.kill(Number(server));
    await expect.poll(preview.alive).toBe(false);
    await preview.stop();
    expect(leftBehind()).toEqual(before);
  });
});

async function copyOf(template: string): Promise<SiteCopyReceipt> {
  const made = join(place, 'made');
  cpSync(template, made, { recursive: true });
  const website = join(made, 'website');
  const folder = join(made, 'database');
  const database = await startDatabase({ folder, place: mkdtempSync('/tmp/previews-db-') });
  connectWebsite(website, database.socket);
  const wp = resolve('stand-ins/website-server/php/wp.php');
  const { stdout: dump } = await promisify(execFile)(PHP, [wp, 'db', 'export', '-'], {
    cwd: website,
    encoding: 'buffer',
    maxBuffer: 100 * 1024 * 1024,
  });
  await database.close();
  const paths = readdirSync(website, { recursive: true, encoding: 'utf8' }).filter((path) =>
    statSync(join(website, path)).isFile(),
  );
  async function* contents() {
    for (const path of paths) yield { path, bytes: readFileSync(join(website, path)) };
  }
  return copySiteSnapshot({
    root: join(place, 'copy'),
    scope: {
      accountId: 'ann',
      orgId: 'org',
      siteId: 'bakery',
      environment: 'production',
      sourceId: 'source',
      sourceRevision: '1',
    },
    openSnapshot: async () => ({
      snapshotId: 'snapshot',
      revision: '1',
      files: contents(),
      database: () => dump,
      currentRevision: async () => '1',
      close() {},
    }),
    preflight: async () => {},
    verifyDatabase: async () => 'The preview does that.',
  });
}
