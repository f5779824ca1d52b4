import { randomUUID } from 'node:crypto';
import { commandOf, signalCommand } from './commands.ts';
import type { ServerConnections } from './connections.ts';
import type { ServerPlace } from './place.ts';

export interface ShortCommand {
  /** Runs in the website's folder. */
  command: string;
  /** The command is ended after so many milliseconds. */
  limit?: number;
  /** What it writes beyond so many bytes is dropped. */
  mostBytes?: number;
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
  { signIn, folder }: ServerPlace,
  { command, limit = 60_000, mostBytes = 256 * 1024 }: ShortCommand,
): Promise<CommandResult> {
  const id = randomUUID();
  const channel = await connections.run(signIn, commandOf({ kind: 'exec', command }, id, folder));
  const [stdout, stderr] = [collected(mostBytes), collected(mostBytes)];
  channel.on('data', stdout.add);
  channel.stderr.on('data', stderr.add);
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    void connections.run(signIn, signalCommand(id, 'KILL')).catch(() => {});
    channel.close();
  }, limit);
  // A quick command's code may come before anybody listens for it; the end of its channel names it again.
  const exitCode = await new Promise<number | null>((done) => {
    channel.on('close', (code?: number | null) => done(code ?? null));
  });
  clearTimeout(timer);
  return {
    exitCode: isLate ? null : exitCode,
    stdout: stdout.text(),
    stderr: isLate ? `${stderr.text()}\nThe command took too long and was ended.` : stderr.text(),
    truncated: stdout.isCut() || stderr.isCut(),
  };
}

function collected(most: number) {
  const pieces: Buffer[] = [];
  let bytes = 0;
  return {
    add(piece: Buffer) {
      if (bytes < most) pieces.push(piece.subarray(0, most - bytes));
      bytes += piece.length;
    },
    text: () => Buffer.concat(pieces).toString(),
    isCut: () => bytes > most,
  };
}
