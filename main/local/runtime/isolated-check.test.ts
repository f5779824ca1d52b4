/*
 * Runs the isolated check against small PHP websites written to temporary folders, with a real PHP
 * server in its sandbox. Each test overrides some pages of a website that would pass, then looks
 * at the result or the refusal. Several also look into the private folder, which has to be empty
 * again however the check ended.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { verifyLocalWordPressHttp } from './index.ts';
import { GUARD_SIGN } from './page.ts';
import { curiousPage, homeWithLocalApp, LOGIN, PAGE } from './test-website.ts';

const { home, runtime, sandboxLauncher } = await homeWithLocalApp();

/** A prepared website, as far as its pages count. */
function website(pages: Record<string, string>) {
  const target = mkdtempSync(join(home, 'site-'));
  // Later entries win, so a test names just the pages that differ.
  const files = { 'index.php': PAGE, 'wp-login.php': LOGIN, ...pages };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(target, name), text);
  const directory = join(target, 'private');
  mkdirSync(directory);
  const ending = new AbortController();
  const check = (admit = async () => {}, samplePost?: number) =>
    verifyLocalWordPressHttp({
      target,
      directory,
      url: 'http://harbor-bakery.local',
      runtime,
      socket: join(home, 'no.sock'),
      samplePost,
      sandboxLauncher,
      signal: ending.signal,
      admit,
    });
  return { check, directory, ending };
}

/**
 * The full sentence, with the stage and, where a page had answered, its HTTP status.
 */
const refusal = (stage: string) =>
  `The isolated Local ${stage}. Files and database are preserved; inspect the selected runtime and copied theme/plugins, then retry before activation.`;

// Left out on a computer where no PHP was found.
describe.runIf(runtime.php)('a prepared website', () => {
  test('passes with its pages, also when they lead on within the website', async () => {
    // The homepage leads to /welcome/?a=b and the sample is asked for as /?p=7; any other address
    // gets a 404, so the check passes only if redirects keep their query.
    const { check, directory } = website({
      'index.php': `<?php
        if ( '/' === $_SERVER['REQUEST_URI'] ) { header( 'Location: http://harbor-bakery.local/welcome/?a=b' ); exit; }
        if ( ! in_array( $_SERVER['REQUEST_URI'], array( '/welcome/?a=b', '/?p=7' ), true ) ) { http_response_code( 404 ); }
        ?>${PAGE}`,
    });
    expect(await check(undefined, 7)).toMatchObject({ state: 'verified', sample: true });
    expect(readdirSync(directory)).toEqual([]);
  });

  // Status 200 is not enough: an error text, a JSON content type or a login page without its form
  // fails as well. The redirect cases, to another origin and to itself without end, name no status
  // here.
  test.each([
    ['homepage check failed (HTTP 500)', { 'index.php': '<?php http_response_code( 500 );' }],
    [
      'homepage check failed (HTTP 200)',
      { 'index.php': `${PAGE} echo 'There has been a critical error on this website.';` },
    ],
    [
      'homepage check failed (HTTP 200)',
      { 'index.php': `<?php header( 'Content-Type: application/json' ); ?>${PAGE}` },
    ],
    [
      'homepage check failed',
      { 'index.php': `<?php header( 'Location: https://harbor-bakery.example/' );` },
    ],
    ['homepage check failed', { 'index.php': `<?php header( 'Location: /' );` }],
    ['login page check failed (HTTP 200)', { 'wp-login.php': PAGE }],
  ])('says that its %s', async (reason, pages) => {
    const { check, directory } = website(pages);
    await expect(check()).rejects.toThrow(refusal(reason));
    expect(readdirSync(directory)).toEqual([]);
  });

  test('passes with many warnings before its guard', async () => {
    // Puts 6,000 characters before the login page, so the guard's sign can't be expected near the
    // start.
    const { check } = website({ 'wp-login.php': `${'Deprecated: '.repeat(500)}${LOGIN}` });
    expect(await check()).toMatchObject({ login: true });
  });

  test('does not pass without its guard', async () => {
    const { check } = website({ 'wp-login.php': LOGIN.replace(GUARD_SIGN, '') });
    // This failure keeps its own message instead of the sentence about the stage.
    await expect(check()).rejects.toThrow('WordPress doesn’t load wp-content/mu-plugins.');
  });

  test('reaches nothing outside: no file, no program, no address', async () => {
    let calls = 0;
    const listener = createServer((socket) => {
      calls++;
      socket.destroy();
    }).listen(0, '127.0.0.1');
    await once(listener, 'listening');
    const { port } = listener.address() as AddressInfo;
    // The page is told of a folder and of a port where somebody listens; the check still has to
    // pass, and the listener must not be called.
    const { check } = website({
      'index.php': curiousPage(home, port),
    });
    await expect(check()).resolves.toMatchObject({ home: true, login: true, sample: false });
    expect(calls).toBe(0);
    listener.close();
  });

  test('is given up as soon as access to it is gone, or the caller leaves', async () => {
    // The page leaves a file as a sign that it is being served, then sleeps far longer than the
    // check may last.
    const slow = {
      'index.php': `<?php touch( sys_get_temp_dir() . '/asked' ); sleep( 200 ); ?>${PAGE}`,
    };
    const isAsked = (directory: string) =>
      readdirSync(directory, { recursive: true }).some((name) => /asked$/.test(`${name}`));
    const started = Date.now();
    const withdrawn = website(slow);
    const admit = async () => {
      if (isAsked(withdrawn.directory)) throw new Error('Access was withdrawn.');
    };
    // A withdrawn right is reported as a failure of the current stage, whereas a caller who leaves
    // gets their own reason back.
    await expect(withdrawn.check(admit)).rejects.toThrow(refusal('homepage check failed'));
    const left = website(slow);
    // Expected before the abort, so that the rejection has a handler when it comes.
    const refused = expect(left.check()).rejects.toThrow('The caller has left.');
    await expect.poll(() => isAsked(left.directory)).toBe(true);
    left.ending.abort(new Error('The caller has left.'));
    await refused;
    expect(existsSync(left.directory) && readdirSync(left.directory)).toEqual([]);
    // Both endings together take less than the check's own limit of 60 seconds, so it wasn't the
    // limit that ended them.
    expect(Date.now() - started).toBeLessThan(50_000);
  });
});
