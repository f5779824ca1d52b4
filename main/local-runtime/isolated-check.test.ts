import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  writeFileSync,
} from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { describe, expect, test } from 'vitest';
import { localPrograms } from '../local-app/index.ts';
import { verifyLocalWordPressHttp } from './index.ts';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'check-')));
execFileSync(process.execPath, ['scripts/local-app.mjs', join(home, 'Local.app')]);
const { wpCli, php: findPhp } = localPrograms(join(home, 'Local.app'));
const php = await findPhp();
const sandboxLauncher = resolve('stand-ins/sandbox/launcher.pl');
writeFileSync(join(home, 'diary'), 'words of the person');

const PAGE = `<?php echo '<!doctype html><title>Harbor Bakery</title>', str_repeat( 'bread ', 20 );`;
const LOGIN = `${PAGE} ?><form><input type="text" name="log"><input type='password' name='pwd'></form>`;

/** A prepared website, as far as its pages count. */
function website(pages: Record<string, string>) {
  const target = mkdtempSync(join(home, 'site-'));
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
      runtime: { php: php ?? '', wpCli },
      socket: join(home, 'no.sock'),
      samplePost,
      sandboxLauncher,
      signal: ending.signal,
      admit,
    });
  return { check, directory, ending };
}

const refusal = (stage: string) =>
  `The isolated Local ${stage}. Files and database are preserved; inspect the selected runtime and copied theme/plugins, then retry before activation.`;

describe.runIf(php)('a prepared website', () => {
  test('passes with its pages, also when they lead on within the website', async () => {
    const { check, directory } = website({
      'index.php': `<?php
        if ( '/' === $_SERVER['REQUEST_URI'] ) { header( 'Location: http://harbor-bakery.local/welcome/?a=b' ); exit; }
        if ( ! in_array( $_SERVER['REQUEST_URI'], array( '/welcome/?a=b', '/?p=7' ), true ) ) { http_response_code( 404 ); }
        ?>${PAGE}`,
    });
    expect(await check(undefined, 7)).toMatchObject({ state: 'verified', sample: true });
    expect(readdirSync(directory)).toEqual([]);
  });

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

  test('reaches nothing outside: no file, no program, no address', async () => {
    let calls = 0;
    const listener = createServer((socket) => {
      calls++;
      socket.destroy();
    }).listen(0, '127.0.0.1');
    await once(listener, 'listening');
    const { port } = listener.address() as AddressInfo;
    const { check } = website({
      'index.php': `<?php
        mysqli_report( MYSQLI_REPORT_OFF );
        @mysqli_connect( '127.0.0.1', 'root', '', '', ${port} );
        $reached = array_filter( array(
          @file_get_contents( '${home}/diary' ),
          @file_put_contents( __DIR__ . '/new.php', '<?php' ),
          @file_put_contents( get_included_files()[0], '<?php' ),
          @stream_socket_server( 'tcp://127.0.0.1:0' ),
          function_exists( 'exec' ) || function_exists( 'proc_open' ) || function_exists( 'mail' ),
        ) );
        $works = file_put_contents( getenv( 'TMPDIR' ) . '/new', 'text' );
        if ( $reached || ! $works ) { http_response_code( 500 + count( $reached ) ); }
        ?>${PAGE}`,
    });
    await expect(check()).resolves.toMatchObject({ home: true, login: true, sample: false });
    expect(calls).toBe(0);
    listener.close();
  });

  test('is given up as soon as access to it is gone, or the caller leaves', async () => {
    const slow = { 'index.php': `<?php sleep( 30 ); ?>${PAGE}` };
    const withdrawn = website(slow);
    const started = Date.now();
    const admit = async () => {
      if (Date.now() - started > 2_000) throw new Error('Access was withdrawn.');
    };
    await expect(withdrawn.check(admit)).rejects.toThrow(refusal('homepage check failed'));
    const left = website(slow);
    setTimeout(() => left.ending.abort(new Error('The caller has left.')), 1_000);
    await expect(left.check()).rejects.toThrow('The caller has left.');
    expect(existsSync(left.directory) && readdirSync(left.directory)).toEqual([]);
    expect(Date.now() - started).toBeLessThan(15_000);
  });
});
