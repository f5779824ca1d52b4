import { tmpdir } from 'node:os';
import type { DesktopPlatform, WindowChrome } from './record.ts';
import {
  unavailableBrowserBridge,
  unavailableExecutionIsolation,
  unavailableLocalWordPress,
  unavailableLocalWorkspace,
  unavailableProviderRuntime,
  unavailableSiteCopyNative,
  unavailableUpdater,
} from './unavailable.ts';

export interface PlatformParts {
  sealedCore: DesktopPlatform['bundledCore'];
  windowsCore: DesktopPlatform['bundledCore'];
}

/** Places of outside programs that stand elsewhere than on the record's own system. */
export interface ToolPlaces {
  terminalShell?: string;
  sandboxLauncher?: string;
}

const posixLocalSsh: DesktopPlatform['localSsh'] = {
  identity: 'agent',
  // The agent socket's path must stay short, and the system's own temporary folder is long on macOS.
  temporaryRoot: () => '/tmp',
};
const ordinaryWindow: WindowChrome = {
  options: () => ({ titleBarStyle: 'default' }),
  keepRunningWithoutWindows: false,
  applicationMenu: false,
};

/** The record of a system, by the name that the process gives it. Building one starts nothing. */
export function composeDesktopPlatform(
  systemName: string,
  parts: PlatformParts,
  places: ToolPlaces = {},
): DesktopPlatform {
  switch (systemName) {
    case 'darwin':
      return {
        os: 'macos',
        terminalShell: places.terminalShell ?? '/bin/zsh',
        sandboxLauncher: places.sandboxLauncher ?? '/usr/bin/sandbox-exec',
        localWordPress: { ...unavailableLocalWordPress, stop: async () => {} },
        browserBridge: unavailableBrowserBridge('macos'),
        windowChrome: {
          options: (developerProfile) => ({
            titleBarStyle: developerProfile ? 'default' : 'hiddenInset',
            trafficLightPosition: { x: 13, y: 13 },
          }),
          keepRunningWithoutWindows: true,
          applicationMenu: true,
        },
        signIn: { persistent: true },
        localSsh: posixLocalSsh,
        siteCopyNative: unavailableSiteCopyNative('macos'),
        localWorkspace: unavailableLocalWorkspace('macos'),
        providerRuntime: unavailableProviderRuntime('macos'),
        executionIsolation: unavailableExecutionIsolation('macos'),
        bundledCore: parts.sealedCore,
        updater: unavailableUpdater('macos'),
      };
    case 'win32':
      return {
        os: 'windows',
        sandboxLauncher: '',
        localWordPress: unavailableLocalWordPress,
        browserBridge: unavailableBrowserBridge('windows'),
        windowChrome: ordinaryWindow,
        signIn: { persistent: true },
        localSsh: { identity: 'file', temporaryRoot: tmpdir },
        siteCopyNative: unavailableSiteCopyNative('windows'),
        localWorkspace: unavailableLocalWorkspace('windows'),
        providerRuntime: unavailableProviderRuntime('windows'),
        executionIsolation: unavailableExecutionIsolation('windows'),
        bundledCore: parts.windowsCore,
        updater: unavailableUpdater('windows'),
      };
    case 'linux':
      return {
        os: 'linux',
        sandboxLauncher: '',
        localWordPress: unavailableLocalWordPress,
        browserBridge: unavailableBrowserBridge('linux'),
        windowChrome: ordinaryWindow,
        signIn: { persistent: false },
        localSsh: posixLocalSsh,
        siteCopyNative: unavailableSiteCopyNative('linux'),
        localWorkspace: unavailableLocalWorkspace('linux'),
        providerRuntime: unavailableProviderRuntime('linux'),
        executionIsolation: unavailableExecutionIsolation('linux'),
        bundledCore: parts.sealedCore,
        updater: unavailableUpdater('linux'),
      };
    default:
      throw new Error(`Unsupported desktop operating system: ${systemName}`);
  }
}

const NAMED_SYSTEMS: Record<string, string> = { macos: 'darwin', windows: 'win32', linux: 'linux' };

export interface Surroundings {
  systemName: string;
  packaged: boolean;
  environment: NodeJS.ProcessEnv;
}

/**
 * The record this process runs with. An unpackaged build may take another system's record, so that every
 * feature can be worked on from one machine; whether the app stays without windows and how its menus
 * stand still follow the system it really runs on.
 */
export function chooseDesktopPlatform(
  { systemName, packaged, environment }: Surroundings,
  parts: PlatformParts,
): DesktopPlatform {
  const own = composeDesktopPlatform(systemName, parts);
  const named = environment.TRELLANE_PLATFORM;
  if (packaged || !named) return own;
  const chosen = composeDesktopPlatform(NAMED_SYSTEMS[named] ?? named, parts, {
    terminalShell: environment.TRELLANE_SHELL,
    sandboxLauncher: environment.TRELLANE_SANDBOX_LAUNCHER,
  });
  const { keepRunningWithoutWindows, applicationMenu } = own.windowChrome;
  return {
    ...chosen,
    windowChrome: { ...chosen.windowChrome, keepRunningWithoutWindows, applicationMenu },
  };
}
