import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { commandOf, signalCommand } from './commands.ts';
import type { ServerConnections } from './connections.ts';
import type { ServerPlace } from './place.ts';

export interface LongCommand {
  /** Runs in the website's folder. */
  command: string;
  input?: string;
  /** Ends the command, which may still tidy up after itself. */
  signal: AbortSignal;
  /** So do so many milliseconds. */
  limit?: number;
}

export interface RunningCommand {
  /** Has to be read, or the command waits. */
  output: AsyncIterable<Buffer>;
  /** No exit code: the connection to the server was lost, or the command was ended. */
  ended: Promise<{ exitCode: number | null; stderr: string }>;
}

/** Runs a command whose output is too much to keep: it is read while the command writes it. */
export async function runLong(
  connections: ServerConnections,
  { signIn, folder }: ServerPlace,
  { command, input, signal, limit }: LongCommand,
): Promise<RunningCommand> {
  signal.throwIfAborted();
  const id = randomUUID();
  const channel = await connections.run(signIn, commandOf({ kind: 'exec', command }, id, folder));
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    void connections.run(signIn, signalCommand(id, 'TERM')).catch(() => {});
    channel.close();
  };
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();
  const timer = limit && setTimeout(stop, limit);
  const exit = new Promise<number | null>((done) => {
    channel.on('close', (code?: number | null) => done(code ?? null));
  });
  const messages = text(channel.stderr).catch(() => '');
  channel.end(input);
  return {
    output: (channel as Readable).iterator({ destroyOnReturn: false }),
    ended: Promise.all([exit, messages]).then(([exitCode, stderr]) => {
      signal.removeEventListener('abort', stop);
      clearTimeout(timer);
      return { exitCode: isStopped ? null : exitCode, stderr };
    }),
  };
}
