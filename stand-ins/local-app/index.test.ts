/*
 * Checks the app from outside, through its GraphQL port and its router, with real servers and a
 * throwaway home folder. The test adds a website, waits until its WordPress is served, closes the
 * app, edits a template and starts the app again on the same folder. What the second start knows
 * comes from the files of the first. Work goes on after an answer, so results that take time are
 * polled.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { freePort } from '../free-port.ts';
import { startLocalApp } from './index.ts';
import { dataPlaces, REQUESTS, type Request } from './interface.ts';

const root = fileURLToPath(new URL('../..', import.meta.url));
const wordpress = join(root, 'node_modules/.cache/wordpress');
const sources = join(root, 'stand-ins/local-app');
const canRun = existsSync('/usr/sbin/nginx') && existsSync(join(wordpress, 'wp-load.php'));

test.runIf(canRun)(
  'the Local app makes a blank WordPress, and serves it by its templates as they are at its start',
  async () => {
    // A socket's path has to be short.
    const home = mkdtempSync('/tmp/la-');
    onTestFinished(() => rmSync(home, { recursive: true }));
    const localApp = join(home, 'Local.app');
    execFileSync(process.execPath, [join(root, 'scripts/local-app.mjs'), localApp]);
    const port = await freePort();
    const start = () => startLocalApp({ home, localApp, wordpress, sources }, port);
    const ask = async (name: Request, variables?: object) => {
      // Read anew for each request, because every start of the app writes another token and port.
      const { port, authToken } = JSON.parse(readFileSync(dataPlaces(home).connection, 'utf8'));
      // REQUESTS leads from query text to short name; this looks up the text for a name.
      const query = Object.entries(REQUESTS).find(([, known]) => known === name)?.[0];
      const answer = await fetch(`http://127.0.0.1:${port}/graphql`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${authToken}` },
        body: JSON.stringify({ query, variables }),
      });
      return answer.json();
    };
    const page = (path: string) =>
      new Promise<string>((resolve, reject) => {
        // The router picks the website by the host header, so no name has to be resolved.
        request({ port, path, headers: { host: 'bakery.local' }, agent: false }, (answer) =>
          resolve(text(answer)),
        )
          .on('error', reject)
          .end();
      }).catch((error: Error) => error.message);
    // A refused connection becomes text too, so polling goes on while the router restarts.
    const statuses = async () => {
      const { data } = await ask('sites');
      return data.sites.map(({ status }: { status: string }) => status);
    };

    let app = await start();
    const path = join(home, 'Local Sites/bakery');
    const input = {
      name: 'bakery',
      domain: 'bakery.local',
      path,
      environment: 'preferred',
      wpAdminUsername: 'owner',
      wpAdminPassword: 'a-long-one',
      wpAdminEmail: 'owner@local.invalid',
      goToSite: false,
    };
    const { data } = await ask('addSite', { input });
    expect(await ask('addSite', { input })).toHaveProperty('errors');
    // The job pauses 1.5 seconds before it lays out files, so this state can still be seen.
    expect(await statuses()).toEqual(['adding']);
    await expect
      .poll(() => ask('job', data.addSite))
      .toMatchObject({
        data: { job: { status: 'successful' } },
      });
    await expect.poll(() => page('/')).toContain('<title>bakery</title>');

    await app.close();
    expect(await page('/')).toContain('ECONNREFUSED');
    // The pool's value overrides the 256M of php.ini, so 77M proves that the edited template was
    // used.
    appendFileSync(
      join(path, 'conf/php/php-fpm.d/www.conf.hbs'),
      'php_value[memory_limit] = 77M\n',
    );
    app = await start();
    // Vitest runs these hooks in reverse order: the app closes before its home folder is deleted.
    onTestFinished(() => app.close());
    expect(await statuses()).toEqual(['starting']);
    const [{ id }] = (await ask('sites')).data.sites;
    // A website that is still starting counts as busy, so stopping it is refused.
    expect(await ask('stopSite', { id })).toHaveProperty('errors');
    await expect.poll(statuses).toEqual(['running']);
    appendFileSync(join(path, 'app/public/memory.php'), "<?= ini_get( 'memory_limit' );");
    await expect.poll(() => page('/memory.php')).toBe('77M');
  },
);
