import { setMaxListeners } from 'node:events';
import { SCHEME } from '../../../shared/product.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { boundTo, type CloudCall } from '../../cloud/call/index.ts';

/** A signed-in person, from the moment the cloud has confirmed them until they leave. */
export interface Session {
  readonly userId: string;
  /** Ends as they begin to leave: they sign out, quit the app, or their sign-in has run out. */
  readonly signal: AbortSignal;
  /** Asks the cloud service in their name. Refuses once they leave, also an answer that was on its way. */
  readonly api: CloudCall;
  /** The same for what still has to arrive while they leave: replies, edits, and accesses that go back. */
  readonly lastingApi: CloudCall;
  /** Of the cloud service. */
  readonly origin: string;
  /** Shows the cloud whose a connection is that is no plain request, such as one of Git. */
  readonly headers: () => { cookie: string; origin: string };
}

interface Cloud {
  origin: string;
  /** Makes a call that shows the cookie of its moment. */
  callWith: (cookie: () => string) => CloudCall;
}

export type Account = ReturnType<typeof createAccount>;

/**
 * Knows who is signed in. Whoever works for a person holds their session and waits with its signal, and so never has to
 * ask whether somebody else is here by now.
 */
export function createAccount(cloud: Cloud) {
  let current: ReturnType<typeof begin> | undefined;
  /** By person: what is still at work when a session runs out goes on with their next one. */
  const cookies = new Map<string, string>();
  let isQuitting = false;

  function leave() {
    current?.end();
    current = undefined;
  }

  return {
    /** Nobody's as soon as they begin to leave. */
    session: (): Session | undefined => current?.session,

    /** The cloud has said whose this cookie is. A person who has signed in once more goes on as before. */
    confirm(userId: string | undefined, cookie: string) {
      if (isQuitting) return;
      if (userId) cookies.set(userId, cookie);
      if (userId === current?.session.userId) return;
      leave();
      if (userId) current = begin(cloud, userId, () => cookies.get(userId) ?? '');
    },

    leave,

    /** Nobody comes after the last person: the app ends. */
    quit() {
      isQuitting = true;
      leave();
    },
  };
}

function begin({ origin, callWith }: Cloud, userId: string, cookie: () => string) {
  const ending = new AbortController();
  const { signal } = ending;
  // Everything that runs for the person waits with it.
  setMaxListeners(0, signal);
  const lastingApi = callWith(cookie);
  const session: Session = {
    userId,
    signal,
    api: boundTo(lastingApi, signal),
    lastingApi,
    origin,
    headers: () => ({ cookie: cookie(), origin: `${SCHEME}:/` }),
  };
  return {
    session,
    end: () => ending.abort(new SafeToolError('The signed-in account changed.')),
  };
}
