import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Hono } from 'hono';
import { afterEach, expect, test, vi } from 'vitest';
import { webBuild } from './web-build.ts';

afterEach(() => void vi.useRealTimers());

const DAY = 24 * 60 * 60_000;
const kept = mkdtempSync(join(tmpdir(), 'pages-'));

/** A version of the window whose page asks for one file. */
function serve(name: string) {
  const folder = mkdtempSync(join(tmpdir(), 'web-'));
  mkdirSync(join(folder, 'assets'));
  writeFileSync(join(folder, 'index.html'), `<head></head>${name}`);
  writeFileSync(join(folder, 'assets', name), 'export {};');
  const app = new Hono();
  webBuild(folder, kept)(app);
  return app;
}

test('the next version has the files of a page that was opened before, but not those of years ago', async () => {
  const start = Date.now();
  vi.useFakeTimers({ toFake: ['Date'] });
  serve('oldest.js');
  const former = serve('former.js');
  vi.setSystemTime(start + 40 * DAY);
  expect(await (await former.request('/')).text()).toContain('former.js');
  vi.setSystemTime(start + 60 * DAY);
  const next = serve('next.js');
  const answers = ['former.js', 'next.js', 'oldest.js'].map((name) =>
    next.request(`/assets/${name}`),
  );
  expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([200, 200, 404]);
});

test('a link to an unknown page is answered with the page, a file or request that is not there is not', async () => {
  const app = serve('page.js');
  const ask = async (path: string, destination: string) => {
    const answer = await app.request(path, { headers: { 'sec-fetch-dest': destination } });
    return [answer.status, (await answer.text()).includes('page.js')];
  };
  expect(await ask('/websites/old', 'document')).toEqual([404, true]);
  expect(await ask('/assets/old.js', 'script')).toEqual([404, false]);
  expect(await ask('/api/old', 'document')).toEqual([404, false]);
});
