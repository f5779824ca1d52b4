import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import type { RunningProcess } from './record.ts';

const run = promisify(execFile);
const LIMITS = { maxBuffer: 16 * 1024 * 1024, timeout: 10_000, windowsHide: true };

/** On macOS and Linux. */
export async function listProcesses(): Promise<RunningProcess[]> {
  // One list of them would be one column with a long heading, as the standard has it.
  const args = ['-A', ...['pid=', 'ppid=', 'pgid=', 'lstart='].flatMap((column) => ['-o', column])];
  const env = { PATH: '/usr/bin:/bin', LC_ALL: 'C', TZ: 'UTC' };
  const { stdout } = await run('ps', args, { ...LIMITS, env });
  return stdout.split('\n').flatMap((line) => {
    const [pid, parent, group, ...start] = line.trim().split(/\s+/);
    if (start.length !== 5) return [];
    return numbers(pid, parent, group, Date.parse(`${start.join(' ')} UTC`));
  });
}

const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $(([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds())" }';

export const listWindowsProcesses =
  (systemRoot: () => string) => async (): Promise<RunningProcess[]> => {
    const shell = win32.join(
      systemRoot(),
      'System32',
      'WindowsPowerShell',
      'v1.0',
      'powershell.exe',
    );
    const { stdout } = await run(
      shell,
      ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', WINDOWS_LIST],
      LIMITS,
    );
    return stdout.split('\n').flatMap((line) => {
      const [pid, parent, started] = line.trim().split(' ');
      return numbers(pid, parent, 0, started);
    });
  };

function numbers(...values: (string | number | undefined)[]): RunningProcess[] {
  const [pid = 0, parent = 0, group = 0, started = 0] = values.map(Number);
  return pid > 0 && Number.isFinite(started) ? [{ pid, parent, group, started }] : [];
}
