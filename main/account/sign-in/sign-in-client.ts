import { createHash, randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { SignedInUser } from '../../../shared/bridge/index.ts';
import {
  currentSession,
  type DesktopSignIn,
  isSignInCallback,
  readSignInCallback,
  SIGN_IN_PATHS,
  type SignInCallback,
} from '../../../shared/cloud/index.ts';
import { cloudErrorMessage, diskIsFull, notReached } from '../../../shared/errors/index.ts';
import { SCHEME } from '../../../shared/product.ts';
import type { AuthStorage } from './auth-storage.ts';
import type { Secrets } from './secrets.ts';

/** What went wrong with a sign-in on this computer. */
export type Refused = 'opening' | 'keeping' | 'keepingOnFullDisk';

export type SignInClient = ReturnType<typeof createSignInClient>;

const COOKIE = 'trellane_cookie';
const TIME_LIMIT = 20_000;
const LONGEST_PAUSE = 60_000;

/** Signs in through the system browser and keeps the session cookie; nothing else here can set it. */
export function createSignInClient(options: {
  apiOrigin: string;
  storage: AuthStorage;
  secrets: Secrets;
  openBrowser: (address: string) => Promise<void>;
  /** Has whoever is here leave for this person first. Answers whether they do. */
  makeWay: (personId: string) => Promise<boolean>;
  onSignedIn: () => void;
  /** A link should have signed somebody in, and nobody is. The reason is a sentence, where there is one. */
  onFailed: (reason?: string) => void;
  /** The system refuses its secrets, or its disk: what was kept can't be opened, or whoever is in stays so until the app quits. */
  onRefused: (what: Refused) => void;
}) {
  const { apiOrigin, storage, secrets, openBrowser, makeWay } = options;
  const { onSignedIn, onFailed, onRefused } = options;
  /** Verifiers of the sign-ins that are open in the browser, by their state. */
  const attempts = new Map<string, string>();
  /** The states of those that the cloud is asked about. */
  const exchanging = new Set<string>();
  let opened = { sealed: '', cookie: '' };
  let refused: Refused | undefined;

  /** The session cookie's text; empty when nobody is signed in. */
  function getCookie(): string {
    const sealed = storage.getItem(COOKIE) ?? '';
    if (sealed !== opened.sealed) opened = { sealed, cookie: sealed && openSealed(sealed) };
    return opened.cookie;
  }

  function openSealed(sealed: string) {
    try {
      return secrets.open(sealed);
    } catch {
      // Otherwise it was sealed under another key, as after a copied profile.
      if (!canSeal()) onRefused('opening');
      return '';
    }
  }

  function canSeal() {
    try {
      secrets.seal('');
      return true;
    } catch {
      return false;
    }
  }

  function keep(cookie: string) {
    try {
      storage.setItem(COOKIE, secrets.seal(cookie));
      refused = undefined;
    } catch (error) {
      refused = cloudErrorMessage(error) === diskIsFull ? 'keepingOnFullDisk' : 'keeping';
      opened = { sealed: cookie, cookie };
      storage.setUnsaved(COOKIE, cookie);
    }
  }

  const send = (path: string, cookie: string, body?: unknown) =>
    fetch(new URL(path, apiOrigin), {
      method: body === undefined ? 'GET' : 'POST',
      headers: {
        cookie,
        origin: `${SCHEME}:/`,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: AbortSignal.timeout(TIME_LIMIT),
    });

  /** Who is signed in already has only opened an old link again. */
  function tellFailed(error?: unknown) {
    // The cloud was never asked.
    const reason = error instanceof TypeError ? cloudErrorMessage(error) : undefined;
    if (!getCookie()) onFailed(reason);
  }

  async function exchange({ person, ...callback }: SignInCallback) {
    const verifier = attempts.get(callback.state);
    if (!verifier) throw new Error('This process waits for no such sign-in.');
    if (!(await makeWay(person))) return;
    const response = await send(SIGN_IN_PATHS.token, '', { ...callback, code_verifier: verifier });
    const cookie = sessionCookie(response);
    await response.body?.cancel();
    if (!response.ok || !cookie) throw new Error('The sign-in could not be completed.');
    // The person may have signed out meanwhile, or another page was quicker.
    if (!attempts.has(callback.state)) return;
    attempts.clear();
    keep(cookie);
    onSignedIn();
  }

  return {
    getCookie,

    /** Who is signed in, or nobody. Fails when the cloud doesn't say it; that tells nothing about the session. */
    async readSession(): Promise<SignedInUser | null> {
      const response = await send(SIGN_IN_PATHS.session, getCookie());
      if (response.status === 401) return null;
      if (!response.ok) {
        await response.body?.cancel();
        throw new Error(notReached);
      }
      const session = currentSession.safeParse(await response.json());
      if (!session.success) throw new SyntaxError('Unexpected answer to the session check');
      return session.data?.user ?? null;
    },

    /** Opens the sign-in page; the sign-in itself ends with a link into the app. */
    async begin() {
      const verifier = randomBytes(32).toString('base64url');
      const query: DesktopSignIn = {
        client_id: 'trellane-desktop',
        code_challenge: createHash('sha256').update(verifier).digest('base64url'),
        state: randomBytes(32).toString('base64url'),
      };
      attempts.set(query.state, verifier);
      const page = new URL(SIGN_IN_PATHS.page, apiOrigin);
      page.search = new URLSearchParams(query).toString();
      await openBrowser(page.href);
    },

    /** Says once, to somebody who has just got in, that they have to sign in again after a restart. */
    tellRefusedKeeping() {
      if (refused) onRefused(refused);
      refused = undefined;
    },

    /** Links that come back from now on, or are being exchanged, sign nobody in. */
    cancel: () => attempts.clear(),

    /** Finishes a sign-in that this process began. No other link signs anybody in. */
    async complete(link: string) {
      if (!isSignInCallback(link)) return;
      const callback = readSignInCallback(link);
      if (!callback) return tellFailed();
      // A second press on the page's button sends the link again while the first is on its way.
      if (exchanging.has(callback.state)) return;
      exchanging.add(callback.state);
      try {
        await exchange(callback);
      } catch (error) {
        tellFailed(error);
      } finally {
        exchanging.delete(callback.state);
      }
    },

    signOut() {
      attempts.clear();
      leave();
    },

    /** The same for somebody who is about to sign in. */
    leave,
  };

  /** The cookie is gone from this computer at once, whatever the cloud says to it. */
  function leave() {
    const cookie = getCookie();
    storage.setItem(COOKIE, null);
    if (cookie) void endSession(cookie);
  }

  /** The cloud's own session ends as soon as it answers. After a quit before that, it runs out by itself. */
  async function endSession(cookie: string) {
    for (let gap = 1000; ; gap = Math.min(gap * 2, LONGEST_PAUSE)) {
      const response = await send(SIGN_IN_PATHS.signOut, cookie, {}).catch(() => undefined);
      await response?.body?.cancel();
      if (response && response.status < 500) return;
      await pause(gap, undefined, { ref: false });
    }
  }
}

/** The cookies that an answer sets, as the text of a request's header; an emptied cookie is a deleted one. */
const sessionCookie = (response: Response) =>
  response.headers
    .getSetCookie()
    .map((cookie) => cookie.split(';')[0]?.trim() ?? '')
    .filter((pair) => /^[^=]+=./.test(pair))
    .join('; ');
