/*
 * Takes one reply to a saved conversation from its reservation to the start of the AI tool's turn.
 * runChat reserves the conversation and hands a Run to startReply, which asks the cloud for
 * admission and messages, has the folder prepared, builds prompts and session, and starts the
 * turn. From then on onEvent passes the tool's events to the reporter, and "done" to the ending.
 * The Run is shared between the stages: prepareWorkspace sets its access, which the abort listener
 * and abandonStart close. A failure before the turn has started goes through abandonStart, which
 * releases the reservation.
 */
import { createHash, randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { SavedMessage } from '../../shared/cloud/index.ts';
import type { RunEvent, RunInput } from '../../shared/runs/index.ts';
import { trellaneTools } from '../agent-tools/index.ts';
import type { CloudCall } from '../cloud-call/index.ts';
import type { AiTools, ProviderRunOptions, SessionDescriptor } from '../providers/index.ts';
import {
  chatProviderPrompts,
  loadWebsiteDocuments,
  type WorkspacePreparation,
  websiteProviderContext,
} from '../workspaces/index.ts';
import { createContextSave } from './context-save.ts';
import { chatContinuation } from './continuation.ts';
import { createEnding, settleTurn } from './ending.ts';
import { loadChatImages } from './images.ts';
import { savedChatTurn } from './messages.ts';
import { type SelectedWebsite, turnInstructions, turnRecord } from './prompt.ts';
import { createReporter } from './reporter.ts';
import { type Reservation, type RunState, reserveChatResponse } from './reservation.ts';
import { openWebsiteAccess, type WebsiteAccess } from './website-access.ts';

export interface ChatRunOptions {
  state: RunState;
  apiOrigin: string;
  appVersion: string;
  cookie: () => string;
  api: CloudCall;
  aiTools: Pick<
    AiTools,
    | 'startTurn'
    | 'status'
    | 'providerInteraction'
    | 'retainPermissionScope'
    | 'forgetProviderSession'
    | 'clearProviderSessions'
  >;
  /** The folder in which the AI tools work. */
  workspace: () => string;
  workspaces: WorkspacePreparation;
  /** Keeps the upload that goes on after a reply, so that sign-out can end it and wait for it. */
  keepInBackground: (work: (signal: AbortSignal) => Promise<unknown>) => void;
}

/**
 * A missing userId is accepted: the reply then runs without a session, and its folder goes by the
 * user signed in here.
 */
const admission = z.object({ userId: z.string().optional() });
const chatAnswer = z.object({
  chat: z.looseObject({ id: z.string(), site_id: z.string().nullable() }),
  messages: z.array(z.custom<SavedMessage>((value) => typeof value === 'object' && value !== null)),
});

/** Answers one message of a saved conversation. Completes when the AI tool works on it; the rest are events. */
export async function runChat(
  options: ChatRunOptions,
  input: RunInput,
  push: (event: RunEvent) => void,
): Promise<{ started: true }> {
  const { state, cookie } = options;
  // Stands outside the try: when the reservation is refused, there is no run yet to abandon.
  const reservation = reserveChatResponse(state, cookie, input);
  const reporter = createReporter(reservation.live, push);
  const run: Run = { options, input, reservation, reporter, access: undefined };
  // Looks the access up when the abort comes, as it is set later. If the abort comes before that,
  // a later check throws and abandonStart closes the access.
  reservation.signal.addEventListener('abort', () => run.access?.close(), { once: true });

  const { orgId, chatId } = input;
  reporter.send({ type: 'started', orgId, chatId });
  try {
    await startReply(run);
    return { started: true };
  } catch (error) {
    await abandonStart(run);
    // An error that the reporter holds goes before the caught one, which may be no more than the
    // abort that followed it.
    throw reporter.lastError() ? new Error(reporter.lastError()) : error;
  }
}

/** One reply on its way, as its stages hand it on. */
export interface Run {
  options: ChatRunOptions;
  input: RunInput;
  reservation: Reservation;
  reporter: ReturnType<typeof createReporter>;
  access: WebsiteAccess | undefined;
}

async function startReply(run: Run) {
  const { options, input, reservation, reporter } = run;
  const { orgId, chatId, selection } = input;
  const { signal, live } = reservation;
  const { aiTools } = options;
  const base = `/api/workspaces/${orgId}`;
  const api = boundTo(options.api, signal);
  const preparing = { id: randomUUID(), name: 'Prepare conversation context' };
  reporter.showStep({ ...preparing, state: 'running' });

  reservation.assertCurrent();
  const admitted = admission.parse(await api(`${base}/chats/${chatId}/run-admission`, 'POST', {}));
  const tool = await aiTools.status(selection.provider, signal);
  // The status call does not go through boundTo, so the reservation is checked by hand once it has
  // answered.
  reservation.assertCurrent();
  if (!tool.connected || !tool.models.some(({ id }) => id === selection.model))
    throw new Error('Connect your AI account and choose an available model in Get started.');
  const saved = chatAnswer.parse(await api(`${base}/chats/${chatId}/messages`));
  const turn = savedChatTurn(saved.messages, input.messageId);
  // A window that attaches from now on gets this id in its snapshot.
  live.messageId = turn.answered.id;

  const prepared = await prepareWorkspace(run, api, saved.chat, turn.answered.id, admitted.userId);
  const { website, folder, documents, context } = prepared;
  const images = await loadChatImages(api, { orgId, chatId }, turn.messages, signal);
  reporter.showStep({ ...preparing, state: 'complete' });

  const record = turnRecord({
    appVersion: options.appVersion,
    orgId,
    chatId,
    website,
    messages: turn.messages,
  });
  const project = run.access?.project;
  const prompts = chatProviderPrompts(
    record,
    project?.context ?? null,
    false,
    turn.answered.content,
    saved.chat.site_id,
  );
  const nativeContext = await websiteProviderContext(
    options.workspace(),
    { userId: prepared.userId, orgId },
    folder,
    documents,
    website !== undefined,
  );
  // The session and the ending get the same id, so that both mean the same reply.
  const replyId = randomUUID();
  // Depends on the user whom the cloud admitted, not on prepared.userId, which may be the
  // fallback.
  const session: SessionDescriptor | undefined = admitted.userId
    ? {
        key: sessionKey([
          options.apiOrigin,
          'project-actions-v4-mcp',
          nativeContext,
          admitted.userId,
          orgId,
          chatId,
          saved.chat.site_id,
          selection,
          project?.context.website.connection ?? null,
          null,
        ]),
        orgId,
        chatId,
        previousMessageId: turn.previous?.id ?? '',
        nextMessageId: replyId,
        promptWhenContinued: prompts.continuedPrompt,
      }
    : undefined;
  // websiteProviderContext gets no signal, so a stop that came while it worked is noticed here,
  // before the tool starts.
  signal.throwIfAborted();

  const continuation = chatContinuation({
    chatId,
    signal,
    read: (id) => api(`${base}/workflow/chats/${chatId}/tool`, 'POST', { operation: 'task', id }),
  });
  const connecting = {
    id: randomUUID(),
    name: `Start ${selection.provider === 'codex' ? 'Codex' : 'Claude'} on this computer`,
  };
  reporter.showStep({ ...connecting, state: 'running' });

  let connected = false;
  const providerOptions: ProviderRunOptions = {
    signal,
    selection,
    cwd: folder,
    mode: project ? 'project' : 'conversation',
    prompt: prompts.prompt,
    images: images.images,
    continuedImages: images.continuedImages,
    nativeContext,
    instructions: turnInstructions(website),
    tools: continuation.wrap(trellaneTools({ signal, showStep: reporter.showStep })),
    ...(session && { session }),
    onInteraction: (method, params) =>
      aiTools.providerInteraction(method, params, {
        signal,
        send: (request) => reporter.send({ type: 'provider-request', request }),
        // Without a session there is no key to retain a permission under, and the answer is
        // undefined.
        retainPermissionScope: () => session && aiTools.retainPermissionScope(session.key),
      }),
    onEvent(event) {
      // The first event, whatever its type, settles the connecting step: an "error" marks it
      // failed, anything else complete. Later errors leave this step as it is.
      if (!connected) {
        connected = true;
        reporter.showStep({ ...connecting, state: event.type === 'error' ? 'failed' : 'complete' });
      }
      if (event.type === 'done') void ending(event);
      else reporter.providerEvent(event);
    },
  };
  // Needs providerOptions, whose onEvent in turn refers to this constant. No event may therefore
  // arrive before this statement has run, which is why startTurn comes last.
  const ending = createEnding({
    run,
    providerOptions,
    continuation,
    replyId,
    // Saves under the signal it is given, not the reply's, so the upload can outlast the reply.
    // The ids are those with which the folder was prepared.
    upload: (background) =>
      options.workspaces.holdWorkspace(
        options.workspace(),
        { userId: prepared.userId, orgId, chatId },
        () => context.saveAll(background),
      ),
  });
  await aiTools.startTurn(providerOptions);
}

/** The working folder, with the website's access and documents as far as they come in time. */
async function prepareWorkspace(
  run: Run,
  api: CloudCall,
  chat: { id: string; site_id: string | null },
  incidentId: string,
  admittedUser: string | undefined,
) {
  const { options, input, reservation, reporter } = run;
  const { signal } = reservation;
  const { orgId, chatId } = input;
  const siteId = chat.site_id;
  // Gets the unbound api, because giving the access back has to work after the reply was stopped,
  // when a bound call would refuse.
  run.access = await openWebsiteAccess({
    api: options.api,
    orgId,
    chat: { id: chatId, site_id: siteId },
    incidentId,
    signal,
    lost(message) {
      // The message goes out before the stop, so that the reason is reported ahead of the aborts
      // that the stop causes.
      reporter.send({ type: 'error', message });
      reservation.stop();
    },
  });
  // With a site but no access, only the id is known and the rest is filled in. Without a site it
  // stays undefined, which also turns off the indexing of website skills below.
  const website =
    (run.access.project?.context.website as SelectedWebsite | undefined) ??
    (siteId ? { id: siteId, name: 'Selected website', url: '', status: 'unknown' } : undefined);
  const documents = siteId ? await loadWebsiteDocuments(api, orgId, siteId, signal) : [];
  const userId = admittedUser ?? options.state.repositoryUser ?? '';
  const folder = await options.workspaces.prepareWebsiteWorkspace(
    options.workspace(),
    { userId, orgId, chatId },
    {
      website: website ?? null,
      documents,
      connection: null,
      repositories: { siteId, api },
      signal,
      indexWebsiteSkills: website !== undefined,
    },
  );
  // For workspace o1 and site s1 the base is /api/workspaces/o1/sites/s1; without a site it is
  // /api/workspaces/o1.
  const context = createContextSave({
    api: forPerson(options, userId),
    folder,
    base: `/api/workspaces/${orgId}${siteId ? `/sites/${siteId}` : ''}`,
    documents,
    ofWebsite: siteId !== null,
  });
  return { userId, website, documents, folder, context };
}

/** A call that outlives the reply still belongs to the person who had it written. */
const forPerson =
  ({ api, state }: ChatRunOptions, userId: string): CloudCall =>
  async (...request) => {
    // Runs on both sides of the call: before it, so that nothing is sent under another account,
    // and after it, so that an answer is dropped if the account changed meanwhile. The cloud may
    // have carried out the request by then.
    const check = () => {
      if (state.signingOut || state.repositoryUser !== userId)
        throw new Error('The signed-in account changed.');
    };
    check();
    const answer = await api(...request);
    check();
    return answer;
  };

/** The AI tool never started, so there is no reply to save; the request itself tells the person why. */
async function abandonStart(run: Run) {
  const { options, input, reservation, reporter } = run;
  // Walks over a copy, since showStep may change the activity during the loop. Completed steps
  // keep their state.
  for (const step of [...reservation.live.activity])
    if (step.state === 'running') reporter.showStep({ ...step, state: 'failed' });
  // A failure here is swallowed because the lines below must still run; otherwise the access would
  // stay open and the conversation reserved.
  await settleTurn(run, reservation.signal.aborted).catch(() => {});
  options.aiTools.clearProviderSessions(input.orgId, input.chatId);
  run.access?.close();
  reservation.release();
}

/** Refuses before a call when the run is stopped, and its answer when that happened meanwhile. */
const boundTo =
  (api: CloudCall, signal: AbortSignal): CloudCall =>
  async (path, method, body, timeout) => {
    // The reply's signal is also handed to the call itself. The check afterwards catches a call
    // that still succeeded although the stop came while it was under way.
    signal.throwIfAborted();
    const answer = await api(path, method, body, timeout, signal);
    signal.throwIfAborted();
    return answer;
  };

/**
 * A change in one part, such as another model in the selection, gives another key. JSON keeps the
 * parts separate: ["ab","c"] and ["a","bc"] do not hash alike.
 */
const sessionKey = (parts: readonly unknown[]) =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex');
