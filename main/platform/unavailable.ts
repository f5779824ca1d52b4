import type { BrowserBridge } from '../browser-bridge/index.ts';
import type { SiteCopyNative } from '../copies/jobs/index.ts';
import type { LocalWordPress } from '../local/app/index.ts';
import { processGroup } from './process-family.ts';
import type { DesktopPlatform, DesktopSystem, PlatformUpdater, ProviderRuntime } from './record.ts';

/** This system cannot run the AI tools at all; callers tell it apart from a tool that failed. */
export class ProviderRuntimeUnavailableError extends Error {
  override name = 'ProviderRuntimeUnavailableError';
}

const fails = (sentence: string) => async (): Promise<never> => {
  throw new Error(sentence);
};

export function unavailableBrowserBridge(os: DesktopSystem): BrowserBridge {
  const refuse = fails(`Browser Bridge is not available in Trellane for ${os} yet.`);
  return {
    available: false,
    // What needs no browser waits for nothing, and what needs one says so itself.
    start: async () => ({ ready: true }),
    close() {},
    showSetup: refuse,
    showConnection: refuse,
    open: refuse,
  };
}

export function unavailableSiteCopyNative(os: DesktopSystem): SiteCopyNative {
  const sentence = `Verified local website copies are not available on ${os} yet.`;
  const refuse = fails(sentence);
  return {
    assertAvailable() {
      throw new Error(sentence);
    },
    isReady: async () => false,
    runtime: async () => null,
    php: async () => null,
    verifyDatabase: refuse,
    prepareRuntime: refuse,
    startPreview: refuse,
  };
}

/** For whoever has another way without them, and a sentence of its own. */
export function keepsCopies(native: SiteCopyNative): boolean {
  try {
    native.assertAvailable();
    return true;
  } catch {
    return false;
  }
}

export function unavailableLocalWorkspace(os: DesktopSystem): DesktopPlatform['localWorkspace'] {
  return {
    createRepositories: () => ({
      clear() {},
      handle: fails(`Local repositories are not available on ${os} yet.`),
    }),
  };
}

export function unavailableProviderRuntime(os: DesktopSystem): ProviderRuntime {
  const refuse = (): never => {
    throw new ProviderRuntimeUnavailableError(`Provider execution is not available on ${os} yet.`);
  };
  return {
    available: false,
    processes: processGroup,
    candidates: refuse,
    environment: refuse,
  };
}

export function unavailableExecutionIsolation(
  os: DesktopSystem,
): DesktopPlatform['executionIsolation'] {
  return {
    available: false,
    restrictedCodexSandbox: fails(
      `Restricted provider execution is not available on ${os} yet. If “Brightfen only on this computer” is on in Settings, switch it off.`,
    ),
  };
}

export function unavailableUpdater(os: DesktopSystem): PlatformUpdater {
  return {
    available: false,
    downloadedStatus: 'ready',
    unavailableNote: `Automatic updates are not available on ${os} yet.`,
    onPackageVerified() {},
    recoverRunningSignatureFailure: () => false,
  };
}

export const unavailableLocalWordPress: LocalWordPress = {
  async discover(_website, signal) {
    signal?.throwIfAborted();
    return {
      provider: 'local',
      state: 'unavailable',
      ready: false,
      candidates: [],
      note: 'Automatic Local discovery is unavailable on this platform. Continue with the supported provider procedure; readiness still needs verification.',
    };
  },
};
