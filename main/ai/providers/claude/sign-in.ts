import { withTimeLimit } from '../../../base/time-limit/index.ts';
import { type ProcessLaunch, runCommand, startProcess } from '../process.ts';
import type { ToolPrograms } from '../programs.ts';

/** A person finds their password in this time. */
const LIMIT = 180_000;

/** Claude Code opens the browser itself and ends when the person has signed in there. */
export async function signInClaude(
  programs: ToolPrograms,
  executable: string,
  cwd: string,
  signal: AbortSignal,
): Promise<void> {
  const args = ['auth', 'login', '--claudeai'];
  const launch = await programs.launch(executable, args, { cwd, direct: true });
  await withTimeLimit(LIMIT, signal, (ending) => untilSignedIn(launch, ending)).catch((error) => {
    if (signal.aborted) throw new Error('Sign-in canceled.');
    throw error;
  });
}

const untilSignedIn = (launch: ProcessLaunch, ending: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    ending.throwIfAborted();
    const fail = (sentence: string) => {
      child.stop();
      reject(new Error(sentence));
    };
    const child = startProcess(launch, {
      leavesOthers: true,
      onEnd(end) {
        if (end.cause === 'start') fail('Claude Code sign-in could not start.');
        else if (end.cause === 'exit' && end.code === 0) resolve();
        else fail('Claude Code sign-in did not complete.');
      },
    });
    child.endInput();
    ending.addEventListener('abort', () => fail('Sign-in timed out. Try again.'), { once: true });
  });

export async function signOutClaude(programs: ToolPrograms, executable: string, cwd: string) {
  const launch = await programs.launch(executable, ['auth', 'logout'], { cwd });
  const { code } = await runCommand(launch, { milliseconds: 10_000, bytes: 65_536 });
  if (code !== 0) throw new Error('Claude Code could not sign out.');
}
