import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Keeper } from '../../base/keeper/index.ts';
import type { CopyDatabaseRuntime } from '../jobs/index.ts';
import { DatabaseToolError, runClient } from './client.ts';
import type { Stages } from './stages.ts';

/** A server takes no larger statement, and the export programs write larger ones than it takes by itself. */
export const LARGE_STATEMENTS = '--max-allowed-packet=1G';

/** An empty database server that nothing reaches but its own client. */
export function createServer(
  { folder, start }: Keeper,
  runtime: CopyDatabaseRuntime,
  sandboxLauncher: string,
) {
  const socket = join(folder, 'db.sock');
  const data = `--datadir=${join(folder, 'data')}`;
  const plugins = join(folder, 'plugins');
  const sandbox = [sandboxLauncher, '-p', profileOf(folder, socket)];
  const environment = { PATH: '/usr/bin:/bin', HOME: folder, TMPDIR: folder };

  async function initialize({ signal }: Stages) {
    await mkdir(plugins, { mode: 0o700 });
    const command = [...sandbox, runtime.server, '--no-defaults', '--initialize-insecure', data];
    const exitCode = await unlessAborted(start(command, environment).ended, signal);
    if (exitCode !== 0) throw new DatabaseToolError(exitCode);
  }

  /** Statements run in the named database, or in none. */
  const run = (input: string | AsyncIterable<Uint8Array>, signal: AbortSignal, database?: string) =>
    runClient({
      command: [
        ...sandbox,
        runtime.client,
        '--no-defaults',
        '--protocol=SOCKET',
        `--socket=${socket}`,
        '--user=root',
        '--batch',
        '--skip-column-names',
        '--binary-mode',
        '--local-infile=0',
        '--skip-reconnect',
        LARGE_STATEMENTS,
        ...(database ? [`--database=${database}`] : []),
      ],
      folder,
      environment,
      // On its input, since a command line is too short for the tables of a large website.
      input: typeof input === 'string' ? [`${input};\n`] : input,
      signal,
    });

  async function open(stages: Stages) {
    const server = start(
      [
        ...sandbox,
        runtime.server,
        '--no-defaults',
        data,
        `--socket=${socket}`,
        '--skip-networking',
        '--mysqlx=OFF',
        '--event-scheduler=OFF',
        '--skip-name-resolve',
        '--local-infile=OFF',
        '--secure-file-priv=NULL',
        `--plugin-dir=${plugins}`,
        `--tmpdir=${folder}`,
        `--pid-file=${join(folder, 'pid')}`,
        '--log-error-verbosity=1',
        LARGE_STATEMENTS,
      ],
      environment,
    );
    stages.enter('connect');
    const answers = () => run('SELECT 1', stages.signal).then(Boolean, () => false);
    while (!(await answers())) {
      if (!server.running()) {
        stages.enter('start');
        throw new Error('The isolated database server could not start.');
      }
      await pause(100, undefined, { signal: stages.signal });
    }
  }

  return { socket, initialize, open, run };
}

/** Writes only below its folder, and meets others only at its own socket. */
function profileOf(folder: string, socket: string) {
  const [root, path] = [folder, socket].map((name) => JSON.stringify(name));
  return `(version 1)
(allow default)
(deny file-write* (require-not (subpath ${root})))
(deny network*)
(deny network-outbound (remote unix-socket))
(allow network-bind (local unix-socket (path-literal ${path})))
(allow network-inbound (local unix-socket (path-literal ${path})))
(allow network-outbound (remote unix-socket (path-literal ${path})))`;
}

function unlessAborted<Value>(value: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const cancel = () => reject(signal.reason);
    signal.addEventListener('abort', cancel, { once: true });
    if (signal.aborted) cancel();
    value.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel));
  });
}
