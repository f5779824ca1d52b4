import type { BrowserBridge } from '../browser-bridge/index.ts';
import type { SiteCopyNative } from '../copies/jobs/index.ts';
import type { LocalWordPress } from '../local/app/index.ts';
import type { LocalRepositories, LocalRepositoriesOptions } from '../repositories/mirrors/index.ts';

export type DesktopSystem = 'macos' | 'windows' | 'linux';
export type AiTool = 'claude-code' | 'codex';

/**
 * Everything that differs from one operating system to the next. It is chosen once at start-up; the
 * rest of the program asks this record and never the system itself. A feature that a system lacks is a
 * member that says so.
 */
export interface DesktopPlatform {
  os: DesktopSystem;
  /** Shell of local website terminals; without one there are no terminals. */
  terminalShell?: string;
  /** Starts a program under a sandbox policy. */
  sandboxLauncher: string;
  localWordPress: LocalWordPress;
  browserBridge: BrowserBridge;
  signIn: { persistent: boolean };
  localSsh: { identity: 'agent' | 'file'; temporaryRoot(): string };
  siteCopyNative: SiteCopyNative;
  localWorkspace: {
    createRepositories(options: LocalRepositoriesOptions): LocalRepositories;
  };
  providerRuntime: ProviderRuntime;
  executionIsolation: { available: boolean; restrictedCodexSandbox(): Promise<string> };
  /** Installs what agents read in a person's profile and returns the folder that holds it. */
  bundledCore: { prepare(base: string, identity: CoreIdentity): Promise<string> };
  updater: PlatformUpdater;
}

/** A process as the system lists it; `started` is in milliseconds, of which a system may know only the seconds. */
export interface RunningProcess {
  pid: number;
  parent: number;
  /** The process group; none on Windows. */
  group: number;
  started: number;
}

/** A program together with everything that it starts. */
export interface ProcessFamily {
  /** Whether the program must be started as the leader of a process group. */
  detached: boolean;
  /** Ends all of it; does nothing when it has ended. */
  end(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void;
  /** Whether something that the program started outlives it. */
  remains(pid: number): boolean;
  /** Everything that runs on this computer. */
  list(): Promise<RunningProcess[]>;
}

/** Where the AI tools of a system are, and in which surroundings they run. */
export interface ProviderRuntime {
  available: boolean;
  processes: ProcessFamily;
  /** Runs an installer script; absent where the system offers no installation. */
  installer?(script: string): { executable: string; args: string[] };
  /** The places to try, in this order. */
  candidates(provider: AiTool, home: string): string[];
  /** A native run gets the app's own environment, a restricted one only what it cannot do without. */
  environment(native: boolean, ambient: NodeJS.ProcessEnv, home: string): NodeJS.ProcessEnv;
}

interface CoreIdentity {
  userId: string;
  orgId: string;
}

export interface PlatformUpdater {
  available: boolean;
  /** Whether the system looks at a downloaded package before it counts as ready. */
  downloadedStatus: 'verifying' | 'ready';
  unavailableNote?: string;
  onPackageVerified(callback: () => void): void;
  /** True when only the person can install the release, as the system can't tell who has signed the running app. */
  recoverRunningSignatureFailure(message: string, downloaded: boolean): boolean;
  /** Present where the system installs a release only after the app has quit. */
  afterQuitInstall?: {
    installerRunning(): Promise<boolean>;
    reopenWhenInstalled(version: string, remainingMs: number): Promise<void>;
  };
}
