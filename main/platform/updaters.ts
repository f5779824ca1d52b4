import { execFile, spawn } from 'node:child_process';
import { dirname, join, win32 } from 'node:path';
import { promisify } from 'node:util';
import type { PlatformUpdater } from './record.ts';

const TIME_LIMIT = 5000;
const run = promisify(execFile);

/** Opens the app once its new version is in place, or when the installer has given up. */
export const REOPEN_SCRIPT = `plist=$1 version=$2 left=$3 label=$4 bundle=$5
shift 5
while [ "$left" -gt 0 ]; do
  [ "$(/usr/libexec/PlistBuddy -c 'Print :CFBundleShortVersionString' "$plist" 2>/dev/null)" = "$version" ] && break
  /usr/bin/pgrep -f "Resources/ShipIt $label " >/dev/null || break
  sleep 1
  left=$((left - 1))
done
sleep 1
exec /usr/bin/open "$bundle" "$@"
`;

interface MacUpdaterOptions {
  /** Calls back each time the system has verified a package that it was handed. */
  onPackageVerified: (callback: () => void) => void;
  executable: string;
  /** Of this start. */
  launchArguments: readonly string[];
}

export function createMacUpdater(options: MacUpdaterOptions): PlatformUpdater {
  const bundle = dirname(dirname(dirname(options.executable)));
  const description = join(bundle, 'Contents/Info.plist');

  /** The name under which the system's installer works for this app. */
  async function installerLabel(): Promise<string | undefined> {
    const read = ['-extract', 'CFBundleIdentifier', 'raw', '-o', '-', description];
    try {
      const { stdout } = await run('/usr/bin/plutil', read, { timeout: TIME_LIMIT });
      const identifier = stdout.trim();
      return /^[A-Za-z0-9.-]+$/.test(identifier) ? `${identifier}.ShipIt` : undefined;
    } catch {
      return undefined;
    }
  }

  return {
    available: true,
    downloadedStatus: 'verifying',
    onPackageVerified: options.onPackageVerified,
    recoverRunningSignatureFailure: (message, downloaded) =>
      downloaded && /could not get code signature for running application/i.test(message),
    afterQuitInstall: {
      async installerRunning() {
        const label = await installerLabel();
        if (!label) return false;
        const find = ['-f', `Resources/ShipIt ${label} `];
        return run('/usr/bin/pgrep', find, { timeout: TIME_LIMIT }).then(
          () => true,
          () => false,
        );
      },
      async reopenWhenInstalled(version, remainingMs) {
        const label = await installerLabel();
        if (!label) return;
        const further = profileSwitches(options.launchArguments);
        const places = [description, version, String(secondsOf(remainingMs)), label, bundle];
        spawn(
          '/bin/sh',
          [
            '-c',
            REOPEN_SCRIPT,
            'trellane-update-handoff',
            ...places,
            ...(further.length ? ['--args', ...further] : []),
          ],
          { detached: true, stdio: 'ignore' },
        )
          .on('error', () => {})
          .unref();
      },
    },
  };
}

/** As the feed names its installers; the system runs them under that name. */
const INSTALLERS = 'Brightfen-Trellane-*';

/** The same on Windows. What it names comes with its environment, so that nothing in it has to be quoted. */
const WINDOWS_REOPEN_SCRIPT = [
  '$left = [int]$env:TRELLANE_LEFT',
  `while ($left -gt 0 -and (Get-Process -Name ${INSTALLERS} -ErrorAction SilentlyContinue)) { Start-Sleep 1; $left-- }`,
  'Start-Sleep 1',
  'if ($env:TRELLANE_SWITCHES) { Start-Process $env:TRELLANE_PROGRAM -ArgumentList $env:TRELLANE_SWITCHES } else { Start-Process $env:TRELLANE_PROGRAM }',
].join('; ');

/** On Windows the downloaded installer does everything itself. It ends an app that is opened meanwhile. */
export function createWindowsUpdater(options: {
  systemRoot: () => string;
  executable: string;
  /** Of this start. */
  launchArguments: readonly string[];
}): PlatformUpdater {
  const program = (...path: string[]) => win32.join(options.systemRoot(), 'System32', ...path);
  return {
    available: true,
    downloadedStatus: 'ready',
    onPackageVerified() {},
    recoverRunningSignatureFailure: () => false,
    afterQuitInstall: {
      async installerRunning() {
        const find = ['/FI', `IMAGENAME eq ${INSTALLERS}`, '/FO', 'CSV', '/NH'];
        const limits = { timeout: TIME_LIMIT, windowsHide: true };
        return run(program('tasklist.exe'), find, limits).then(
          ({ stdout }) => stdout.includes(INSTALLERS.slice(0, -1)),
          () => false,
        );
      },
      async reopenWhenInstalled(_version, remainingMs) {
        const shell = program('WindowsPowerShell', 'v1.0', 'powershell.exe');
        const silent = ['-NoLogo', '-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden'];
        // PowerShell needs a console, which `start` gives it, and has to outlast this process.
        const given = ['/d', '/c', 'start', '""', '/min', shell, ...silent];
        const switches = profileSwitches(options.launchArguments).map((one) => `"${one}"`);
        spawn(program('cmd.exe'), [...given, '-Command', WINDOWS_REOPEN_SCRIPT], {
          detached: true,
          stdio: 'ignore',
          windowsHide: true,
          windowsVerbatimArguments: true,
          // The installer can't replace a folder in which somebody works.
          cwd: options.systemRoot(),
          env: {
            ...process.env,
            TRELLANE_LEFT: String(secondsOf(remainingMs)),
            TRELLANE_PROGRAM: options.executable,
            TRELLANE_SWITCHES: switches.join(' '),
          },
        })
          .on('error', () => {})
          .unref();
      },
    },
  };
}

const secondsOf = (milliseconds: number) => Math.max(1, Math.ceil(milliseconds / 1000));

/** The next start finds the same files by them. */
const profileSwitches = (launchArguments: readonly string[]) =>
  launchArguments.filter((one) => one.startsWith('--user-data-dir='));
