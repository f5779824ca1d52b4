import type { TerminalSize } from '../../shared/bridge/index.ts';
import type { ProcessFamily } from '../platform/index.ts';
import type { TerminalProcess } from './session.ts';

interface TerminalLaunch {
  executable: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  family: ProcessFamily;
}

/** How long a program may take to end once its terminal is gone. */
const GRACE = 2_000;
/** An app that a Mac has opened knows no language, and without one its shells show no letters but the English ones. */
const ANY_LANGUAGE = { LANG: 'en_US.UTF-8' };
const knowsLetters = ({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv) => LC_ALL || LC_CTYPE || LANG;

/** The system hands over output in crumbs; gathered for so long, they reach the window several times as fast. */
const GATHERING = 5;

export async function startInPseudoTerminal(
  { executable, args, cwd, env, family }: TerminalLaunch,
  size: TerminalSize,
  signal: AbortSignal,
): Promise<TerminalProcess> {
  const { spawn } = await import('@lydell/node-pty');
  signal.throwIfAborted();
  const terminal = spawn(executable, args, {
    ...size,
    cwd,
    name: 'xterm-256color',
    env: {
      ...env,
      ...(!knowsLetters(env) && ANY_LANGUAGE),
      TERM: 'xterm-256color',
      COLORTERM: 'truecolor',
    },
  });
  let force: NodeJS.Timeout | undefined;
  terminal.onExit(() => clearTimeout(force));
  return {
    write: (data) => terminal.write(data),
    resize({ cols, rows }) {
      try {
        terminal.resize(cols, rows);
      } catch {
        // The program has just ended, and its terminal with it.
      }
    },
    kill() {
      terminal.kill();
      force ??= setTimeout(() => family.end(terminal.pid, 'SIGKILL'), GRACE).unref();
    },
    listen({ onOutput, onExit }) {
      let gathered = '';
      let pending: NodeJS.Timeout | undefined;
      const hand = () => {
        clearTimeout(pending);
        pending = undefined;
        if (gathered) onOutput(gathered);
        gathered = '';
      };
      terminal.onData((data) => {
        gathered += data;
        pending ??= setTimeout(hand, GATHERING);
      });
      terminal.onExit(({ exitCode, signal }) => {
        hand();
        // As shells count: a program that was ended from outside has not succeeded.
        onExit(signal ? 128 + signal : exitCode);
      });
    },
  };
}
