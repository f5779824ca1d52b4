/*
 * Takes one chat message from reservation to the moment an AI tool works on it. runChat reserves
 * the conversation, builds one Run record and hands it to startReply, which prepares the reply,
 * builds prompts, session and tools, and starts the turn. The Run is shared and changes on the
 * way: access, attachments and permits begin empty or refusing and are read again by later stages.
 * After the start, control lies with the provider's callbacks: events go to the reporter, and the
 * last one goes to the function made by createEnding. An error before that leads to abandonStart,
 * which settles, closes and releases what was begun.
 */
import { randomUUID } from 'node:crypto';
import type { ServiceConnectorRequest } from '../../shared/bridge/index.ts';
import { actionRequests } from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { ProviderRequest, RunEvent, RunInput } from '../../shared/runs/index.ts';
import type { AppStart } from '../account/app-start/index.ts';
import type { Session } from '../account/session/index.ts';
import type { AgentToolOptions, Permissions } from '../ai/agent-tools/index.ts';
import type {
  AgentTools,
  AiTools,
  InteractionOptions,
  ProviderRunOptions,
  SessionDescriptor,
} from '../ai/providers/index.ts';
import type { ToolGroup } from '../ai/tool-group/index.ts';
import { ask, boundTo } from '../cloud/call/index.ts';
import type { BackgroundUploads, WaitingEdits } from '../context/save/index.ts';
import { chatProviderPrompts, type WorkingFolders } from '../context/working-folder/index.ts';
import type { HostingBrowser } from '../hostings/browser/index.ts';
import type { WebsiteSources } from '../repositories/website-source/index.ts';
import type { OwnerPreparation, WebsiteClones } from '../setup/clones/index.ts';
import type { WorkflowSetups } from '../setup/delivery/index.ts';
import type { AiProcesses } from '../setup/launched-work/index.ts';
import type { WaitingWorks } from '../setup/waiting-work/index.ts';
import type { WebsiteAccesses } from '../website-access/access/index.ts';
import type { ReplyAttachments, ReplyOptions } from '../website-access/attachments/index.ts';
import type { ConversationAccess } from '../website-access/of-conversation.ts';
import { saveBackgroundWords } from './background-words.ts';
import type { CentralDocuments } from './central-document.ts';
import { chatContinuation } from './continuation.ts';
import { createEnding, lastLimit, settleTurn } from './ending.ts';
import { type Reservation, type RunState, reserveChatResponse } from './held-here.ts';
import type { LoadedImages } from './images.ts';
import type { KeptReplies } from './kept-replies.ts';
import { lastRead } from './messages.ts';
import { prepareReply } from './preparation.ts';
import { turnInstructions, turnRecord } from './prompt.ts';
import { createReplyReport } from './reply-report.ts';
import { replyTools } from './reply-tools.ts';
import { createReporter } from './reporter.ts';

/**
 * The session is a function because the person can change while the app runs. runChat calls it
 * once, for the reservation; from then on the reply uses the reservation's person.
 */
export interface ChatRunOptions {
  state: RunState;
  appStart: () => Promise<AppStart>;
  appVersion: string;
  session: () => Session | undefined;
  aiTools: AgentTools & Pick<AiTools, 'clearProviderSessions' | 'backgroundWork'>;
  /** The folder in which the AI tools work. */
  workingRoot: () => string;
  workingFolders: WorkingFolders;
  accesses: Pick<WebsiteAccesses, 'open'>;
  attachments: (reply: ReplyOptions) => ReplyAttachments;
  /** Has the task runner carry out one assessment of a skill, beside the reply that waits for it. */
  assess: (assessment: Assessment) => Promise<unknown>;
  /** The websites' files on this computer. */
  sources: Pick<WebsiteSources, 'status' | 'describe' | 'get'>;
  uploads: Pick<BackgroundUploads, 'keep'>;
  waitingEdits: Pick<WaitingEdits, 'begin'>;
  keptReplies: Pick<KeptReplies, 'begin'>;
  /** The message that each reply answers, since the app was started. */
  questions: Map<string, string>;
  centralDocuments: CentralDocuments;
  /** They go with the person. */
  images: WeakMap<Session, LoadedImages>;
  permissions: Permissions;
  setups: Pick<
    WorkflowSetups,
    'forChat' | 'recommendationFor' | 'handle' | 'tools' | 'localRuntimeTools' | 'settle'
  >;
  clones: CloneReplies;
  processes: Pick<AiProcesses, 'forChat'>;
  waitingWorks: Pick<WaitingWorks, 'add'>;
  hostingBrowser: Pick<HostingBrowser, 'tools'>;
  /** Reads the person's own connections on this computer, such as Figma. */
  readService(request: ServiceConnectorRequest): Promise<unknown>;
}

/** What replies need of the clones, which are there only once somebody is signed in. */
export interface CloneReplies extends Pick<WebsiteClones, 'forChat' | 'handle'> {
  verifyPreparation: OwnerPreparation;
  /**
   * Takes the same arguments as the tools of WebsiteClones, but has to be awaited.
   */
  tools(...reply: Parameters<WebsiteClones['tools']>): Promise<ToolGroup>;
}

/**
 * Carries its own person, signal and way to ask, because assess is given nothing else of the
 * reply.
 */
export interface Assessment {
  orgId: string;
  siteId: string;
  assessmentId: string;
  signal: AbortSignal;
  person: Session;
  interaction: (request: ProviderRequest | null) => void;
}

/** Answers one message of a saved conversation. Completes when the AI tool works on it; the rest are events. */
export async function runChat(
  options: ChatRunOptions,
  input: RunInput,
  push: (event: RunEvent) => void,
): Promise<{ started: true }> {
  // Stands before the try: if the reservation throws, there is nothing to settle or release, and
  // the caller gets that error without a 'started' or 'done' event.
  const reservation = reserveChatResponse(options.state, options.session(), input);
  const reporter = createReporter(reservation.live, push);
  const replyId = randomUUID();
  const run: Run = {
    options,
    input,
    reservation,
    reporter,
    replyId,
    report: createReplyReport(reservation, replyId),
    access: undefined,
    attachments: undefined,
    // Refuses everything until interactionOf puts the real check here.
    permits: async () => false,
  };

  const { orgId, chatId } = input;
  reporter.send({ type: 'started', orgId, chatId });
  try {
    await startReply(run);
    return { started: true };
  } catch (error) {
    // abandonStart returns the error to throw and is awaited, so the caller sees the rejection
    // only after the cleanup.
    throw await abandonStart(run, error);
  }
}

/** One reply on its way, as its stages hand it on. */
export interface Run {
  options: ChatRunOptions;
  input: RunInput;
  reservation: Reservation;
  reporter: ReturnType<typeof createReporter>;
  /** The id under which the reply is saved. */
  replyId: string;
  /** What the service knows of the reply until then. */
  report: ReturnType<typeof createReplyReport>;
  /**
   * Undefined at first, as are the attachments. A start can fail that early, so closeWebsiteAccess
   * copes with either one missing.
   */
  access: ConversationAccess | undefined;
  attachments: ReplyAttachments | undefined;
  /** Whether the person allows the agent something; nobody is asked before there is one. */
  permits: AgentToolOptions['permits'];
}

/** Ends what the reply may do on websites; called again it does nothing. */
export function closeWebsiteAccess({ access, attachments }: Run) {
  attachments?.close();
  // Not awaited, so callers go on while the access is still closing.
  void access?.close();
}

async function startReply(run: Run) {
  const { options, input, reservation, reporter, replyId } = run;
  const { orgId, chatId, selection } = input;
  const { signal, person } = reservation;
  const { aiTools, centralDocuments } = options;
  const api = boundTo(person.lastingApi, signal);
  // Has to come before run.access is read: the run starts without access, and project would
  // otherwise be undefined for every reply.
  const prepared = await prepareReply(run, api);
  const { admission, kind, chat, turn, images, website, folder, nativeContext } = prepared;
  const project = run.access?.granted;

  const prompts = chatProviderPrompts(
    turnRecord({
      appVersion: options.appVersion,
      orgId,
      chatId,
      admission,
      kind,
      website,
      deviceSource: prepared.deviceSource,
      memory: prepared.memory,
      messages: turn.messages,
    }),
    project?.context ?? null,
    prepared.sshAttached,
    turn.answered.content,
    chat.site_id,
  );
  // Without a user id there is no session: the provider options then leave it out and no
  // permission scope is retained. The key covers all that the session depends on, so a different
  // selection or another version of the central document, for example, leads to another key.
  const session: SessionDescriptor | undefined = admission.userId
    ? {
        key: sessionKey([
          person.origin,
          'project-actions-v4-mcp',
          nativeContext?.withoutDocument,
          centralDocuments.versionFor(chatId, await prepared.centralDocument()),
          admission.userId,
          orgId,
          chatId,
          chat.site_id,
          selection,
          project?.context.website.connection,
          prepared.connection,
        ]),
        orgId,
        chatId,
        previousMessageId: lastRead(turn, options.questions),
        nextMessageId: replyId,
        promptWhenContinued: prompts.continuedPrompt,
      }
    : undefined;
  // Entered after lastRead has looked into the same map, so that lookup doesn't meet the reply
  // that is only being prepared.
  options.questions.set(replyId, turn.answered.id);
  // A stop during the preparation ends here, before a step is shown or a tool is built; runChat's
  // catch then does the cleanup.
  signal.throwIfAborted();

  const continuation = chatContinuation({
    chatId,
    signal,
    read: (id) =>
      ask(api, actionRequests.useTool, {
        org: orgId,
        chat: chatId,
        body: { operation: 'task', id, incidentId: turn.answered.id },
      }),
  });
  // One id serves the running step and its outcome, so the second report is about the same step.
  // If no event ever arrives, abandonStart marks it as failed.
  const connecting = {
    id: randomUUID(),
    name: `Start ${selection.provider === 'codex' ? 'Codex' : 'Claude'} on this computer`,
  };
  reporter.showStep({ ...connecting, state: 'running' });

  // Has to run before replyTools, which gets the run: until then run.permits refuses everything.
  const interaction = interactionOf(run, { website: website?.name, title: chat.title });
  let connected = false;
  // The mode is the first that applies: the kind's own mode, then with website access the kind's
  // websiteMode or 'project', and 'conversation' without access.
  const providerOptions: ProviderRunOptions = {
    signal,
    selection,
    tool: prepared.tool,
    cwd: folder,
    mode: kind.mode ?? (project ? (kind.websiteMode ?? 'project') : 'conversation'),
    prompt: prompts.prompt,
    ...images,
    ...(nativeContext && { nativeContext: nativeContext.text }),
    instructions: turnInstructions(kind, website),
    tools: continuation.wrap(await replyTools(run, prepared, api)),
    ...(session && { session }),
    onInteraction: (method, params) =>
      aiTools.providerInteraction(method, params, {
        ...interaction,
        // Evaluated only when asked for; without a session it yields undefined and retains
        // nothing.
        retainPermissionScope: () => session && aiTools.retainPermissionScope(session.key),
      }),
    onBackgroundWork: (words) => void saveBackgroundWords(run, words),
    // The first event of whatever type settles the connecting step: 'error' turns it to failed,
    // anything else to complete. Later events leave it alone.
    onEvent(event) {
      if (!connected) {
        connected = true;
        reporter.showStep({ ...connecting, state: event.type === 'error' ? 'failed' : 'complete' });
      }
      // The constant ending is assigned further down. That works because events come only once
      // startTurn has been called, so that call has to stay below createEnding. A 'done' event
      // goes there instead of to the reporter.
      if (event.type === 'done') void ending(event);
      else reporter.providerEvent(event);
    },
  };
  const { provider, model } = selection;
  // Begun before the turn, so that the reporter and the ending have it from the first event on; a
  // failed start drops it again.
  const kept = options.keptReplies.begin(person, {
    orgId,
    chatId,
    replyId,
    provider,
    model,
    answers: turn.answered.id,
  });
  reporter.keepIn(kept);
  const ending = createEnding({
    run,
    providerOptions,
    continuation,
    upload: prepared.upload,
    folders: prepared.folders,
    written: prepared.written,
    // Looks up the central document when the ending calls it, not now.
    remember: async () => centralDocuments.left(chatId, await prepared.centralDocument()),
    kept,
    isProcess: kind.process !== undefined,
  });
  // Fetched before the new turn starts, as the question is what the earlier one left. The warning
  // comes after startTurn and is therefore not sent when the start fails.
  const leftAtWork = aiTools.backgroundWork(orgId, chatId);
  await aiTools.startTurn(providerOptions).catch((error) => {
    // Drops the kept reply and throws on, because abandonStart doesn't know of it.
    kept.drop();
    throw error;
  });
  if (leftAtWork.some(({ wasCutOff }) => wasCutOff))
    reporter.send({ type: 'warning', message: CUT_OFF });
}

/** How the reply's AI asks its person, who sees for what; its tools ask the same way from then on. */
function interactionOf(
  run: Run,
  about: { website?: string | undefined; title: string },
): InteractionOptions {
  const { options, input, reservation, reporter } = run;
  const { orgId, chatId, selection } = input;
  const asker = { orgId, ...about };
  const interaction: InteractionOptions = {
    signal: reservation.signal,
    // A null request passes through as null; a real one gets the asker added, so the window can
    // tell which conversation and website it belongs to.
    send: (request) =>
      reporter.send({ type: 'provider-request', request: request && { ...request, asker } }),
  };
  run.permits = options.permissions({
    userId: reservation.person.userId,
    chatId,
    provider: selection.provider === 'codex' ? 'Codex' : 'Claude',
    interaction,
  });
  return interaction;
}

/** The AI tool never started, so there is no reply to save. Whoever reads it is told why, also where the app began it. */
async function abandonStart(run: Run, error: unknown) {
  const { input, reservation, reporter } = run;
  const { orgId, chatId } = input;
  const { aiTools } = run.options;
  // Read once, before anything is awaited: a stop that arrives during the cleanup doesn't turn a
  // failure into a stop.
  const isStopped = reservation.signal.aborted;
  // Goes through a copy, so the loop stays whole even if showStep changes the list.
  for (const step of [...reservation.live.activity])
    if (step.state === 'running') reporter.showStep({ ...step, state: 'failed' });
  // Settling may fail without hiding the error that led here. The report says 'canceled' only for
  // a stop without an earlier error: stopped after the reporter had one, the reply counts as
  // 'failed'.
  await Promise.all([
    settleTurn(run, isStopped).catch(() => {}),
    run.report.abandon(
      isStopped && !reporter.lastError() ? 'canceled' : 'failed',
      lastLimit(reservation.signal),
    ),
  ]);
  // What the reply before has left running ends only where the person says so.
  if (isStopped || !aiTools.backgroundWork(orgId, chatId).length)
    aiTools.clearProviderSessions(orgId, chatId);
  closeWebsiteAccess(run);
  // Comes after settling and reporting, so the conversation stays reserved until both are through.
  reservation.release();
  // Read before this function sends an error of its own. An error the person has already seen is
  // not sent twice, and the caller gets that same text; otherwise it gets the original error.
  const told = reporter.lastError();
  if (!told && !isStopped)
    reporter.send({ type: 'error', message: cloudErrorMessage(error, NOT_STARTED) });
  // Sent after a failure as well as after a stop, so every start that gets this far closes its
  // events with 'done'.
  reporter.send({ type: 'done', text: '', canceled: true, images: [] });
  return told ? new Error(told) : error;
}

const CUT_OFF =
  'The AI began anew for this message. What it still worked on in the background was stopped.';
const NOT_STARTED = 'The response could not be completed.';

/**
 * The order of the parts counts. A missing part becomes null in the JSON array, so ['a',
 * undefined, 'b'] gives ["a",null,"b"] and the others keep their places.
 */
const sessionKey = (parts: readonly unknown[]) => hashOf(JSON.stringify(parts));
