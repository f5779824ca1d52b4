import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { commandOf, signalCommand } from './commands.ts';
import type { ServerConnections } from './connections.ts';
import { closeChannel } from './limits.ts';
import type { ServerPlace } from './place.ts';
import { collected } from './words.ts';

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
  /** Has to be read, or the command waits. Fails with `TooManyWords` where its messages have no end. */
  output: AsyncIterable<Buffer>;
  /** No exit code: the connection to the server was lost, or the command was ended. */
  ended: Promise<{ exitCode: number | null; stderr: string }>;
}

/** Names of some 60,000 tables. Whoever sends more without end soon holds up everybody else. */
const MOST_WORDS = 4 * 1024 * 1024;

/** A website that prints without end must not take the service away from the others. */
export class TooManyWords extends Error {}

/** Runs a command whose output is too much to keep: it is read while the command writes it. */
export async function runLong(
  connections: ServerConnections,
  place: ServerPlace,
  { command, input, signal, limit }: LongCommand,
): Promise<RunningCommand> {
  signal.throwIfAborted();
  const id = randomUUID();
  const { signIn } = place;
  const channel = await connections.run(signIn, commandOf({ kind: 'exec', command }, id, place));
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    void connections.order(signIn, signalCommand(id, 'TERM')).catch(() => {});
    closeChannel(channel);
    // Nobody may read the rest, and it ends only after that.
    channel.resume();
  };
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();
  const timer = limit && setTimeout(stop, limit);
  const exit = new Promise<number | null>((done) => {
    channel.on('close', (code?: number | null) => done(code ?? null));
  });
  const messages = collected(MOST_WORDS);
  channel.stderr.on('data', (piece: Buffer) => {
    messages.add(piece);
    if (messages.isCut() && !isStopped) stop();
  });
  async function* output() {
    yield* (channel as Readable).iterator({ destroyOnReturn: false });
    if (messages.isCut()) throw new TooManyWords();
  }
  channel.end(input);
  return {
    output: output(),
    ended: exit.then((exitCode) => {
      signal.removeEventListener('abort', stop);
      clearTimeout(timer);
      return { exitCode: isStopped ? null : exitCode, stderr: messages.text() };
    }),
  };
}

/** Reads a command to its end that has only words to say. */
export async function answerOf(running: Promise<RunningCommand>, most = MOST_WORDS) {
  const { output, ended } = await running;
  const answer = collected(most);
  for await (const piece of output) {
    answer.add(piece);
    if (answer.isCut()) throw new TooManyWords();
  }
  return { answer: answer.text(), ...(await ended) };
}
