import { spawn, spawnSync } from 'node:child_process';
import { win32 } from 'node:path';
import type { ProcessFamily } from './record.ts';
import { listProcesses, listWindowsProcesses } from './running-processes.ts';

/** On macOS and Linux a program leads a process group, which takes signals as a whole. */
export const processGroup: ProcessFamily = {
  detached: true,
  end(pid, signal) {
    try {
      process.kill(-pid, signal);
    } catch {
      // Nothing of it is left.
    }
  },
  remains(pid) {
    try {
      process.kill(-pid, 0);
      return true;
    } catch {
      return false;
    }
  },
  list: listProcesses,
};

/**
 * Windows knows no polite end: the whole tree is ended at once, while its root can still be found. The app's own end
 * takes the root along, and whoever was sent to find it, so the last word is waited for.
 */
export const processTree = (systemRoot: () => string): ProcessFamily => ({
  detached: false,
  end(pid, signal) {
    const program = win32.join(systemRoot(), 'System32', 'taskkill.exe');
    const args = ['/PID', String(pid), '/T', '/F'];
    const options = { stdio: 'ignore', windowsHide: true, timeout: 5_000 } as const;
    if (signal === 'SIGKILL') spawnSync(program, args, options);
    else spawn(program, args, options).on('error', () => {});
  },
  remains: () => false,
  list: listWindowsProcesses(systemRoot),
});
