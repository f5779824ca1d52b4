import { spawn } from 'node:child_process';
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

/** Windows knows no polite end: the whole tree is ended at once, while its root can still be found. */
export const processTree = (systemRoot: () => string): ProcessFamily => ({
  detached: false,
  end(pid) {
    spawn(win32.join(systemRoot(), 'System32', 'taskkill.exe'), ['/PID', String(pid), '/T', '/F'], {
      stdio: 'ignore',
      windowsHide: true,
    }).on('error', () => {});
  },
  remains: () => false,
  list: listWindowsProcesses(systemRoot),
});
