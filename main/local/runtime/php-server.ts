import { mkdir, realpath, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { standingAt } from '../../base/files/index.ts';
import { type Keeper, type KeptProgram, startKeeper } from '../../base/keeper/index.ts';
import {
  containedEnvironment,
  disabledPhpFunctions,
  localWordPressSandbox,
  phpSettings,
} from '../../copies/contained-php/index.ts';
import { type Admit, LocalPreparationError, type LocalRuntimeEnvironment } from '../app/index.ts';
import { keepConfirmed } from './keep-alive.ts';

interface ServerOrder {
  /** The prepared WordPress folder. */
  target: string;
  runtime: Pick<LocalRuntimeEnvironment, 'php' | 'wpCli'>;
  databaseSocket: string;
  sandboxLauncher: string;
  /** Ends the server, while it starts and at any time later. */
  signal: AbortSignal;
  /** The right to let the website run, which is asked for as long as it does. */
  keepAlive: Admit;
}

export interface ContainedServer {
  /** Where the Local app's web server finds it. */
  socket: string;
  alive(): boolean;
  /** Resolves when nothing of it is left. */
  stop(): Promise<void>;
}

/** Runs a prepared website's code in a closed server of its own, which never outlives the app. */
export async function startContainedLocalWordPress(order: ServerOrder): Promise<ContainedServer> {
  const { signal, keepAlive } = order;
  signal.throwIfAborted();
  await keepAlive();
  await checkPlaces(order);
  try {
    const keeper = await startKeeper('/tmp/trellane-local-php-');
    let stopped: Promise<void> | undefined;
    const stop = () => {
      signal.removeEventListener('abort', stop);
      stopped ??= keeper.end();
      return stopped;
    };
    signal.addEventListener('abort', stop, { once: true });
    try {
      const { socket, program } = await startPhp(order, keeper);
      void program.ended.then(stop);
      await keepAlive();
      signal.throwIfAborted();
      void program.ended.then(keepConfirmed(keepAlive, stop));
      return { socket, alive: () => !stopped && program.running(), stop };
    } catch (error) {
      await stop();
      throw error;
    }
  } catch {
    signal.throwIfAborted();
    throw new LocalPreparationError(
      'The isolated Local PHP runtime could not start or lost access. Website files and the database were preserved.',
    );
  }
}

async function checkPlaces({ target, runtime, databaseSocket }: ServerOrder) {
  // They are written into PHP's settings, a line each.
  for (const path of [target, databaseSocket, runtime.php])
    if (/[\r\n\0]/.test(path) || (await realpath(path).catch(() => null)) !== path)
      throw new LocalPreparationError('The selected Local runtime path changed.');
  if (!(await standingAt(databaseSocket))?.isSocket())
    throw new LocalPreparationError('The selected Local database is unavailable.');
}

async function startPhp(order: ServerOrder, { folder, start }: Keeper) {
  const { target, runtime, databaseSocket, sandboxLauncher, signal } = order;
  const executable = await realpath(join(dirname(runtime.php), '../sbin/php-fpm'));
  const work = join(folder, 'work');
  const socket = join(work, 'php.sock');
  const settings = join(folder, 'fpm.conf');
  await mkdir(work, { mode: 0o700 });
  await writeFile(settings, serverSettings(target, work, socket), { flag: 'wx', mode: 0o600 });
  const policy = localWordPressSandbox(
    { target, work, runtime, databaseSocket },
    { socket, readOnly: settings, executable },
  );
  signal.throwIfAborted();
  // The live server's own settings, which the website's folder may hold, name places that are not here.
  const ownSettings = ['-n', ...phpSettings({ 'user_ini.filename': '' })];
  const program = start(
    [sandboxLauncher, '-p', policy, executable, ...ownSettings, '-F', '--fpm-config', settings],
    containedEnvironment(work),
    work,
  );
  await waitForSocket(socket, program, signal);
  return { socket, program };
}

async function waitForSocket(socket: string, program: KeptProgram, signal: AbortSignal) {
  for (let tries = 0; tries < 100; tries++) {
    if (!program.running()) throw new Error('Runtime stopped');
    if ((await standingAt(socket))?.isSocket()) return;
    await pause(50, undefined, { signal });
  }
  throw new Error('Runtime does not answer');
}

/** One worker, which can neither write outside its folder nor start, send or fetch anything. */
function serverSettings(target: string, work: string, socket: string) {
  const [site, folder] = [target, work].map((path) => JSON.stringify(path));
  return `[global]
daemonize = no
error_log = ${JSON.stringify(join(work, 'error.log'))}
pid = ${JSON.stringify(join(work, 'pid'))}
[trellane]
listen = ${JSON.stringify(socket)}
listen.mode = 0600
pm = static
pm.max_children = 1
catch_workers_output = yes
clear_env = yes
chdir = ${site}
php_admin_flag[display_errors] = off
php_admin_flag[log_errors] = off
php_admin_value[output_buffering] = 4096
php_admin_value[upload_tmp_dir] = ${folder}
php_admin_value[session.save_path] = ${folder}
php_admin_value[sys_temp_dir] = ${folder}
php_admin_value[ffi.enable] = 0
php_admin_value[allow_url_fopen] = 0
php_admin_value[disable_functions] = ${disabledPhpFunctions}
`;
}
