import type { UpdateRequest, UpdateState } from '../../../shared/bridge/index.ts';
import { updateFailures } from '../../../shared/updates.ts';
import type { PlatformUpdater } from '../../platform/index.ts';
import type { AutoUpdater, AutoUpdaterEvents, ReleaseInformation } from './auto-updater.ts';
import { classifyUpdateFailure, messageOf } from './failure.ts';
import { releaseNotesText } from './release-notes.ts';
import {
  type Installers,
  policyOffers,
  readReleasePolicy,
  releaseEligibility,
} from './release-policy.ts';

const FIRST_CHECK_DELAY = 15_000;
const CHECK_INTERVAL = 3_600_000;
const PREPARE_TIMEOUT = 600_000;

type Ring = UpdateState['accountRing'];

export interface UpdatesOptions {
  appVersion: string;
  packaged: boolean;
  windows: boolean;
  updater: PlatformUpdater;
  /** The address below which the releases lie, without a slash at its end. */
  feedBase: string;
  readRing: () => Promise<Ring>;
  isBusy: () => boolean;
  /** Asks the person about whatever else a restart ends. */
  mayRestart: () => Promise<boolean>;
  autoInstall: () => boolean;
  /** Answers what is stored then. */
  saveAutoInstall: (enabled: boolean) => Promise<boolean>;
  openExternal: (address: string) => Promise<void>;
  publish: (state: UpdateState) => void;
  load: (windows: boolean, events: AutoUpdaterEvents) => Promise<AutoUpdater>;
}

/** What is known of one release; all of it is replaced together. */
type Release = Pick<
  UpdateState,
  'version' | 'notes' | 'progress' | 'downloadUrl' | 'error' | 'note' | 'prepared'
>;

interface ReadyRelease {
  release: Release;
  installers?: Installers;
}

/** One look at the feed, from its start to its end. */
interface Check {
  /** Of the feed as it was then. */
  generation: number;
  shown?: Pick<Release, 'version' | 'notes'>;
  ready?: ReadyRelease;
  policy?: { content: unknown };
}

/** Keeps the installed app current: finds the next version, downloads it and installs it at quitting or when asked. */
export class UpdateController {
  readonly #options: UpdatesOptions;
  readonly #enabled: boolean;
  #status: UpdateState['status'] = 'idle';
  #release: Release = {};
  #lastCheckedAt?: string;

  #ring: Ring = 'stable';
  #ringIsKnown = false;
  #channel: UpdateState['channel'] = 'stable';
  #configured?: UpdateState['channel'];
  /** Rises whenever another feed counts, so that what was asked of the former one is left alone. */
  #generation = 0;

  #check?: Check;
  #installers?: Installers;
  #isSigned = true;
  #downloaded = false;
  #installRequested = false;
  #installOnQuit = false;
  /** On a Mac: the version whose package the system was given last, and the one that it has verified and installs. */
  #handedOver?: string;
  #held?: string;
  /** Versions whose signature or checksum was wrong. */
  readonly #rejected = new Set<string>();

  #loading?: Promise<AutoUpdater>;
  #updater?: AutoUpdater;
  #hourly?: NodeJS.Timeout;
  #preparation?: NodeJS.Timeout;

  constructor(options: UpdatesOptions) {
    this.#options = options;
    const { packaged, updater } = options;
    this.#enabled = packaged && updater.available;
    if (this.#enabled) updater.onPackageVerified(() => this.#verified());
    else {
      this.#status = 'disabled';
      const note = packaged
        ? (updater.unavailableNote ?? 'Updates are unavailable on this platform.')
        : 'Development build. Updates are disabled.';
      this.#release = { note };
    }
  }

  state(): UpdateState {
    const installsOnQuit = this.#installsOnQuit();
    return {
      status: this.#status,
      appVersion: this.#options.appVersion,
      channel: this.#channel,
      accountRing: this.#ring,
      override: null,
      autoInstall: this.#options.autoInstall(),
      ...this.#release,
      ...(installsOnQuit && { installsOnQuit }),
      ...(this.#lastCheckedAt && { lastCheckedAt: this.#lastCheckedAt }),
    };
  }

  start() {
    this.#applyAutoInstall();
    this.#push();
    if (!this.#enabled) return;
    setTimeout(() => this.#look('automatic'), FIRST_CHECK_DELAY).unref();
    this.#hourly = setInterval(() => this.#look('automatic'), CHECK_INTERVAL).unref();
  }

  stop() {
    clearInterval(this.#hourly);
    clearTimeout(this.#preparation);
  }

  /** Whether the person has chosen to start the next version now. */
  get isRestarting(): boolean {
    return this.#installRequested;
  }

  /** The version that this quit hands to the system for installation. */
  pendingInstall(): string | undefined {
    return this.#installRequested ? this.#release.version : this.#installsOnQuit();
  }

  /** A Mac takes back nothing that it has verified, whatever is switched or found afterwards. */
  #installsOnQuit(): string | undefined {
    if (this.#held) return this.#held;
    const { version, prepared } = this.#release;
    return this.#status === 'ready' && prepared && this.#installOnQuit ? version : undefined;
  }

  /** Nobody's ring counts any more, nor a release that only it had. */
  signedOut() {
    this.#ring = 'stable';
    this.#ringIsKnown = false;
    if (this.#configureFeed()) this.#forget();
    this.#push();
  }

  async handle(request: UpdateRequest): Promise<UpdateState> {
    switch (request.action) {
      case 'status':
        return this.state();
      case 'refresh':
        return this.refresh();
      case 'check':
      case 'download':
        return this.#look('manual');
      case 'install':
        await this.#install();
        return this.state();
      case 'set-auto-install':
        return this.#setAutoInstall(request.enabled);
      case 'open-download':
        await this.#openDownload();
        return this.state();
      case 'set-channel':
        throw new Error('Update channels are managed on your account.');
    }
  }

  /** Somebody else may be signed in, or their ring may have changed. */
  async refresh(): Promise<UpdateState> {
    if (!this.#enabled) return this.state();
    if (await this.#refreshRing()) {
      this.#forget();
      return this.#look('manual');
    }
    this.#push();
    return this.state();
  }

  async #look(asked: 'automatic' | 'manual'): Promise<UpdateState> {
    const isWorking = ['downloading', 'verifying'].includes(this.#status);
    const isDone = asked === 'automatic' && this.#status === 'ready';
    if (!this.#enabled || this.#check || isWorking || isDone) return this.state();
    const { version, notes } = this.#release;
    const check: Check = {
      generation: this.#generation,
      ...(version && { shown: { version, ...(notes && { notes }) } }),
      ...(this.#downloaded &&
        this.#status === 'ready' && {
          ready: { release: this.#release, installers: this.#installers },
        }),
    };
    this.#check = check;
    try {
      await this.#refreshRing();
      this.#clearRelease();
      this.#show('checking');
      const { feedBase, windows } = this.#options;
      const generation = this.#generation;
      const content = await readReleasePolicy(feedBase, windows);
      if (generation !== this.#generation) return this.state();
      check.policy = { content };
      const updater = await this.#load();
      await updater.check();
    } catch (error) {
      // The updater has told of its own failures already.
      if (this.#status === 'checking') this.#fail(error);
    } finally {
      this.#check = undefined;
    }
    return this.state();
  }

  #load(): Promise<AutoUpdater> {
    const events: AutoUpdaterEvents = {
      checking: () => {
        if (this.#check?.policy) this.#show('checking');
      },
      available: (release) => this.#offered(release),
      notAvailable: () => {
        this.#clearRelease();
        this.#show('idle', { checked: true });
      },
      progress: (percent) => {
        if (this.#status !== 'downloading') return;
        this.#release = { ...this.#release, progress: Math.round(percent) };
        this.#push();
      },
      downloaded: (release) => this.#arrived(release),
      missing: (error) => this.#missing(error),
      failed: (error) => this.#fail(error),
    };
    this.#loading ??= this.#options.load(this.#options.windows, events).then(
      (updater) => {
        this.#updater = updater;
        updater.installOnQuit(this.#installOnQuit);
        this.#tellFeed();
        return updater;
      },
      (error) => {
        this.#loading = undefined;
        throw error;
      },
    );
    return this.#loading;
  }

  #offered(offered: ReleaseInformation) {
    if (!this.#check?.policy) return;
    this.#downloaded = false;
    const { feedBase, windows } = this.#options;
    const { content } = this.#check.policy;
    const eligibility = releaseEligibility(content, this.#channel, offered, feedBase, windows);
    if (!eligibility)
      return this.#fail(new Error('Release policy does not match the offered package'));
    const { version } = offered;
    const notes = releaseNotesText(offered.releaseNotes);
    const { automatic, downloadUrl } = eligibility;
    this.#release = { version, ...(notes && { notes }), downloadUrl, progress: 0 };
    this.#show(automatic ? 'available' : 'manual', { checked: true });
    if (this.#rejected.has(version))
      return this.#fail(new Error('Update signature previously rejected'));
    this.#installers = eligibility.installers;
    this.#isSigned = eligibility.signed;
    if (automatic) this.#download();
  }

  #download() {
    this.#show('downloading');
    this.#applyAutoInstall();
    this.#updater?.download(this.#isSigned).catch((error) => {
      if (this.#status === 'downloading') this.#fail(error);
    });
  }

  #arrived({ version, releaseNotes }: ReleaseInformation) {
    if (this.#status !== 'downloading' || this.#release.version !== version) return;
    this.#downloaded = true;
    const preparesFirst = this.#options.updater.downloadedStatus === 'verifying';
    const isHandedOver = preparesFirst && this.#installOnQuit;
    const notes = releaseNotesText(releaseNotes) ?? this.#release.notes;
    this.#release = {
      ...this.#release,
      ...(notes && { notes }),
      progress: 100,
      prepared: !preparesFirst,
    };
    if (isHandedOver) this.#awaitPreparation();
    this.#show(isHandedOver ? 'verifying' : 'ready', { checked: true });
    if (this.#options.windows) this.#applyAutoInstall();
  }

  /** The system has looked at the package, and holds it ready. */
  #verified() {
    this.#held = this.#handedOver;
    if (!this.#downloaded || !['verifying', 'ready'].includes(this.#status)) return;
    clearTimeout(this.#preparation);
    this.#release = { ...this.#release, prepared: true };
    this.#show('ready', { checked: true });
    if (!this.#installRequested) return;
    // A response that has begun meanwhile isn't cut off: the person can ask again.
    if (this.#options.isBusy()) this.#installRequested = false;
    else this.#updater?.quitAndInstall();
  }

  #awaitPreparation() {
    this.#handedOver = this.#release.version;
    clearTimeout(this.#preparation);
    this.#preparation = setTimeout(() => {
      if (this.#status === 'verifying')
        this.#fail(new Error('The update was not prepared in time'));
    }, PREPARE_TIMEOUT).unref();
  }

  #missing(error: Error) {
    const check = this.#check;
    if (this.#status !== 'checking') return this.#fail(error);
    if (this.#keepReady(error)) return;
    if (check?.shown && check.generation === this.#generation) return this.#fail(error);
    this.#clearRelease();
    this.#release = { note: 'No release has been published for this channel yet.' };
    this.#show('idle', { checked: true });
  }

  /** Never ends anything but this update: the running version stays usable, and the next check comes. */
  #fail(error: unknown) {
    if (this.#keepReady(error)) return;
    const { windows, updater } = this.#options;
    if (windows) this.#setInstallOnQuit(false);
    console.error('[updates]', error);
    clearTimeout(this.#preparation);
    this.#installRequested = false;
    const wasDownloaded = this.#downloaded || this.#status === 'manual';
    this.#downloaded = false;
    const { error: _former, ...release } = this.#release;
    if (updater.recoverRunningSignatureFailure(messageOf(error), wasDownloaded)) {
      this.#release = release;
      this.#show('manual', { checked: true });
      return;
    }
    const kind = classifyUpdateFailure(error);
    if (kind === 'verification' && release.version) this.#rejected.add(release.version);
    this.#release = {
      ...(!release.version && this.#check?.shown),
      ...release,
      error: updateFailures[kind],
    };
    this.#show('error', { checked: true });
  }

  /** A check that failed takes no release away that was ready before it. */
  #keepReady(error: unknown): boolean {
    const { ready, generation, policy } = this.#check ?? {};
    const { windows } = this.#options;
    if (!ready || generation !== this.#generation || this.#status !== 'checking') return false;
    const { version } = ready.release;
    if (!policyOffers(policy?.content, this.#channel, version, ready.installers, windows))
      return false;
    console.error('[updates]', error);
    this.#downloaded = true;
    this.#installers = ready.installers;
    const { error: _error, note: _note, ...release } = ready.release;
    this.#release = release;
    this.#show('ready');
    if (windows) this.#applyAutoInstall();
    return true;
  }

  async #install() {
    this.#demandInstallable();
    if (!(await this.#options.mayRestart())) return;
    this.#demandInstallable();
    this.#installRequested = true;
    if (this.#release.prepared) return this.#updater?.quitAndInstall();
    // The system may still hold an earlier version, and would install that one.
    this.#awaitPreparation();
    this.#show('verifying');
    this.#updater?.handOver();
  }

  #demandInstallable() {
    if (this.#status !== 'ready') throw new Error('No downloaded update is ready to install.');
    if (this.#options.isBusy())
      throw new Error('Finish or stop the current response before updating.');
  }

  async #setAutoInstall(enabled: boolean): Promise<UpdateState> {
    const stored = await this.#options.saveAutoInstall(enabled);
    this.#applyAutoInstall();
    this.#push();
    if (stored && this.#downloaded && this.#status === 'ready') {
      // Only a download arranges for the installation at quitting. It finds its file again.
      if (this.#options.windows) this.#download();
      else if (!this.#release.prepared) return this.#look('manual');
    }
    return this.state();
  }

  async #openDownload() {
    if (this.#status !== 'manual')
      throw new Error('This update does not require manual installation.');
    const { downloadUrl } = this.#release;
    if (!downloadUrl?.startsWith(`${this.#options.feedBase}/`))
      throw new Error('No installer is available for this update.');
    await this.#options.openExternal(downloadUrl);
  }

  #applyAutoInstall() {
    if (!this.#enabled) return;
    // On Windows the flag alone starts the installer: during a download that would be the one of an earlier release.
    const isPossible = !this.#options.windows || (this.#downloaded && this.#status === 'ready');
    this.#setInstallOnQuit(this.#options.autoInstall() && isPossible);
  }

  #setInstallOnQuit(enabled: boolean) {
    this.#installOnQuit = enabled;
    this.#updater?.installOnQuit(enabled);
  }

  /** Reads the ring of who is signed in, and tells whether another feed counts since. */
  async #refreshRing(): Promise<boolean> {
    try {
      this.#ring = await this.#options.readRing();
      this.#ringIsKnown = true;
    } catch (error) {
      if (!this.#ringIsKnown || /sign in/i.test(messageOf(error))) this.#ring = 'stable';
    }
    return this.#configureFeed();
  }

  #configureFeed(): boolean {
    this.#channel = this.#ring === 'team' ? 'team' : 'stable';
    if (!this.#enabled || this.#channel === this.#configured) return false;
    this.#configured = this.#channel;
    this.#generation++;
    if (this.#check) this.#check.policy = undefined;
    this.#tellFeed();
    return true;
  }

  #tellFeed() {
    const channel = this.#configured === 'team' ? 'team' : 'latest';
    this.#updater?.configureFeed(this.#options.feedBase, channel);
  }

  /** What another feed has offered doesn't count any more. */
  #forget() {
    this.#updater?.cancelDownload();
    this.#clearRelease();
    this.#show('idle');
  }

  #clearRelease() {
    this.#release = {};
    this.#downloaded = false;
    this.#installRequested = false;
    this.#installers = undefined;
    clearTimeout(this.#preparation);
    if (this.#options.windows) this.#setInstallOnQuit(false);
  }

  #show(status: UpdateState['status'], { checked = false } = {}) {
    this.#status = status;
    if (checked) this.#lastCheckedAt = new Date().toISOString();
    this.#push();
  }

  #push() {
    this.#options.publish(this.state());
  }
}
