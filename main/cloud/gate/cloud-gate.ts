import { z } from 'zod';
import { parsed } from '../../../shared/parsed.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { cloudPath } from '../path/index.ts';
import { parseCloudRequest, type WindowRequest } from './admission.ts';
import { cloudRequestFits, isChatMessageUpload } from './size.ts';

type Api = (path: string, method?: WindowRequest['method'], body?: unknown) => Promise<unknown>;

/** The queue of support messages, as the gate uses it. */
export interface SupportOutbox {
  /** Whether the system can keep the queue secret; without that, messages go straight to the cloud. */
  usable(): boolean;
  /** Whether a request is a support message that belongs into the queue. */
  accepts(request: WindowRequest): boolean;
  submit(request: WindowRequest): Promise<unknown>;
  /** The signed-in person's messages, newest first. */
  status(): Promise<unknown[]>;
  /** One of them that was refused. */
  refused(id: string): Promise<unknown>;
}

export interface CloudGateOptions {
  api: Api;
  /** Of the signed-in person; its call refuses once they have left. */
  session: () =>
    | { readonly userId: string; readonly api: Api; readonly signal: AbortSignal }
    | undefined;
  /** The person for whom support messages are kept. */
  supportActor: () => string | undefined;
  outbox?: SupportOutbox;
  record: (code: 'request-failed' | 'connection-failed') => void;
  verifyOwnerPreparation: (
    orgId: string,
    siteId: string,
    actor: string | undefined,
    signal: AbortSignal,
  ) => Promise<unknown>;
  /** Prepares the working folder of a website that was just created. */
  prepareWebsiteWorkspace: (
    identity: { userId: string; orgId: string; chatId: string },
    options: {
      ofWebsite: true;
      website: unknown;
      documents: [];
      connection: null;
      repositories: { siteId: string; api: Api };
    },
  ) => Promise<unknown>;
  /** Forgets the AI sessions of a conversation that is gone. */
  clearProviderSessions: (orgId: string, chatId: string) => void;
  /** Waits, not for long, until the cloud has the replies of a conversation that it lacks. */
  conversationWhole: (orgId: string, chatId: string) => Promise<void>;
}

const ownerPreparation = cloudPath('/api/workspaces/{any}/owner-preparation');
const websites = cloudPath('/api/workspaces/{any}/sites');
const conversation = cloudPath('/api/workspaces/{any}/chats/{any}');
const messages = cloudPath('/api/workspaces/{any}/chats/{any}/messages');
const refusedMessage = cloudPath('/api/support/local-submissions/{id}');
const newWebsite = z.looseObject({ id: z.string() });

/**
 * Serves the window's cloud requests. A refusal of the cloud is an answer here and not a failure,
 * because only the text of a failure reaches the window.
 */
export function createCloudGate(options: CloudGateOptions): (raw: unknown) => Promise<unknown> {
  const { api, session, supportActor, outbox, record } = options;

  async function send(request: WindowRequest): Promise<unknown> {
    const { path, method, body } = request;
    if (path === '/api/support/local-submissions')
      return { submissions: outbox?.usable() ? await outbox.status() : [] };
    const [refused] = refusedMessage(path) ?? [];
    if (refused) return outbox?.refused(refused);
    const [workspace] = (method === 'POST' && ownerPreparation(path)) || [];
    if (workspace) {
      const orgId = parsed(z.uuid(), workspace);
      const { siteId } = parsed(z.strictObject({ siteId: z.uuid() }), body);
      const { signal } = new AbortController();
      return options.verifyOwnerPreparation(orgId, siteId, session()?.userId, signal);
    }
    if (outbox?.usable() && outbox.accepts(request)) return submit(outbox, request);
    const [orgId, chatId] = messages(path) ?? [];
    const person = session();
    if (orgId && chatId) await options.conversationWhole(orgId, chatId);
    // Somebody else may be signed in by now, and would have said it.
    person?.signal.throwIfAborted();
    return api(path, method, body);
  }

  async function submit(outbox: SupportOutbox, request: WindowRequest) {
    const actor = supportActor();
    const answer = await outbox.submit(request);
    if (supportActor() !== actor)
      throw new Error('The account changed while submitting the report.');
    return answer;
  }

  function followUp({ path, method }: WindowRequest, answer: unknown) {
    if (method === 'POST') {
      const [orgId] = websites(path) ?? [];
      const website = newWebsite.safeParse(answer);
      if (orgId && website.success) prepareWebsite(orgId, website.data);
    }
    if (method === 'DELETE') {
      const [orgId, chatId] = conversation(path) ?? [];
      if (orgId && chatId) options.clearProviderSessions(orgId, chatId);
    }
  }

  function prepareWebsite(orgId: string, website: z.infer<typeof newWebsite>) {
    const person = session();
    if (!person) return;
    const { userId } = person;
    void options
      .prepareWebsiteWorkspace(
        { userId, orgId, chatId: website.id },
        {
          ofWebsite: true,
          website,
          documents: [],
          connection: null,
          repositories: { siteId: website.id, api: person.api },
        },
      )
      .catch(() => record('connection-failed'));
  }

  return async (raw) => {
    const request = parseCloudRequest(raw);
    if (!cloudRequestFits(request))
      throw new Error(
        isChatMessageUpload(request.path, request.method)
          ? 'This message exceeds the chat upload limit. Remove an image or shorten the message, then send it again.'
          : 'Request is too large',
      );
    let answer: unknown;
    try {
      answer = await send(request);
    } catch (error) {
      record(error instanceof CloudRequestError ? 'request-failed' : 'connection-failed');
      if (!(error instanceof CloudRequestError)) throw error;
      const { message, status, reference, retryAfterMs, code } = error;
      return request.path === '/api/support'
        ? { supportError: true, status, error: message, reference }
        : { __trellaneApiError: { message, status, retryAfterMs, code } };
    }
    followUp(request, answer);
    return answer;
  };
}
