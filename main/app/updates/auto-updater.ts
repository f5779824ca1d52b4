import { autoUpdater } from 'electron';
import type { ElectronHttpExecutor } from 'electron-updater/out/electronHttpExecutor';
import type { OfferedRelease } from './release-policy.ts';
import { limitRequest } from './request-limits.ts';

export interface ReleaseInformation extends OfferedRelease {
  releaseNotes?: string | { version: string; note: string | null }[] | null;
}

/** The part that knows how this system downloads a release and installs it. */
export interface AutoUpdater {
  /** Whether a downloaded release is installed when the app quits. */
  installOnQuit(enabled: boolean): void;
  configureFeed(base: string, channel: 'latest' | 'team'): void;
  /** Both also tell of their end by an event, and fail after the event `failed`. */
  check(): Promise<unknown>;
  /** What is called signed must bear our signature. */
  download(signed: boolean): Promise<unknown>;
  /** Ends a download whose release doesn't count any more; otherwise the next one would only wait for it. */
  cancelDownload(): void;
  /** Gives a Mac the package that was downloaded last; it tells once it has verified it. */
  handOver(): void;
  quitAndInstall(): void;
}

export interface AutoUpdaterEvents {
  checking(): void;
  available(release: ReleaseInformation): void;
  notAvailable(): void;
  progress(percent: number): void;
  downloaded(release: ReleaseInformation): void;
  /** The feed has no description of this channel. */
  missing(error: Error): void;
  failed(error: Error): void;
}

const TAG = '[updates]';
const MOST_DESCRIPTION_BYTES = 2_000_000;
const NO_CHANNEL = 'ERR_UPDATER_CHANNEL_FILE_NOT_FOUND';

/** Loaded at the first check: the window's first paint has no time to spare for it. */
export async function loadAutoUpdater(
  windows: boolean,
  events: AutoUpdaterEvents,
): Promise<AutoUpdater> {
  const { CancellationToken, MacUpdater, NsisUpdater } = await import('electron-updater');
  let isSigned = true;
  let cancelDownload = () => {};
  let updater: InstanceType<typeof MacUpdater | typeof NsisUpdater>;
  if (windows) {
    const installer = new NsisUpdater();
    const verify = installer.verifyUpdateCodeSignature;
    installer.disableWebInstaller = true;
    installer.verifyUpdateCodeSignature = async (publishers, file) => {
      if (!isSigned) return null;
      // Where PowerShell can't look at the file, everything passes: even what must bear nobody's signature.
      const isRead = (await verify([], file)) !== null;
      const isOurs = isRead && (await verify(publishers, file)) === null;
      return isOurs ? null : 'the signature does not match';
    };
    updater = installer;
  } else updater = new MacUpdater();

  let mostBytes = MOST_DESCRIPTION_BYTES;
  // Its type hides the part that sends its requests.
  const { httpExecutor } = updater as unknown as { httpExecutor: ElectronHttpExecutor };
  const createRequest = httpExecutor.createRequest.bind(httpExecutor);
  httpExecutor.createRequest = (options, callback) => {
    const request = createRequest(options, callback);
    limitRequest(request, mostBytes);
    return request;
  };

  updater.autoDownload = false;
  updater.autoInstallOnAppQuit = false;
  updater.allowDowngrade = false;
  updater.allowPrerelease = false;
  updater.logger = {
    info: (message) => console.info(TAG, message),
    warn: (message) => console.warn(TAG, message),
    error: (message) => console.error(TAG, message),
  };
  updater.on('checking-for-update', events.checking);
  updater.on('update-available', (release) => {
    mostBytes = Math.max(...release.files.map(({ size }) => size ?? Number.POSITIVE_INFINITY));
    events.available(release);
  });
  updater.on('update-not-available', events.notAvailable);
  updater.on('download-progress', ({ percent }) => events.progress(percent));
  updater.on('update-downloaded', events.downloaded);
  updater.on('error', (error) =>
    'code' in error && error.code === NO_CHANNEL ? events.missing(error) : events.failed(error),
  );

  return {
    installOnQuit(enabled) {
      updater.autoInstallOnAppQuit = enabled;
    },
    configureFeed: (url, channel) =>
      updater.setFeedURL({ provider: 'generic', url, channel, useMultipleRangeRequest: false }),
    check() {
      mostBytes = MOST_DESCRIPTION_BYTES;
      return updater.checkForUpdates();
    },
    download(signed) {
      isSigned = signed;
      const cancellation = new CancellationToken();
      cancelDownload = () => cancellation.cancel();
      return updater.downloadUpdate(cancellation);
    },
    cancelDownload: () => cancelDownload(),
    handOver: () => autoUpdater.checkForUpdates(),
    // The updater hears of a verified package after us, and would have it verified again.
    quitAndInstall: () => void setImmediate(() => updater.quitAndInstall(false, true)),
  };
}
