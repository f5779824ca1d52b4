import { randomUUID } from 'node:crypto';
import { skillMessage } from '../../../content/index.ts';
import {
  type SiteCloneRequest,
  type SiteCloneView,
  siteCloneRequest,
} from '../../../shared/bridge/index.ts';
import type { AiSelection, RunInput } from '../../../shared/runs/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import type { SiteCopyNative } from '../../copies/jobs/index.ts';
import type { AiProcesses, WorkRecord } from '../launched-work/index.ts';
import { CLONE_SKILL } from './guide.ts';
import type { CloneProblem } from './problems.ts';
import type { CloneProof } from './proof.ts';
import type { CloneRecord } from './record.ts';
import { type CloneSource, isOf } from './source.ts';
import { type CloneStore, CONTEXT_CHANGED, type LiveClone } from './store.ts';
import { cloneView, emptyCloneView } from './view.ts';

export const CLONE_PROCESS = 'clone-website-to-local';

/** Where the person wants the website's working files; nothing where that is no choice of theirs. */
export type FolderChooser = (
  action: 'choose' | 'prepare' | 'status',
  orgId: string,
  siteId: string,
  source: CloneSource,
  selection?: AiSelection,
) => Promise<SiteCloneView['folder']>;

export interface CloneRequestOptions {
  store: CloneStore;
  proof: CloneProof;
  native: SiteCopyNative;
  processes: AiProcesses;
  /** Whether the conversation is being answered at this moment. */
  isAnswering: (orgId: string, chatId: string) => boolean;
  /** Answers a message in the window. Completes when the AI tool has started. */
  startRun: (run: RunInput) => Promise<unknown>;
  /** Ends a reply as the person's own Stop does. */
  stopReply: (orgId: string, chatId: string) => Promise<void>;
  chooseFolder?: FolderChooser | undefined;
}

interface Work {
  request: SiteCloneRequest;
  source: CloneSource;
  record: CloneRecord;
  live: LiveClone;
}

/** Does what the window asks for, and answers how the clone stands then. */
export function cloneRequests(options: CloneRequestOptions) {
  const { store, proof, native, processes, isAnswering, chooseFolder } = options;

  async function processOf({ orgId, siteId, operationId }: CloneRecord) {
    const found = await processes.read({ process: CLONE_PROCESS, orgId, siteId });
    return found?.operationId === operationId ? found : undefined;
  }

  const isAtWork = (process: WorkRecord | undefined) =>
    Boolean(process?.chatId && isAnswering(process.orgId, process.chatId));

  async function viewOf(
    { record, source, live }: Omit<Work, 'request'>,
    process: WorkRecord | undefined,
    refusal: CloneProblem | undefined = source.problem ?? undefined,
  ): Promise<SiteCloneView> {
    const measured = await store.measure(record);
    const isReady = !refusal && (await proof.isReady(record, source, live));
    return cloneView({
      record,
      source,
      live,
      process,
      refusal,
      measured,
      isReady,
      receipt: await live.receipt,
      isAnswering: isAtWork(process),
      hasPhp: (await native.php()) !== null,
      now: Date.now(),
    });
  }

  /** Whether the AI has to be asked to begin or to go on. What a status finds is only what was decided before. */
  function shallLaunch({ request: { action }, live }: Work, process: WorkRecord | undefined) {
    const last = process?.turns.at(-1);
    const isDecided = action !== 'status' || live.isWaiting || last?.state === 'dispatched';
    const mayGoOn =
      action === 'resume' ||
      last?.state !== 'settled' ||
      (last.outcome === 'interrupted' && action === 'start');
    return isDecided && mayGoOn;
  }

  async function launch(work: Work, selection: AiSelection): Promise<WorkRecord | undefined> {
    const { request, record, live } = work;
    const { orgId, siteId, action } = request;
    if (action === 'resume') {
      record.blocker = null;
      if (record.verification.state === 'failed') record.verification.state = 'idle';
      await store.save(record);
    }
    delete live.launchFailed;
    const isCurrent = store.watch();
    try {
      const launched = await processes.launch({
        process: CLONE_PROCESS,
        skill: CLONE_SKILL,
        title: 'Clone website to this laptop',
        orgId,
        siteId,
        operationId: record.operationId,
        selection,
        resume: action === 'resume' ? true : action === 'start' ? 'interrupted' : false,
        message: (kind) => skillMessage(CLONE_SKILL, { resume: kind === 'resume' }),
        startRun: options.startRun,
      });
      delete live.isWaiting;
      if (launched.status === 'busy') noteBusy(live, String(launched.error));
      return launched.record;
    } catch (error) {
      if (!isCurrent()) throw error;
      delete live.isWaiting;
      live.launchFailed = 'launch';
      return processOf(record);
    }
  }

  async function carryOut(request: SiteCloneRequest, key: string, check: () => void) {
    const { orgId, siteId, action, fresh, selection } = request;
    const isFresh = action !== 'status' || fresh === true;
    const saved = await store.load(key);
    check();
    const source = await store.source(request, !isFresh);
    check();
    const live = store.live(key);
    if (isFresh) delete live.receipt;
    let record = saved && isOf(saved, source) ? saved : undefined;

    if (source.problem) {
      const shown = record ?? saved;
      return shown
        ? viewOf({ record: shown, source, live }, await processOf(shown))
        : emptyCloneView(source, source.problem);
    }
    if (action === 'choose-folder') {
      if (live.isWaiting || (record && isAtWork(await processOf(record))))
        throw new SafeToolError('Wait for preparation to finish before changing its folder.');
      if (!chooseFolder)
        throw new SafeToolError('Folder selection is unavailable on this computer.');
      const folder = await chooseFolder('choose', orgId, siteId, source, selection);
      check();
      const view = record
        ? await viewOf({ record, source, live }, await processOf(record))
        : emptyCloneView(source);
      return withFolder(view, folder);
    }
    if (action !== 'status') await chooseFolder?.('prepare', orgId, siteId, source, selection);
    check();
    if (!record) {
      if (action === 'status') return emptyCloneView(source);
      record = newClone(store, key, request, source);
      await store.save(record);
      store.forgetLive(key);
    }
    return goOn({ request, source, record, live: store.live(key) }, isFresh, check);
  }

  async function goOn(work: Work, isFresh: boolean, check: () => void): Promise<SiteCloneView> {
    const { request, source, record, live } = work;
    const { action, selection } = request;
    await proof.reconcile(record, live, isFresh);
    if (record.verification.state !== 'passed') await store.prepareStaging(record);
    let process = await processOf(record);
    const isReady = await proof.isReady(record, source, live);
    if (action === 'resume' && live.preview?.state === 'failed') {
      delete live.preview;
      await proof.isReady(record, source, live);
    }
    const hasPassed = record.verification.state === 'passed';
    if (!isReady && !hasPassed && !isAtWork(process) && shallLaunch(work, process)) {
      if (!selection) {
        // Until there is one, later looks say the same.
        if (action !== 'status') live.launchFailed = 'ai-provider';
        return viewOf(work, process, 'ai-provider');
      }
      process = await launch(work, selection);
      check();
    }
    return viewOf(work, process);
  }

  /** Ends the AI's work and the app's check. Neither could end in the clone's turn, which they wait for themselves. */
  async function stop(key: string) {
    const record = await store.load(key);
    if (!record) return;
    const process = await processOf(record);
    if (process?.chatId) await options.stopReply(process.orgId, process.chatId);
    if (store.live(key).verifying) await store.options.jobs.stopOperation(store.scope(record));
    await store.live(key).verifying;
  }

  return async function handle(raw: unknown): Promise<SiteCloneView> {
    const asked = siteCloneRequest.parse(raw);
    const request = {
      ...asked,
      action: asked.action === 'stop' ? 'status' : asked.action,
    } as const;
    const { orgId, siteId, action, selection } = request;
    const isCurrent = store.watch();
    const check = () => {
      if (!isCurrent()) throw new Error(CONTEXT_CHANGED);
    };
    const key = store.keyOf(store.person().userId, orgId, siteId);
    if (asked.action === 'stop') await stop(key);
    const view = await store.inTurn(key, () => carryOut(request, key, check));
    check();
    if (!chooseFolder || action === 'choose-folder') return view;
    const source = await store.source(request, true);
    if (source.problem) return view;
    const folder = await chooseFolder('status', orgId, siteId, source, selection);
    check();
    return withFolder(view, folder);
  };
}

/** In a folder that is still to be prepared nothing is ready. */
const withFolder = (view: SiteCloneView, folder: SiteCloneView['folder']): SiteCloneView =>
  folder ? { ...view, folder, ready: view.ready && !folder.pending } : view;

const newClone = (
  store: CloneStore,
  key: string,
  { orgId, siteId }: SiteCloneRequest,
  { binding, environment }: CloneSource,
): CloneRecord => ({
  schema: 1,
  key,
  operationId: randomUUID(),
  binding,
  actorId: store.person().userId,
  orgId,
  siteId,
  deviceId: store.options.deviceId,
  environment,
  createdAt: new Date().toISOString(),
  checkpoints: {},
  expected: {},
  transfer: null,
  blocker: null,
  verification: { state: 'idle', attempt: 0 },
});

function noteBusy(live: LiveClone, reason: string) {
  if (/Finish or stop the current response first|already running/.test(reason))
    live.isWaiting = true;
  else
    live.launchFailed = /model|claude|codex|provider|your ai/i.test(reason)
      ? 'ai-provider'
      : 'launch';
}
