import { spawn } from 'node:child_process';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import type { ProcessFamily } from '../../platform/index.ts';
import type { ProcessRecord } from './left-behind.ts';

/** How long a program that was asked to end may take. */
const GRACE = 2_000;
/** What a program wrote last can arrive after its end. */
const LAST_OUTPUT = 250;

export interface ProcessLaunch {
  executable: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  family: ProcessFamily;
  record?: ProcessRecord | undefined;
}

/** Why a program is of no use any more: it never ran, it ended, or it takes no input. */
type ProcessEnd = { cause: 'start' } | { cause: 'exit'; code: number | null } | { cause: 'input' };

export interface ToolProcess {
  /** Does nothing once the program has ended. */
  write(text: string): void;
  /** Whether the program can still be written to. One that lives on may have closed its input. */
  takesInput(): Promise<boolean>;
  endInput(): void;
  /** Asks the program and all it started to end, and ends by force what still runs 2 seconds later. */
  stop(): void;
  /** Ends all of it at once. */
  kill(): void;
}

interface ProcessOptions {
  onOutput?(piece: Buffer): void;
  /** Called once. */
  onEnd?(end: ProcessEnd): void;
  /** What the program started may outlive it, such as the person's browser. */
  leavesOthers?: boolean;
}

/** The app's own end leaves no time for a polite one. */
const running = new Set<() => void>();
process.on('exit', () => {
  for (const kill of running) kill();
});

/** Starts a program. What it leaves running behind it is ended too. */
export function startProcess(
  { executable, args, cwd, env, family, record }: ProcessLaunch,
  { onOutput, onEnd, leavesOthers = false }: ProcessOptions,
): ToolProcess {
  const { detached } = family;
  const child = spawn(executable, args, { cwd, env, detached, stdio: 'pipe', windowsHide: true });
  const { pid } = child;
  let told = false;
  let written = false;
  let force: NodeJS.Timeout | undefined;

  const tell = (end: ProcessEnd) => {
    if (told) return;
    told = true;
    onEnd?.(end);
  };
  const forget = pid === undefined || leavesOthers ? undefined : record?.add(pid);
  const gone = () => {
    running.delete(kill);
    forget?.();
  };
  const kill = () => {
    if (pid !== undefined) family.end(pid, 'SIGKILL');
    gone();
  };
  const stop = () => {
    if (pid === undefined || force || !running.has(kill)) return;
    family.end(pid, 'SIGTERM');
    force = setTimeout(kill, GRACE).unref();
  };

  if (pid !== undefined) running.add(kill);
  child.stdout.on('data', (piece: Buffer) => onOutput?.(piece));
  child.stderr.resume();
  child.stdin.on('error', () => {
    if (written) tell({ cause: 'input' });
  });
  child.on('error', () => {
    if (pid === undefined) tell({ cause: 'start' });
  });
  child.on('exit', (code) => {
    if (pid !== undefined && !leavesOthers && family.remains(pid)) stop();
    else {
      clearTimeout(force);
      gone();
    }
    const end = () => tell({ cause: 'exit', code });
    const late = setTimeout(end, LAST_OUTPUT);
    child.once('close', () => {
      clearTimeout(late);
      end();
    });
  });

  return {
    write(text) {
      written = true;
      if (child.stdin.writable) child.stdin.write(text);
    },
    takesInput: () =>
      new Promise((resolve) => {
        // Only writing shows whether anybody reads; nothing at all is enough.
        if (child.stdin.writable) child.stdin.write('', (error) => resolve(!error));
        else resolve(false);
      }),
    endInput: () => child.stdin.end(),
    stop,
    kill() {
      if (running.has(kill)) kill();
    },
  };
}

interface CommandLimits {
  milliseconds: number;
  bytes: number;
  signal?: AbortSignal;
}

/**
 * Runs a command to its end. It fails with the signal's reason, or when the command cannot start, takes
 * too long or says too much; it never leaves the command behind.
 */
export const runCommand = (launch: ProcessLaunch, { milliseconds, bytes, signal }: CommandLimits) =>
  withTimeLimit(
    milliseconds,
    signal,
    (ending) =>
      new Promise<{ code: number | null; output: string }>((resolve, reject) => {
        ending.throwIfAborted();
        const pieces: Buffer[] = [];
        let length = 0;
        const fail = (error: unknown) => {
          command.stop();
          reject(error);
        };
        const command = startProcess(launch, {
          onOutput(piece) {
            pieces.push(piece);
            length += piece.length;
            if (length > bytes) fail(new Error('The command’s output is too long.'));
          },
          onEnd(end) {
            if (end.cause === 'exit')
              resolve({ code: end.code, output: Buffer.concat(pieces).toString('utf8') });
            else fail(new Error('The command could not run.'));
          },
        });
        command.endInput();
        ending.addEventListener('abort', () => fail(ending.reason), { once: true });
      }),
  );
