import { skillMessage } from '../../../content/index.ts';
import type { WorkflowSetupRequest, WorkflowSetupView } from '../../../shared/bridge/index.ts';
import {
  type DeliverySetup,
  deliverySetupRequests,
  isPending,
  localRoute,
  stagingRoute,
} from '../../../shared/cloud/index.ts';
import type { AiSelection, RunInput } from '../../../shared/runs/index.ts';
import type { AppStart } from '../../account/app-start/index.ts';
import type { Session } from '../../account/session/index.ts';
import type { ToolGroup } from '../../ai/tool-group/index.ts';
import { SafeToolError, WorkflowSetupEnded } from '../../base/errors/index.ts';
import { ask, type CloudCall, tell } from '../../cloud/call/index.ts';
import type { LocalWordPress } from '../../local/app/index.ts';
import type { WebsiteSources } from '../../repositories/website-source/index.ts';
import type { AiProcesses, Launched, Outcome, WorkRecord } from '../launched-work/index.ts';
import { pinActionRuntime } from './action-runtime.ts';
import { bringBackLeft, ensureRuntime, runtimeFolder } from './active-runtime.ts';
import type { SetupBackups } from './backups.ts';
import { STAGING_SKILL, WORKFLOW_SKILL } from './guide.ts';
import { localRuntimeTools } from './local-runtime-tool.ts';
import {
  type Activation,
  activateOnceFree,
  type SetupToolOptions,
  workflowSetupTools,
} from './tool/index.ts';

const SETUP = 'website-workflow-setup';
const RECOMMENDATION = 'website-workflow-recommendation';

export type { SetupBackups } from './backups.ts';

const ANOTHER =
  'Another workflow change of this website is being prepared. Finish or cancel it first.';
const NEEDS_COPIES =
  'Changes can begin with a copy of the website only on a Mac. Choose another workflow.';

interface WorkflowSetupsOptions {
  processes: AiProcesses;
  deviceId: () => Promise<string>;
  appStart: () => Promise<AppStart>;
  session: () => Session | undefined;
  /** Whether the conversation is being answered at this moment. */
  isAnswering: (orgId: string, chatId: string) => boolean;
  /** Answers a message in the window. Completes when the AI tool has started. */
  startRun: (run: RunInput) => Promise<unknown>;
  sources: Pick<WebsiteSources, 'status' | 'folders' | 'adopt' | 'rebind'>;
  /** Missing where this computer can keep none. */
  backups?: SetupBackups | undefined;
  localWordPress: LocalWordPress;
  /** Holds the records of websites that are prepared in the Local app. */
  localFolder: string;
}

interface Website {
  orgId: string;
  siteId: string;
}
interface HeldUpSetup extends Website {
  operationId: string;
  selection: AiSelection;
  activation?: Activation | undefined;
}
type Request<Action> = Extract<WorkflowSetupRequest, { action: Action }>;

export type WorkflowSetups = ReturnType<typeof createWorkflowSetups>;

/** Has the person's AI recommend, prepare and check the route by which changes reach a website. */
export function createWorkflowSetups(options: WorkflowSetupsOptions) {
  const { processes, deviceId, appStart, session, isAnswering, startRun } = options;
  const { sources, backups, localWordPress, localFolder } = options;
  /** What every reply of a setup works with. */
  const shared = { sources, backups, localWordPress, localFolder, computer };
  const placeOf = ({ orgId, siteId }: Website) => ({ org: orgId, site: siteId });
  let isReturning = false;

  /** Who asks, in every request about a setup. */
  async function computer() {
    const { id: startId, formerId: formerStartId } = await appStart();
    return { deviceId: await deviceId(), startId, ...(formerStartId && { formerStartId }) };
  }

  function signedIn(): Session {
    const person = session();
    if (!person) throw new Error('Sign in before setting up this workflow.');
    return person;
  }

  async function read(
    api: CloudCall,
    website: Website,
    limits?: { signal?: AbortSignal },
  ): Promise<DeliverySetup | null> {
    const place = { ...placeOf(website), query: await computer() };
    return (await ask(api, deliverySetupRequests.read, place, limits)).setup;
  }

  async function recommendation({ orgId, siteId }: Website) {
    const target = { process: RECOMMENDATION, orgId, siteId };
    const record = await processes.read(target).catch(() => undefined);
    return record?.chatId
      ? { chatId: record.chatId, running: isAnswering(orgId, record.chatId) }
      : null;
  }

  /** The pending setup or the recommendation that this conversation serves. */
  async function ownerOf(orgId: string, chatId: string, process: string, person?: Session) {
    const record = await processes.forChat(orgId, chatId, person);
    return record?.process === process && record.siteId
      ? { ...record, siteId: record.siteId }
      : undefined;
  }

  /** Tells the cloud where the setup goes on, before every reply. */
  const attached = (api: CloudCall, operationId: string) => async (run: RunInput) => {
    const { orgId, chatId } = run;
    const owner = await ownerOf(orgId, chatId, SETUP);
    if (owner?.operationId !== operationId)
      throw new Error('The workflow setup conversation changed.');
    await tell(api, deliverySetupRequests.change, {
      ...placeOf(owner),
      body: { action: 'attach', id: operationId, ...(await computer()), chatId },
    });
    return startRun(run);
  };

  async function recommend({ orgId, siteId, selection }: Request<'recommend'>) {
    started(
      await processes.launch({
        process: RECOMMENDATION,
        skill: WORKFLOW_SKILL,
        orgId,
        siteId,
        title: 'Choose a website workflow',
        selection,
        message: () => skillMessage(WORKFLOW_SKILL, { recommend: true }),
        startRun,
      }),
      'The workflow recommendation could not start. Try again.',
    );
  }

  /** The conversation in which the person was recommended a route, where the setup may go on. */
  async function continuedChat(request: Request<'start'>, setup: DeliverySetup | null) {
    const { chatId, target, operationId } = request;
    if (!chatId || stagingRoute(target.mode)) return undefined;
    const recommended = await recommendation(request);
    if (recommended?.chatId !== chatId)
      throw new Error('This workflow conversation belongs to another setup. Reopen Get started.');
    if (recommended.running && setup?.id !== operationId)
      throw new Error('Wait for the workflow recommendation to finish, or stop it, first.');
    return chatId;
  }

  /** Has the pending setup answered, in a conversation of its own unless another is named. */
  async function carryOn(
    api: CloudCall,
    request: Request<'start' | 'resume'>,
    setup: DeliverySetup | null,
    chatId?: string,
  ) {
    const { orgId, siteId, operationId, selection } = request;
    if (!setup?.owned || setup.id !== operationId || !isPending(setup))
      throw new WorkflowSetupEnded(
        request.action === 'start'
          ? 'This operationId was used for another setup. Make a new one.'
          : 'Continue the pending setup from the account and computer that started it.',
      );
    const { mode } = setup.target;
    const overStaging = stagingRoute(mode);
    started(
      await processes.launch({
        process: SETUP,
        skill: WORKFLOW_SKILL,
        orgId,
        siteId,
        title: overStaging ? 'Connect staging' : 'Set up website workflow',
        operationId,
        selection,
        chatId,
        resume: request.action === 'resume',
        message(kind) {
          // What another computer has begun is no new task for its conversation.
          const isBegun =
            kind === 'resume' || (request.action === 'resume' && chatId !== undefined);
          return overStaging && !isBegun
            ? skillMessage(STAGING_SKILL)
            : skillMessage(WORKFLOW_SKILL, { resume: isBegun, workflow: mode });
        },
        startRun: attached(api, operationId),
      }),
      'The setup response could not start. Progress is saved; continue this setup to retry.',
    );
  }

  /** A setup that the person has begun on another computer goes on here, in its conversation. */
  async function takeOver(api: CloudCall, request: Request<'resume'>, setup: DeliverySetup) {
    const { id, revision } = setup;
    const body = { action: 'takeOver', id, ...(await computer()), revision } as const;
    return (await ask(api, deliverySetupRequests.change, { ...placeOf(request), body })).setup;
  }

  async function cancel(api: CloudCall, request: Request<'cancel'>, setup: DeliverySetup | null) {
    const { orgId, operationId: id, revision } = request;
    if (setup?.chatId && isAnswering(orgId, setup.chatId))
      throw new Error('Stop the setup response before canceling this workflow change.');
    const body = { action: 'cancel', id, ...(await computer()), revision } as const;
    return (await ask(api, deliverySetupRequests.change, { ...placeOf(request), body })).setup;
  }

  /** Refuses a setup that could not begin as things stand. */
  function admitStart(
    { operationId, target }: Pick<Request<'start'>, 'operationId' | 'target'>,
    setup: DeliverySetup | null,
  ) {
    if (!backups && localRoute(target.mode)) throw new SafeToolError(NEEDS_COPIES);
    if (setup && isPending(setup) && setup.id !== operationId) throw new SafeToolError(ANOTHER);
  }

  /** A setup can have taken over the local website of the route in force, which ends with it. */
  function bringBack(website: Website) {
    // Nobody waits for it: the next question tries again, and hears what is wrong.
    ensureRuntime(options, website, new AbortController().signal).catch(() => {});
  }

  /** Carries out what is asked, and answers how things stand after it. */
  async function handle(request: WorkflowSetupRequest): Promise<WorkflowSetupView> {
    const { api } = signedIn();
    let setup = await read(api, request);
    switch (request.action) {
      case 'status':
        break;
      case 'recommend':
        if (!setup || setup.state === 'canceled') await recommend(request);
        break;
      case 'start': {
        const { operationId, revision, target } = request;
        admitStart(request, setup);
        const chatId = await continuedChat(request, setup);
        const body = { operationId, ...(await computer()), revision, target };
        const answer = await ask(api, deliverySetupRequests.start, { ...placeOf(request), body });
        await carryOn(api, request, answer.setup, chatId);
        setup = await read(api, request);
        break;
      }
      case 'resume':
        if (setup?.elsewhere && setup.id === request.operationId)
          setup = await takeOver(api, request, setup);
        await carryOn(api, request, setup, setup?.chatId ?? undefined);
        setup = await read(api, request);
        break;
      case 'cancel':
        setup = await cancel(api, request, setup);
        if (localRoute(setup.target.mode)) bringBack(request);
    }
    const running = Boolean(setup?.chatId && isAnswering(request.orgId, setup.chatId));
    return { setup, running, recommendation: await recommendation(request) };
  }

  return {
    handle,
    admitStart,

    /**
     * Goes on with a setup that others' work on its website has held up, and needs no AI where only the activation was left.
     * Answers nothing while that work lasts.
     */
    async goOnHeldUp({
      activation,
      ...held
    }: HeldUpSetup): Promise<{ chatId: string | null } | undefined> {
      const person = signedIn();
      const { orgId, siteId } = held;
      const chatId = (await read(person.api, held))?.chatId;
      if (chatId) {
        const { api, signal } = person;
        const place = { orgId, siteId, chatId, deviceId: await deviceId() };
        const owner = () => processes.forChat(orgId, chatId);
        const options = { ...shared, ...place, api, signal, person, owner };
        const isActive = await activateOnceFree(options, activation);
        if (isActive === undefined) return undefined;
        if (isActive) return { chatId: null };
      }
      const { setup } = await handle({ action: 'resume', ...held });
      return { chatId: setup?.chatId ?? null };
    },

    /** The pending setup that this conversation serves. */
    async forChat(orgId: string, chatId: string): Promise<WorkRecord | undefined> {
      const owner = await ownerOf(orgId, chatId, SETUP);
      const setup = owner && (await read(signedIn().api, owner));
      return owner && serves(owner, setup) ? owner : undefined;
    },

    recommendationFor: (orgId: string, chatId: string) => ownerOf(orgId, chatId, RECOMMENDATION),

    /** What the agent of a setup's reply works with. */
    tools: (reply: Omit<SetupToolOptions, keyof typeof shared | 'owner'>): ToolGroup =>
      workflowSetupTools({
        ...reply,
        ...shared,
        owner: () => processes.forChat(reply.orgId, reply.chatId),
      }),

    /** Has the person's websites in the Local app show their pages again. Does nothing while it is still at that. */
    async bringBackLeft(): Promise<void> {
      if (isReturning) return;
      isReturning = true;
      await bringBackLeft(options).catch(() => {});
      isReturning = false;
    },

    /** What an agent of the website finds its local copy with. */
    localRuntimeTools: ({
      orgId,
      siteId,
      signal,
      showStep,
    }: Pick<SetupToolOptions, 'signal' | 'showStep'> & Website): ToolGroup =>
      localRuntimeTools(
        { signal, showStep },
        () => ensureRuntime(options, { orgId, siteId }, signal),
        backups ? undefined : NEEDS_COPIES,
      ),

    /** Where the WordPress of the route in force lies on this computer; nothing where it has none. */
    folder: (orgId: string, siteId: string) => runtimeFolder(options, { orgId, siteId }),

    /** The local website on which an Action is prepared. */
    actionRuntime: (orgId: string, siteId: string, signal: AbortSignal) =>
      pinActionRuntime(options, { orgId, siteId }, signal),

    /** After every reply of such work, however it ended. */
    async settle(
      person: Session,
      { orgId, chatId, runId }: RunInput,
      outcome: Outcome,
      limits?: { signal?: AbortSignal },
    ): Promise<void> {
      await processes.settle(orgId, chatId, runId, outcome);
      const owner = await ownerOf(orgId, chatId, SETUP, person);
      const setup = owner && (await read(person.lastingApi, owner, limits));
      if (!setup || !serves(owner, setup)) return;
      const body = { action: 'settle', id: setup.id, ...(await computer()), chatId } as const;
      const { lastingApi } = person;
      await tell(lastingApi, deliverySetupRequests.change, { ...placeOf(owner), body }, limits);
    },
  };
}

/** Another computer may have taken it over. */
const serves = ({ operationId }: WorkRecord, setup: DeliverySetup | null | undefined) =>
  setup?.id === operationId && setup.owned && isPending(setup);

function started(launched: Launched, otherwise: string) {
  if (launched.status !== 'busy') return;
  throw launched.error instanceof Error ? launched.error : new Error(otherwise);
}
