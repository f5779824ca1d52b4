import { randomUUID } from 'node:crypto';
import type { HostingChatProgress } from '../../../shared/bridge/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import {
  type BrowserBridge,
  BrowserBridgeError,
  type BrowserBridgeSession,
} from '../../browser-bridge/index.ts';
import type { PreparedAccess } from './access.ts';
import { type Control, type Page, page } from './controls.ts';

const LONGEST = 15 * 60_000;
const SECOND = 1000;
/** How often a page is looked at that may still be loading. */
const FIRST_OBSERVATION = { attempts: 8, delay: SECOND };
const ALIVE_CHECK = { attempts: 3, delay: SECOND };

export interface ChatOwner {
  userId: string;
  orgId: string;
  chatId: string;
}

const STOPPED = 'Browser session stopped';

export const isRefused = (error: unknown): boolean =>
  error instanceof BrowserBridgeError && error.failure === 'refused';

/** One conversation's way into a GoDaddy account. It outlives a reply, so that the next one goes on with it. */
export class HostingBrowserSession {
  readonly owner: ChatOwner;
  readonly hostingId: string;
  readonly progress: HostingChatProgress = {
    signedIn: false,
    hostingFound: false,
    cpanelOpen: false,
  };
  access: PreparedAccess | undefined;
  /** The page as the agent has seen it last. */
  #page: Page | undefined;
  #browser: BrowserBridgeSession | undefined;
  readonly #ending = new AbortController();

  constructor(owner: ChatOwner, hostingId: string) {
    this.owner = owner;
    this.hostingId = hostingId;
  }

  get isLive(): boolean {
    return this.#browser !== undefined && !this.#ending.signal.aborted;
  }

  isOf({ userId, orgId, chatId }: ChatOwner, hostingId: string): boolean {
    const { owner } = this;
    return (
      owner.userId === userId &&
      owner.orgId === orgId &&
      owner.chatId === chatId &&
      this.hostingId === hostingId
    );
  }

  /** Opens the browser; the session ends by itself with the connection, or after a quarter of an hour. */
  async open(bridge: BrowserBridge, onEnd: () => void): Promise<void> {
    const { signal } = this.#ending;
    const runId = randomUUID();
    const { orgId } = this.owner;
    const limit = setTimeout(() => this.#ending.abort(), LONGEST).unref();
    const end = () => {
      clearTimeout(limit);
      onEnd();
    };
    signal.addEventListener('abort', end, { once: true });
    this.#browser = await bridge.open(
      { runId, orgId, hostingId: this.hostingId },
      signal,
      () => this.#ending.abort(),
      { provider: 'godaddy', mode: 'chat' },
      (isWaiting) => {
        if (isWaiting) bridge.showConnection(runId).catch(() => {});
      },
    );
    this.assertLive();
  }

  async request(op: string, fields?: object): Promise<unknown> {
    if (!this.#browser || !this.isLive)
      throw new SafeToolError('Start this hosting browser session first');
    return this.#browser.request(op, fields);
  }

  assertLive() {
    if (this.#ending.signal.aborted) throw new SafeToolError(STOPPED);
  }

  /** The page as it is now; by it the person sees how far their AI has come. */
  async observe(): Promise<unknown> {
    const observation = await this.request('page-observe');
    this.#page = page.safeParse(observation).data;
    noteObservation(this.progress, observation);
    return observation;
  }

  /** What would be pressed, if the agent still means this page. */
  controlAt(snapshot: string | undefined, reference: string | undefined): Control | undefined {
    const seen = snapshot === this.#page?.snapshot ? this.#page : undefined;
    const control = seen?.controls.find((one) => one.reference === reference);
    return seen && control && { ...control, page: `${seen.title} (${seen.origin})` };
  }

  firstObservation = () => this.patiently(() => this.observe(), FIRST_OBSERVATION);
  aliveObservation = () => this.patiently(() => this.observe(), ALIVE_CHECK);

  /** Tries again for a while what the extension refuses, because its page may be loading. The last refusal stands. */
  async patiently<Result>(
    work: () => Promise<Result>,
    { attempts, delay }: { attempts: number; delay: number },
  ): Promise<Result> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await work();
      } catch (error) {
        if (attempt === attempts || !isRefused(error) || !this.isLive) throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, delay));
      this.assertLive();
    }
  }

  /** The connection goes first, so that nothing more is done in the browser. */
  async end(): Promise<void> {
    this.#ending.abort();
    await this.#browser?.close();
  }
}

/** Where each part of GoDaddy lives. What comes later has the earlier behind it. */
function noteObservation(progress: HostingChatProgress, observation: unknown) {
  const { origin } = Object(observation) as { origin?: unknown };
  const host = typeof origin === 'string' ? URL.parse(origin)?.hostname : undefined;
  if (!host) return;
  const isCpanel = host.endsWith('.secureserver.net');
  const isHosting = isCpanel || host === 'host.godaddy.com';
  if (isCpanel) progress.cpanelOpen = true;
  if (isHosting) progress.hostingFound = true;
  if (isHosting || host === 'account.godaddy.com') progress.signedIn = true;
}
