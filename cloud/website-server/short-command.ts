import { randomUUID } from 'node:crypto';
import type { ClientChannel } from 'ssh2';
import { commandOf, graceOf, putsBack, signalCommand } from './commands.ts';
import { NothingStarted, type ServerConnections } from './connections.ts';
import { closeChannel } from './limits.ts';
import type { ServerPlace } from './place.ts';
import { collected } from './words.ts';

export const TOO_SLOW = 'The website’s server takes too long to answer. Try again later.';

export interface ShortCommand {
  /** Runs in the website's folder. */
  command: string;
  /** The command is ended after so many milliseconds. */
  limit?: number;
  /** What it writes beyond so many bytes is dropped. */
  mostBytes?: number;
  /** Ends it, also while the service still signs in. */
  signal?: AbortSignal | undefined;
  /** By which the server finds it again. */
  id?: string;
  /** Signs in anew for it, which proves that the saved access still works. */
  anew?: boolean;
}

export interface CommandResult {
  exitCode: number | null;
  stdout: string;
  stderr: string;
  truncated: boolean;
}

/** Runs a command that ends soon, and answers with all that it wrote. */
export async function runShort(
  connections: ServerConnections,
  place: ServerPlace,
  { command, limit = 60_000, mostBytes = 256 * 1024, signal, id = randomUUID() }: ShortCommand,
): Promise<CommandResult> {
  const { signIn } = place;
  const opened = connections.run(signIn, commandOf({ kind: 'exec', command }, id, place));
  const channel = await (signal ? unlessAborted(opened, signal) : opened);
  const [stdout, stderr] = [collected(mostBytes), collected(mostBytes)];
  channel.on('data', stdout.add);
  channel.stderr.on('data', stderr.add);
  let ended = '';
  const signalled = (name: string) =>
    connections.order(signIn, signalCommand(id, name)).catch(() => {});
  let killing: NodeJS.Timeout | undefined;
  const kill = () => {
    void signalled('KILL');
    closeChannel(channel);
  };
  const end = (why: string) => {
    if (ended) return;
    ended = why;
    if (!putsBack(command)) return kill();
    void signalled('HUP');
    killing = setTimeout(kill, graceOf(command)).unref();
  };
  const timer = setTimeout(end, limit, 'The command took too long and was ended.');
  const endEarly = () => end('The command was ended before it was done.');
  signal?.addEventListener('abort', endEarly);
  // A quick command's code may come before anybody listens for it; the end of its channel names it again.
  const exitCode = await new Promise<number | null>((done) => {
    channel.on('close', (code?: number | null) => done(code ?? null));
  });
  clearTimeout(timer);
  clearTimeout(killing);
  signal?.removeEventListener('abort', endEarly);
  return {
    exitCode: ended ? null : exitCode,
    stdout: stdout.text(),
    stderr: ended ? `${stderr.text()}\n${ended}` : stderr.text(),
    truncated: stdout.isCut() || stderr.isCut(),
  };
}

function unlessAborted(opened: Promise<ClientChannel>, signal: AbortSignal) {
  return new Promise<ClientChannel>((resolve, reject) => {
    const giveUp = () => {
      reject(new NothingStarted(TOO_SLOW));
      opened.then(
        (channel) => channel.close(),
        () => {},
      );
    };
    if (signal.aborted) return giveUp();
    signal.addEventListener('abort', giveUp, { once: true });
    opened.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}
