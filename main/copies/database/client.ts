import { spawn } from 'node:child_process';
import { pipeline } from 'node:stream/promises';

const MOST_REPORT = 4096;

/** A database program has failed; it tells why as far as the program does. */
export class DatabaseToolError extends Error {
  readonly exitCode: number | undefined;
  readonly databaseCode: number | undefined;

  constructor(exitCode: number | null, report = '') {
    super('A database program has failed.');
    this.exitCode = exitCode ?? undefined;
    const [, code] = /^ERROR (\d{4,5})/m.exec(report) ?? [];
    this.databaseCode = code === undefined ? undefined : Number(code);
  }
}

interface ClientRun {
  command: readonly string[];
  folder: string;
  environment: NodeJS.ProcessEnv;
  /** Statements, or an export in pieces. */
  input: Iterable<string> | AsyncIterable<Uint8Array>;
  signal: AbortSignal;
  /** In characters; a client that prints more has failed. */
  mostOutput?: number;
  onOutput?: () => void;
}

/** Runs the database's client and answers what it prints. */
export async function runClient(run: ClientRun): Promise<string> {
  const { command, folder, environment, input, signal, mostOutput = 1024 * 1024, onOutput } = run;
  signal.throwIfAborted();
  const [program = '', ...args] = command;
  const child = spawn(program, args, { cwd: folder, env: environment, stdio: 'pipe' });
  const kill = () => child.kill('SIGKILL');
  signal.addEventListener('abort', kill, { once: true });

  let output = '';
  let report = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    onOutput?.();
    output += text;
    if (output.length > mostOutput) kill();
  });
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    onOutput?.();
    report = (report + text).slice(0, MOST_REPORT);
  });
  let isWhole = true;
  async function* read() {
    try {
      yield* input;
    } catch {
      isWhole = false;
      kill();
    }
  }
  // A client that stops reading says itself why.
  void pipeline(read, child.stdin).catch(() => {});
  const exitCode = await new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(null));
    child.once('close', resolve);
  }).finally(() => signal.removeEventListener('abort', kill));
  signal.throwIfAborted();
  if (exitCode !== 0 || !isWhole || output.length > mostOutput)
    throw new DatabaseToolError(exitCode, report);
  return output;
}
