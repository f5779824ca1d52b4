import type {
  ConnectorInput,
  HostingChatProgress,
  HostingConnectorRequest,
  HostingConnectorState,
} from '../../../shared/bridge/index.ts';
import { hostingRequests } from '../../../shared/cloud/index.ts';
import { type HostingFamily, providerOf } from '../../../shared/hosting-providers.ts';
import type { Session } from '../../account/session/index.ts';
import type { AppState } from '../../base/state.ts';
import type { BrowserBridge } from '../../browser-bridge/index.ts';
import { ask, type CloudCall, EXTENSION_REQUIRED } from '../../cloud/call/index.ts';
import { createChoice } from './choice.ts';
import type { Connector } from './connector.ts';

interface Hosting {
  orgId: string;
  hostingId: string;
}

export interface HostingConnectorOptions {
  state: Pick<
    AppState,
    'runs' | 'activeChatRuns' | 'connectorRunId' | 'signingOut' | 'changingProviderAccount'
  >;
  session: () => Session | undefined;
  /** In the name of whoever the window shows. */
  api: CloudCall;
  browserBridge: BrowserBridge;
  workingRoot: () => string;
  prepareCore: (root: string, identity: { userId: string; orgId: string }) => Promise<string>;
  connectors: Partial<Record<HostingFamily, Connector>>;
  /** The browser session in which a conversation's agent works with a GoDaddy account. */
  chatBrowser: {
    progress: (hosting: Hosting & { userId: string }) => HostingChatProgress | null;
    /** Refuses for the session of another conversation. */
    stop: (chat: Hosting & { userId: string; chatId: string }) => Promise<void>;
  };
  push: (state: HostingConnectorState) => void;
  showWindow: () => void;
}

/** A run that cannot begin, with the sentence that says why. */
class ConnectorStartError extends Error {}

const STOPPED = 'Connection stopped.';
const NO_CHOICE = 'Choose a website from this connection.';

const keyOf = ({ orgId, hostingId }: Hosting) => `${orgId}:${hostingId}`;

/** Runs the guided connections of hostings, one at a time, and tells the window how each stands. */
export function createHostingConnectors(options: HostingConnectorOptions) {
  const { state, session, api, browserBridge, connectors, chatBrowser } = options;
  /** The last one of each hosting, also after its run. */
  const states = new Map<string, HostingConnectorState>();
  let latest: HostingConnectorState | undefined;
  const choice = createChoice(STOPPED);

  /** Only whoever may see the hosting is told of it. */
  const contextOf = ({ orgId, hostingId }: Hosting, signal?: AbortSignal) =>
    ask(
      api,
      hostingRequests.connectionContext,
      { org: orgId, hosting: hostingId },
      signal ? { signal } : {},
    );

  function emit(next: HostingConnectorState) {
    latest = next;
    states.set(keyOf(next), next);
    if (next.choices?.length) options.showWindow();
    options.push(next);
  }

  async function start(input: ConnectorInput) {
    const { ready, problem = EXTENSION_REQUIRED } = await browserBridge.start();
    if (!ready) throw new Error(problem);
    if (state.signingOut || state.changingProviderAccount)
      throw new Error('Wait for sign-out to finish.');
    if (state.runs.has(input.runId)) throw new Error('This task is already running.');
    if (state.connectorRunId)
      throw new Error('A hosting connection is already running. Open Hostings to view or stop it.');
    const controller = new AbortController();
    latest = undefined;
    state.connectorRunId = input.runId;
    const settled = run(input, controller.signal).finally(() => {
      choice.forget();
      state.connectorRunId = undefined;
      state.runs.delete(input.runId);
    });
    state.runs.set(input.runId, { cancel: () => controller.abort(new Error(STOPPED)), settled });
    return { started: true } as const;
  }

  async function run(input: ConnectorInput, signal: AbortSignal) {
    try {
      await connect(input, signal);
    } catch (error) {
      const { runId, orgId, hostingId, targetDomain } = input;
      const isKnown = error instanceof ConnectorStartError;
      if (!isKnown && !signal.aborted) console.error('Hosting connector could not start', error);
      emit({
        runId,
        orgId,
        hostingId,
        targetDomain,
        purpose: targetDomain ? 'website' : 'hosting',
        status: signal.aborted ? 'stopped' : 'failed',
        step: 0,
        completed: [],
        message: signal.aborted
          ? STOPPED
          : isKnown
            ? error.message
            : 'The connector could not start. Check your hosting access and try again.',
      });
    }
  }

  async function connect(input: ConnectorInput, signal: AbortSignal) {
    const { host } = await contextOf(input, signal);
    signal.throwIfAborted();
    const person = session();
    if (!person) throw new ConnectorStartError('Sign in before connecting hosting.');
    const cwd = options.workingRoot();
    const identity = { userId: person.userId, orgId: input.orgId };
    await options.prepareCore(cwd, identity).catch((error) => {
      console.error('Brightfen core preparation failed before hosting connection', error);
      throw new ConnectorStartError(
        'Trellane could not prepare its files on this computer. Your hosting access was not changed. Restart Trellane and try again; if it repeats, contact support.',
      );
    });
    signal.throwIfAborted();
    const { name, family, connects, listsWebsites } = providerOf(host.provider);
    if (input.targetDomain && listsWebsites !== 'browser')
      throw new ConnectorStartError(
        'Selected-website connection is not available for this provider.',
      );
    if (connects === 'conversation')
      throw new ConnectorStartError(`Continue ${name} setup in its hosting conversation.`);
    const connector = connectors[family];
    if (!connector)
      throw new ConnectorStartError('Automatic connection is not available for this provider.');
    await connector({
      input,
      cwd,
      // Whoever signs out still takes back what their run has begun.
      api: person.lastingApi,
      signal,
      browserBridge,
      emit,
      select: choice.select,
    });
  }

  async function stopChat(chat: Hosting & { chatId: string }) {
    const person = session();
    if (!person) throw new Error('Sign in to stop this browser session.');
    await contextOf(chat);
    person.signal.throwIfAborted();
    await chatBrowser.stop({ ...chat, userId: person.userId });
    const reply = state.activeChatRuns.get(`${chat.orgId}:${chat.chatId}`);
    if (reply) state.runs.get(reply.runId)?.cancel();
  }

  async function showBrowser(runId: string, page: 'showSetup' | 'showConnection') {
    if (runId !== state.connectorRunId || latest?.runId !== runId || !latest.browserWaiting)
      throw new Error('Start a hosting connection before opening browser setup.');
    await contextOf(latest);
    await browserBridge[page](runId);
  }

  return {
    async handle(request: HostingConnectorRequest) {
      switch (request.action) {
        case 'start':
          return start(request.input);
        case 'status':
          await contextOf(request);
          return states.get(keyOf(request)) ?? null;
        case 'stop': {
          const current = request.runId === state.connectorRunId && state.runs.get(request.runId);
          if (!current) return null;
          current.cancel();
          await current.settled;
          return null;
        }
        case 'select':
          if (request.runId !== latest?.runId || !latest.choices?.includes(request.domain))
            throw new Error(NO_CHOICE);
          if (!choice.take(request.domain)) throw new Error(NO_CHOICE);
          return null;
        case 'browser-setup':
          await showBrowser(request.runId, 'showSetup');
          return null;
        case 'browser-connection':
          await showBrowser(request.runId, 'showConnection');
          return null;
        case 'chat-progress': {
          const userId = session()?.userId;
          return userId ? chatBrowser.progress({ ...request, userId }) : null;
        }
        case 'stop-chat':
          await stopChat(request);
          return null;
        default:
          return request satisfies never;
      }
    },

    /** At sign-out, when no run is left. */
    forget() {
      states.clear();
      latest = undefined;
      state.connectorRunId = undefined;
    },
  };
}
