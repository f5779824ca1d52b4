import { z } from 'zod';
import { domainName, type HostingChatProgress } from '../../../shared/bridge/index.ts';
import { hostingRequests } from '../../../shared/cloud/index.ts';
import { providerOf } from '../../../shared/hosting-providers.ts';
import { type AgentToolOptions, demandPermission } from '../../ai/agent-tools/index.ts';
import { combineTools, type ToolGroup } from '../../ai/tool-group/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import type { BrowserBridge } from '../../browser-bridge/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import { type AccessContext, installKey, prepareAccess, verifyAccess } from './access.ts';
import { leadsOnward, pressOf } from './controls.ts';
import { browserFailureMessage, logFailure, refuse } from './failure.ts';
import { type ChatOwner, HostingBrowserSession, isRefused } from './session.ts';

const input = z.strictObject({
  hostingId: z.uuid(),
  operation: z.enum(['start', 'observe', 'click', 'prepare', 'install', 'verify', 'finish']),
  snapshot: z.uuid().optional(),
  reference: z
    .string()
    .regex(/^[1-9][0-9]{0,2}$/)
    .optional(),
  website: domainName.optional(),
});
type Input = z.infer<typeof input>;

const TOOL = {
  name: 'trellane_hosting_browser',
  description:
    'Lead GoDaddy setup in this conversation. Start the authorized browser (when start returns no observation, the GoDaddy page is still loading: observe again), observe its current page, and click a current control by snapshot and reference. Always inspect owned and delegated access before choosing a website. Prepare resolves the selected cPanel website and creates the application public key. Install authorizes that key through the supported cPanel API. Verify independently proves SSH and the exact WordPress site. Sign-in and MFA belong to the person. Use finish to stop.',
  inputSchema: z.toJSONSchema(input, { io: 'input' }),
};
const STILL_LOADING =
  'Chrome is still opening GoDaddy. Wait for the GoDaddy page to finish loading, then observe it again.';

interface Reply extends ChatOwner {
  siteId: string | null;
  /** Ends with the reply. */
  api: CloudCall;
  signal: AbortSignal;
  permits: AgentToolOptions['permits'];
  /** The person's message that the reply answers. */
  incidentId: string;
}

/** Lets the agents of conversations find their way through GoDaddy in the person's own browser, one at a time. */
export function createHostingBrowser(bridge: BrowserBridge) {
  let session: HostingBrowserSession | undefined;
  let isBusy = false;

  async function finish(ended = session) {
    if (session === ended) session = undefined;
    await ended?.end();
  }

  async function start(reply: Reply, hostingId: string) {
    if (session) {
      if (!session.isOf(reply, hostingId))
        return refuse('Another hosting browser session is active');
      const observation = session.isLive
        ? await session.aliveObservation().catch((error) => {
            if (!isRefused(error)) throw error;
          })
        : undefined;
      if (observation !== undefined) return { started: true, observation };
      await finish();
    }
    const { userId, orgId, chatId } = reply;
    const own = new HostingBrowserSession({ userId, orgId, chatId }, hostingId);
    session = own;
    try {
      await own.open(bridge, () => {
        if (session === own) session = undefined;
      });
      return { started: true, observation: await own.firstObservation() };
    } catch (error) {
      if (own.isLive && isRefused(error)) {
        logFailure('start', 'first-observe', error);
        return { started: true, observation: null, pending: STILL_LOADING };
      }
      await finish(own);
      throw error;
    }
  }

  async function carryOut(reply: Reply, asked: Input, context: Omit<AccessContext, 'session'>) {
    const { hostingId, operation, snapshot, reference } = asked;
    if (operation === 'start') {
      const place = { workspaceId: reply.orgId, hostingId };
      await demandPermission(reply, place, TOOL.name);
      return start(reply, hostingId);
    }
    const own = session;
    if (!own?.isLive || !own.isOf(reply, hostingId))
      return refuse('Start this hosting browser session first');
    const access = { ...context, session: own };
    switch (operation) {
      case 'observe':
        return own.observe();
      case 'click': {
        const control = own.controlAt(snapshot, reference);
        if (!control) return refuse('Observe the control before clicking');
        if (!leadsOnward(control) && !(await reply.permits(pressOf(control))))
          return refuse('The person declined this press. Ask them what to do instead');
        return own.request('page-click', { snapshot, reference });
      }
      case 'prepare':
        return prepareAccess(access, asked.website);
      case 'install':
        return installKey(access);
      case 'verify': {
        const { ok, error } = await verifyAccess(access);
        if (ok) await finish(own);
        return { ok, ...(error && { error }) };
      }
      case 'finish':
        await finish(own);
        return { stopped: true };
      default:
        return operation satisfies never;
    }
  }

  async function call(reply: Reply, args: unknown) {
    const { signal, api, orgId, siteId } = reply;
    let operation = 'unknown';
    let step = 'input';
    try {
      const asked = input.parse(args);
      operation = asked.operation;
      signal.throwIfAborted();
      step = 'connection-context';
      const place = { org: orgId, hosting: asked.hostingId };
      const { host, sites } = await ask(api, hostingRequests.connectionContext, place);
      if (providerOf(host.provider).family !== 'godaddy') return refuse('Choose a GoDaddy hosting');
      if (siteId && !sites.some(({ id }) => id === siteId))
        return refuse('This website belongs to another hosting');
      signal.throwIfAborted();
      step = operation;
      return await carryOut(reply, asked, { api, place, sites, siteId });
    } catch (error) {
      if (!signal.aborted && !(error instanceof SafeToolError)) logFailure(operation, step, error);
      const message = browserFailureMessage(error);
      if (message) return { error: message };
      throw error;
    }
  }

  return {
    /** For one reply. When that is stopped, so is what it does in the browser; otherwise the next reply goes on. */
    tools(reply: Reply): ToolGroup {
      if (!bridge.available) return combineTools();
      reply.signal.addEventListener(
        'abort',
        () => {
          if (session?.isOf(reply, session.hostingId)) finish().catch(() => {});
        },
        { once: true },
      );
      return {
        definitions: [TOOL],
        async call(name, args) {
          if (isBusy) return { error: 'A hosting browser operation is already active' };
          isBusy = true;
          try {
            if (name !== TOOL.name) return { error: 'Unknown browser tool' };
            return await call(reply, args);
          } finally {
            isBusy = false;
          }
        },
      };
    },

    /** How far a person's agent has come with a hosting; nothing while none works on it. */
    progress({
      userId,
      orgId,
      hostingId,
    }: Omit<ChatOwner, 'chatId'> & { hostingId: string }): HostingChatProgress | null {
      const isTheirs =
        session?.isLive &&
        session.hostingId === hostingId &&
        session.owner.userId === userId &&
        session.owner.orgId === orgId;
      return isTheirs && session ? { ...session.progress } : null;
    },

    /** Ends the session of this conversation, or any without one. */
    async stop(chat?: ChatOwner & { hostingId: string }) {
      if (session && chat && !session.isOf(chat, chat.hostingId))
        throw new SafeToolError('This browser session belongs to another conversation');
      await finish();
    },
  };
}
export type HostingBrowser = ReturnType<typeof createHostingBrowser>;
