import { asSent, registrationRequests } from '../../../shared/cloud/index.ts';
import { SCHEME } from '../../../shared/product.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import type { IdentityState } from '../personal-services/index.ts';

const version4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** The hand-off id of a link with which the cloud's pages open the app after a sign-up or invitation. */
export function registrationIntent(link: string): string | undefined {
  if (!URL.canParse(link)) return;
  const { protocol, host, pathname, search, hash } = new URL(link);
  if (protocol !== `${SCHEME}:` || host || pathname !== '/onboarding' || search) return;
  const intent = new URLSearchParams(hash.slice(1)).get('intent');
  return intent && version4.test(intent) ? intent : undefined;
}

/** Carries a browser sign-up or invitation into the app: the link first, then what the window asks about it. */
export function createRegistration(options: {
  state: Pick<IdentityState, 'registrationHandoff' | 'signingOut'>;
  api: CloudCall;
  startBrowserBridge: () => Promise<{ ready: boolean; problem?: string | undefined }>;
  /** Waits until the app is ready, then brings its window to the front. */
  showMainWindow: () => Promise<void>;
  beginSignIn: () => Promise<void>;
  /** Who is signed in. */
  userId: () => string | undefined;
}) {
  const { state, api, startBrowserBridge, showMainWindow, beginSignIn, userId } = options;
  /** Somebody else’s link: its own person may still come, and this one has read so. */
  let foreign: { handoff: string; userId: string | undefined } | undefined;

  async function landing(handoff: string) {
    const person = userId();
    if (foreign?.handoff === handoff && foreign.userId === person) return null;
    try {
      return await ask(api, asSent(registrationRequests.handoff), { handoff });
    } catch (error) {
      if (error instanceof CloudRequestError && error.status === 404)
        foreign = { handoff, userId: person };
      throw error;
    }
  }

  return {
    /** A link that is no hand-off, or comes during sign-out, does nothing. */
    async openRegistration(link: string) {
      const intent = registrationIntent(link);
      if (!intent || state.signingOut) return;
      state.registrationHandoff = intent;
      await showMainWindow();
      await beginSignIn();
    },

    async registration(action: 'extension' | 'landing' | 'acknowledge'): Promise<unknown> {
      if (action === 'extension') {
        const { ready, problem } = await startBrowserBridge();
        return { ready, ...(problem && { problem }) };
      }
      const handoff = state.registrationHandoff;
      if (!handoff) return null;
      if (action === 'landing') return landing(handoff);
      const answer = await ask(api, asSent(registrationRequests.acknowledgeHandoff), {
        handoff,
      });
      // A newer link may have come in during the wait.
      if (state.registrationHandoff === handoff) state.registrationHandoff = undefined;
      return answer;
    },
  };
}
