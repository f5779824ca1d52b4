/*
 * Starts PHP's own web server on a prepared WordPress folder inside a sandbox, asks it for the
 * homepage, the login page and perhaps a sample post, and reports success only if all of them
 * pass. The server, its router script and its writable folder live in a keeper's folder that is
 * ended with the work. One chain of signals joins the caller, the time limit and the right to go
 * on, and a shared progress record lets a failure name the stage it happened in.
 */
import { randomBytes } from 'node:crypto';
import { mkdir, realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type KeptProgram, startKeeper } from '../../base/keeper/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import {
  containedEnvironment,
  disabledPhpFunctions,
  freePort,
  localWordPressSandbox,
  phpLiteral,
  phpSettings,
} from '../../copies/contained-php/index.ts';
import {
  type Admit,
  LocalPreparationError,
  type LocalPreparationResult,
  type LocalRuntimeEnvironment,
} from '../app/index.ts';
import { whileAdmitted } from './admitted.ts';
import { checkLoginPage, UnguardedWebsite, wordPressPage } from './page.ts';

interface IsolatedCheck {
  /** The prepared WordPress folder, which nobody serves yet. */
  target: string;
  /** A private folder, in which the check makes one of its own for a while. */
  directory: string;
  /** The origin of the website's address in the Local app. */
  url: string;
  runtime: Pick<LocalRuntimeEnvironment, 'php' | 'wpCli'>;
  /**
   * Goes into the sandbox policy as the socket of the database.
   */
  socket: string;
  /** A published post or page. */
  samplePost?: number;
  sandboxLauncher: string;
  signal: AbortSignal;
  admit: Admit;
}

type Stage = 'runtime startup' | 'homepage' | 'login page' | 'published sample page';

/** Proves that a prepared copy works as a website, in a closed server that answers only this check. */
export async function verifyLocalWordPressHttp(
  check: IsolatedCheck,
): Promise<NonNullable<LocalPreparationResult['http']>> {
  const { signal, admit, samplePost } = check;
  const progress: { stage: Stage; status: number } = { stage: 'runtime startup', status: 0 };
  // Clears the status too, so that a failure never shows the answer of an earlier page.
  const enter = (stage: Stage) => Object.assign(progress, { stage, status: 0 });
  try {
    // The repeated check asks for the first time after a second, so the right is settled here
    // before anything starts.
    await admit();
    signal.throwIfAborted();
    // Each layer adds a reason to stop: limit fires for the caller or after 60 seconds, and ending
    // also when the right is withdrawn.
    return await withTimeLimit(60_000, signal, (limit) =>
      whileAdmitted(admit, limit, (ending) =>
        withServer({ ...check, signal: ending }, async ({ port, token, program }) => {
          const source = {
            origin: new URL(check.url).origin,
            port,
            token,
            signal: ending,
            admit,
            answered(status: number) {
              progress.status = status;
            },
          };
          enter('homepage');
          await wordPressPage(source, '/');
          enter('login page');
          await checkLoginPage(source);
          if (samplePost) {
            enter('published sample page');
            await wordPressPage(source, `/?p=${samplePost}`);
          }
          // The last periodic answer may be up to a second old, so the right is asked for once
          // more before success is reported.
          await admit();
          ending.throwIfAborted();
          if (!program.running()) throw new Error('Runtime stopped');
          const checkedAt = new Date().toISOString();
          return { state: 'verified', home: true, login: true, sample: !!samplePost, checkedAt };
        }),
      ),
    );
  } catch (error) {
    // A caller who left gets their own reason. A passed time limit or a withdrawn right doesn't
    // fire this signal and becomes the sentence about the stage.
    signal.throwIfAborted();
    if (error instanceof UnguardedWebsite) throw error;
    const status = progress.status ? ` (HTTP ${progress.status})` : '';
    throw new LocalPreparationError(
      `The isolated Local ${progress.stage} check failed${status}. Files and database are preserved; inspect the selected runtime and copied theme/plugins, then retry before activation.`,
    );
  }
}

interface ProbeServer {
  port: number;
  token: string;
  program: KeptProgram;
}

/** PHP's own web server, for as long as the work takes. */
async function withServer<Result>(
  check: IsolatedCheck,
  work: (server: ProbeServer) => Promise<Result>,
): Promise<Result> {
  const { target, runtime, socket: databaseSocket, sandboxLauncher, signal } = check;
  const keeper = await startKeeper(join(await realpath(check.directory), 'http-'));
  try {
    const writable = join(keeper.folder, 'work');
    const router = join(keeper.folder, 'router.php');
    // 32 random bytes as 64 hex digits, made anew for each server; the router answers 404 to a
    // request without them.
    const token = randomBytes(32).toString('hex');
    await mkdir(writable, { mode: 0o700 });
    // Lies beside the writable folder, not in it, and is named read-only in the policy, so the
    // website can't rewrite its own gatekeeper.
    await writeFile(router, routerScript(target, token), { flag: 'wx', mode: 0o600 });
    const port = await freePort();
    const policy = localWordPressSandbox(
      { target, work: writable, runtime, databaseSocket },
      { port, readOnly: router },
    );
    const settings = phpSettings({
      memory_limit: '256M',
      'ffi.enable': 0,
      allow_url_fopen: 0,
      display_errors: 0,
      // Whole pages: warnings that somebody has switched on in the settings keep no header back.
      output_buffering: 1,
      log_errors: 0,
      'session.save_path': writable,
      disable_functions: disabledPhpFunctions,
    });
    // With the router script as last argument, PHP runs it for each request before it would serve
    // a file.
    const server = ['-S', `127.0.0.1:${port}`, '-t', target, router];
    // -n skips php.ini, so the settings given here are not mixed with those of the computer.
    const program = keeper.start(
      [sandboxLauncher, '-p', policy, runtime.php, '-n', ...settings, ...server],
      containedEnvironment(writable),
      writable,
    );
    // Inside the try block, so a server that never answers is ended too.
    await waitForServer(port, program, signal);
    return await work({ port, token, program });
  } finally {
    await keeper.end();
  }
}

/** It answers as soon as it refuses whoever doesn't know the token. */
async function waitForServer(port: number, program: KeptProgram, signal: AbortSignal) {
  // Up to 50 tries of at most half a second with a tenth between them, so about 30 seconds in all.
  for (let tries = 0; tries < 50; tries++) {
    signal.throwIfAborted();
    if (!program.running()) throw new Error('Runtime stopped');
    const status = await withTimeLimit(500, signal, async (ending) => {
      const answer = await fetch(`http://127.0.0.1:${port}/`, {
        redirect: 'manual',
        signal: ending,
      });
      await answer.body?.cancel();
      // A refused connection or a slow answer counts as 0 and leads to another try; if the signal
      // has fired, the pause below throws.
      return answer.status;
    }).catch(() => 0);
    if (status === 404) return;
    await pause(100, undefined, { signal });
  }
  throw new Error('Runtime does not answer');
}

/**
 * The token is compared before any code of the website is loaded, so the waiting requests don't
 * run WordPress. Every path except /wp-login.php goes to index.php, and the server variables are
 * set as if that script had been asked for directly. A path that can't be parsed, or that has two
 * dots or a null byte, gets a 404.
 */
const routerScript = (target: string, token: string) => `<?php
$path = parse_url( $_SERVER['REQUEST_URI'], PHP_URL_PATH );
if ( ! hash_equals( ${phpLiteral(token)}, $_SERVER['HTTP_X_TRELLANE_PROBE'] ?? '' )
	|| ! is_string( $path ) || false !== strpos( $path, '..' ) || false !== strpos( $path, "\\0" ) ) {
	http_response_code( 404 );
	return;
}
chdir( ${phpLiteral(target)} );
$script = '/wp-login.php' === $path ? '/wp-login.php' : '/index.php';
$_SERVER['SCRIPT_FILENAME'] = ${phpLiteral(target)} . $script;
$_SERVER['SCRIPT_NAME']     = $script;
$_SERVER['PHP_SELF']        = $script;
require ${phpLiteral(target)} . $script;
`;
