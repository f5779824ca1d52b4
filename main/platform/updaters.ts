import { execFile, spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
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
        const seconds = String(Math.max(1, Math.ceil(remainingMs / 1000)));
        const further = options.launchArguments.filter((one) => one.startsWith('--user-data-dir='));
        const places = [description, version, seconds, label, bundle];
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

/** On Windows the downloaded installer does everything itself. */
export const windowsUpdater: PlatformUpdater = {
  available: true,
  downloadedStatus: 'ready',
  onPackageVerified() {},
  recoverRunningSignatureFailure: () => false,
};
