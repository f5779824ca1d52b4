import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { OWN_PAGE, serveOwnPage } from './own-page.ts';

type Serve = (request: { url: string }) => Promise<Response>;
const shell = vi.hoisted(() => ({ handle: vi.fn<(scheme: string, serve: Serve) => void>() }));
vi.mock('electron', () => ({ protocol: shell }));

test('the page gets what belongs to it, and no other file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'page-'));
  mkdirSync(join(folder, 'page/assets'), { recursive: true });
  for (const name of ['page/index.html', 'page/assets/index-a_1.js', 'page/notes.txt', 'secret.js'])
    writeFileSync(join(folder, name), name);
  serveOwnPage(join(folder, 'page'), async () => {});
  const serve = shell.handle.mock.lastCall?.[1] as Serve;
  const statusOf = async (path: string) =>
    (await serve({ url: new URL(path, OWN_PAGE).href })).status;
  expect(await (await serve({ url: `${OWN_PAGE}?x=1#/home` })).text()).toBe('page/index.html');
  expect(await statusOf('assets/index-a_1.js')).toBe(200);
  for (const path of [
    '../secret.js',
    '..%2fsecret.js',
    '..\\secret.js',
    '%2e%2e/secret.js',
    'notes.txt',
  ])
    expect(await statusOf(path), path).toBe(404);
});
