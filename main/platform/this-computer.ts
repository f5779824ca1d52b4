import type { ThisComputer } from '../../shared/bridge/index.ts';
import type { DesktopPlatform } from './record.ts';
import { keepsCopies } from './unavailable.ts';

/** What the window is told of the system's record. */
export const describeComputer = (platform: DesktopPlatform): ThisComputer => ({
  system: platform.os,
  hasExtension: platform.browserBridge.available,
  keepsCopies: keepsCopies(platform.siteCopyNative),
  hasTerminals: platform.terminalShell !== undefined,
  runsAi: platform.providerRuntime.available,
  isolatesAi: platform.executionIsolation.available,
});
