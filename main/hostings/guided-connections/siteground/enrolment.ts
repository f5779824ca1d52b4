import { z } from 'zod';
import {
  hostingRequests,
  SITEGROUND_PORT,
  type SiteGroundGrant,
  type SiteGroundServer,
  siteGroundRequests,
  siteGroundServer,
} from '../../../../shared/cloud/index.ts';
import { pause } from '../../../base/time-limit/index.ts';
import {
  BrowserBridgeError,
  type BrowserBridgeSession,
  isRetryable,
  wasDone,
} from '../../../browser-bridge/index.ts';
import { ask, type CloudCall } from '../../../cloud/call/index.ts';

const toolsPage = z.object({
  page: z.enum(['account', 'tools']),
  actions: z.array(z.string().max(40)).max(20),
  /** By which one page of the list differs from the next. */
  domains: z.array(z.string().max(253)).max(1000).optional(),
  view: z.enum(['owned', 'collaborations', 'unknown']).optional(),
  signedIn: z.boolean().optional(),
  exactSite: z.boolean().optional(),
  manager: z.boolean().optional(),
  publicKey: z.string().max(8192).optional(),
  server: siteGroundServer.optional(),
});
type ToolsPage = z.infer<typeof toolsPage>;

const SECOND = 1000;
const LONGEST = 600 * SECOND;
const STANDSTILL = 45 * SECOND;
/** Site Tools fill their menu a while after they have opened. */
const SETTLING = 20 * SECOND;
const MOST_ACTIONS = 60;

type Phase =
  'find-website' | 'open-site-tools' | 'ssh-keys' | 'install-key' | 'read-key' | 'verify';

const PHASES: Record<Phase, (target: string) => string> = {
  'find-website': (target) =>
    `Trellane could not open ${target} from SiteGround’s website list. Leave the SiteGround tab alone and retry.`,
  'open-site-tools': (target) =>
    `Trellane could not confirm that SiteGround opened Site Tools for ${target}. Open its Site Tools once in Chrome to check your access, then retry.`,
  'ssh-keys': (target) =>
    `Trellane could not reach SSH Keys Manager in Site Tools for ${target}. Check that your access includes Devs → SSH Keys Manager, then retry.`,
  'install-key': (target) =>
    `SiteGround did not confirm the import of Trellane’s key for ${target}. Prepared access was preserved for retry.`,
  'read-key': (target) =>
    `Trellane could not read back its imported key in SSH Keys Manager for ${target}. Prepared access was preserved for retry.`,
  verify: (target) =>
    `Trellane could not confirm the server access for ${target}. Prepared access was preserved for retry.`,
};
const noSsh = (target: string) =>
  `Site Tools for ${target} does not show Devs → SSH Keys Manager, so this website is likely shared with you without SSH access. Ask the owner to give SSH permission or connect it from the owner account.`;

/** Which of the offered controls comes first, before the key is prepared and after. */
const TO_ADDRESS = ['devs', 'ssh-manager', 'credentials-menu', 'ssh-credentials'];
const TO_KEY = [
  'close-credentials',
  'devs',
  'ssh-manager',
  'key-menu',
  'public-key',
  'import-tab',
  'install-key',
];
const PHASE_AFTER: Partial<Record<string, Phase>> = {
  'site-tools': 'open-site-tools',
  'install-key': 'install-key',
  'key-menu': 'read-key',
  'public-key': 'read-key',
};

interface EnrolmentOptions {
  place: { org: string; hosting: string };
  api: CloudCall;
  signal: AbortSignal;
  browser: BrowserBridgeSession;
  /** The website whose server account is set up. */
  target: string;
  update: (message: string, isVerifying?: boolean) => void;
}

/** Gives the service access to one website's server account, with the person's own browser at SiteGround. */
export async function enrollSiteGroundWebsite(options: EnrolmentOptions): Promise<void> {
  const enrolment = new Enrolment(options);
  try {
    await enrolment.run();
  } catch (error) {
    if (!options.signal.aborted) enrolment.report(error);
    throw error instanceof StepFailure || !isOfBrowser(error)
      ? error
      : new StepFailure(PHASES[enrolment.phase](options.target));
  }
}

/** Its sentence says at which step the browser has failed. */
class StepFailure extends Error {}

const isOfBrowser = (error: unknown) =>
  error instanceof BrowserBridgeError || error instanceof z.ZodError;

class Enrolment {
  phase: Phase = 'find-website';
  readonly #options: EnrolmentOptions;
  readonly #until = Date.now() + LONGEST;
  #grant: SiteGroundGrant | undefined;
  #server: SiteGroundServer | undefined;
  #serverId = '';
  #lastAction: string | undefined;
  #lastText = '';
  #progressAt = Date.now();
  #actions = 0;
  #hasOpenedOwned = false;
  #hasOpenedTools = false;
  #withoutSshSince = 0;
  #seen: Partial<ToolsPage> = {};
  #op: string | null = null;

  constructor(options: EnrolmentOptions) {
    this.#options = options;
  }

  /** Nothing of a page, a key or a token is in it. */
  report(error: unknown) {
    const { page, view = null, actions } = this.#seen;
    console.warn(
      '[trellane:siteground-enrollment] key-install-failed',
      JSON.stringify({
        step: this.phase,
        cause: isOfBrowser(error) ? 'browser-bridge' : 'trellane-check',
        op: isOfBrowser(error) ? this.#op : null,
        lastAction: this.#lastAction ?? null,
        siteToolsOpened: this.#hasOpenedTools,
        keyPrepared: this.#grant !== undefined,
        page,
        view,
        actions,
      }),
    );
  }

  async run() {
    const { signal, update } = this.#options;
    while (Date.now() < this.#until) {
      signal.throwIfAborted();
      const page = await this.#observe();
      if (page === 'sign-in') {
        this.#progressAt = Date.now();
        // It ends on the account's first page, from which the way to the tools is taken anew.
        this.#hasOpenedOwned = false;
        this.#hasOpenedTools = false;
        this.#lastAction = undefined;
        update('SiteGround asked you to sign in again. Sign in in Chrome; Trellane continues.');
        await pause(1.5 * SECOND, signal);
        continue;
      }
      if (page && (await this.#advance(page))) return;
      await pause(SECOND, signal);
    }
    throw new Error('SiteGround setup timed out. Prepared access was preserved.');
  }

  /** Nothing while the page cannot be read. */
  async #observe(): Promise<ToolsPage | 'sign-in' | undefined> {
    const { browser, signal, target } = this.#options;
    this.#op = 'inspect';
    try {
      const page = toolsPage.parse(
        await browser.request('inspect', { target, ...this.#keyName() }),
      );
      return page.signedIn === false ? 'sign-in' : page;
    } catch (error) {
      signal.throwIfAborted();
      const plain = await browser.request('inspect').catch(() => undefined);
      if (Object(plain).signedIn === false) return 'sign-in';
      if (isRetryable(error) && !this.#stands()) return undefined;
      throw error;
    }
  }

  /** Takes the next step on a page, if there is one. Answers whether the access is there. */
  async #advance(page: ToolsPage): Promise<boolean> {
    const { target, browser } = this.#options;
    if (this.#server && page.server && !isSame(page.server, this.#server))
      throw new Error('SiteGround server identity changed during setup.');
    this.#seen = page;
    if (page.page === 'tools' && ['find-website', 'open-site-tools'].includes(this.phase))
      this.phase = 'ssh-keys';
    this.#refuseWithoutSsh(page);
    if (page.page === 'account' && this.#hasOpenedTools) {
      if (this.#stands())
        throw new Error(
          `SiteGround returned to its account page instead of opening Site Tools for ${target}. Open its Site Tools once in Chrome to check your access, then retry.`,
        );
      return false;
    }
    const action = this.#next(page);
    const text = JSON.stringify(page);
    const isRepeated = action === this.#lastAction && text === this.#lastText;
    if (!action || (isRepeated && !this.#stands())) {
      if (this.#stands()) throw new Error(this.#standstill(page));
      return false;
    }
    if (isRepeated || ++this.#actions > MOST_ACTIONS)
      throw new Error(
        'SiteGround setup could not confirm progress. Prepared access was preserved.',
      );

    await this.#checkpoint();
    if (action === 'verify') return this.#verify();
    if (action === 'prepare-access') await this.#prepare(page);
    else {
      this.phase = PHASE_AFTER[action] ?? this.phase;
      const isInstall = action === 'install-key';
      this.#op = `${isInstall ? 'siteground-install' : 'siteground-act'}:${action}`;
      const press = isInstall
        ? browser.request('siteground-install', { target, grant: this.#grant })
        : browser.request('siteground-act', { target, action, ...this.#keyName() });
      // What came of a press that met a moving page is seen on the next one.
      if (!(await wasDone(press))) return false;
      if (action === 'websites') this.#hasOpenedOwned = true;
      if (action === 'site-tools') this.#hasOpenedTools = true;
      if (isInstall) this.phase = 'read-key';
    }
    this.#lastAction = action;
    this.#lastText = text;
    this.#progressAt = Date.now();
    return false;
  }

  #next({ page, actions, view, exactSite, manager, server, publicKey }: ToolsPage) {
    const first = (names: readonly string[]) => names.find((name) => actions.includes(name));
    if (page === 'account') {
      const found = first(['site-tools', 'next-page']);
      if (found) return found;
      if (!this.#hasOpenedOwned && actions.includes('websites')) return 'websites';
      return this.#hasOpenedOwned && view === 'owned' ? first(['collaborations']) : undefined;
    }
    if (!exactSite) return;
    if (!this.#grant) return manager && server ? 'prepare-access' : first(TO_ADDRESS);
    if (!publicKey) return first(TO_KEY);
    if (keyIdentity(publicKey) !== keyIdentity(this.#grant.publicKey))
      throw new Error(
        'The existing key does not match Trellane’s prepared key. No key was replaced.',
      );
    return 'verify';
  }

  #refuseWithoutSsh({ page, exactSite, manager, actions }: ToolsPage) {
    const hasTools = manager || actions.includes('devs') || actions.includes('ssh-manager');
    if (page !== 'tools' || !exactSite || hasTools || this.#grant) {
      this.#withoutSshSince = 0;
      return;
    }
    this.#withoutSshSince ||= Date.now();
    if (Date.now() - this.#withoutSshSince > SETTLING) throw new Error(noSsh(this.#options.target));
  }

  async #prepare({ server }: ToolsPage) {
    const { api, place, target, update } = this.#options;
    if (server?.hostname !== `ssh.${target}` || server.port !== SITEGROUND_PORT)
      throw new Error('SiteGround’s SSH endpoint does not match the selected website.');
    const { serverId } = await ask(api, siteGroundRequests.saveServer, { ...place, body: server });
    await this.#checkpoint();
    const body = { serverId, server };
    this.#grant = await ask(api, siteGroundRequests.prepareAccess, { ...place, body });
    this.#server = server;
    this.#serverId = serverId;
    update('Installing Trellane’s server access key…');
  }

  async #verify(): Promise<true> {
    const { api, place, signal, update } = this.#options;
    this.phase = 'verify';
    update('Testing the saved server access…', true);
    const { ok, error } = await ask(api, siteGroundRequests.verifyServer, {
      ...place,
      body: { serverId: this.#serverId, expectedPublicKey: this.#grant?.publicKey ?? '' },
    });
    signal.throwIfAborted();
    if (!ok) throw new Error(error || 'Server access could not be verified.');
    const { sitegroundAccess } = await this.#checkpoint();
    if (!sitegroundAccess?.servers[this.#serverId]?.verifiedAt)
      throw new Error('Server access could not be read back.');
    return true;
  }

  async #checkpoint() {
    const { api, place, target } = this.#options;
    const { host, connection } = await ask(api, hostingRequests.connectionContext, place);
    if (
      host.provider !== 'siteground' ||
      !connection.sitegroundInventory?.websites.includes(target)
    )
      throw new Error('Hosting inventory changed. Refresh and choose the website again.');
    return connection;
  }

  #standstill({ page, manager, server }: ToolsPage) {
    return page === 'tools' && manager && !server && !this.#grant
      ? `SiteGround did not show the SSH address for ${this.#options.target}. It is shown only in a key's SSH Credentials, which needs the latest Brightfen Browser Bridge. Nothing was changed.`
      : 'SiteGround did not show the expected setup step. Prepared access was preserved for retry.';
  }

  #stands = () => Date.now() - this.#progressAt > STANDSTILL;
  #keyName = () => this.#grant && { keyName: this.#grant.keyName };
}

const isSame = (one: SiteGroundServer, other: SiteGroundServer) =>
  JSON.stringify(one) === JSON.stringify(other);

/** Its kind and body; what is written behind them is a comment. */
export const keyIdentity = (key: string) => key.trim().split(/\s+/).slice(0, 2).join(' ');
