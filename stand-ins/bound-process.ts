import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { userInfo } from 'node:os';

const BINDER = '/usr/bin/setpriv';

/**
 * Starts a server that never outlives this process, not even when that is killed. Only Linux can promise it;
 * elsewhere whoever ends this process in the usual way ends the server with it.
 */
export function spawnBound(command: readonly string[], options: SpawnOptions = {}): ChildProcess {
  const [program = '', ...args] = existsSync(BINDER)
    ? [BINDER, '--pdeathsig', 'KILL', '--', ...command]
    : command;
  return spawn(program, args, options);
}

export async function ended(child: ChildProcess) {
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
}

/** For servers that refuse the administrator: in a room of its own the same account has another name. */
export const asOrdinaryAccount = (command: readonly string[]): readonly string[] =>
  userInfo().uid === 0
    ? ['/usr/bin/unshare', '--user', '--map-user=nobody', '--map-group=nogroup', '--', ...command]
    : command;
