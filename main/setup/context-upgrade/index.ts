/*
 * Runs one context upgrade of a website at a time: it fetches a plan, lets an AI turn produce a
 * proposal through the upgrade tools, and has the cloud apply it. The run is entered in the shared
 * run table so that it can be canceled, and its progress is kept per session and website. Nothing
 * is sent for saving until the turn has ended with an accepted proposal. A cancel travels through
 * one abort signal, which is checked between the steps and also ends the turn.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { bundle } from '../../../content/index.ts';
import type { ContextUpgradeState } from '../../../shared/bridge/index.ts';
import { contextTemplateRequests } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import type { ProviderRequest, RunEvent } from '../../../shared/runs/index.ts';
import { selection } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import type { OpenQuestions } from '../../ai/open-questions/index.ts';
import type { AiTools } from '../../ai/providers/index.ts';
import { type AppState, untilPollingEnds } from '../../base/state.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WorkingFolders } from '../../context/working-folder/index.ts';
import { type UpgradePlan, upgradeTools } from './tools.ts';

/**
 * Input arrives as unknown, so this is where its shape is enforced; extra keys are refused. runId
 * must be a UUID, and it later names the temporary folder and the apply operation.
 */
export const contextUpgradeRequest = z.strictObject({
  runId: z.uuid(),
  orgId: z.uuid(),
  siteId: z.uuid(),
  selection,
});
type Request = z.infer<typeof contextUpgradeRequest>;

interface ContextUpgradeOptions {
  state: Pick<AppState, 'runs' | 'pollingRuns' | 'connectorRunId' | 'changingProviderAccount'>;
  session: () => Session | undefined;
  aiTools: Pick<AiTools, 'startTurn' | 'providerInteraction' | 'permission'>;
  questions: Pick<OpenQuestions, 'remember'>;
  /**
   * A function, so the root is looked up at each use and not fixed when the upgrades are created.
   */
  workingRoot: () => string;
  workingFolders: Pick<WorkingFolders, 'prepareWebsiteWorkspace'>;
  prepareCore: (root: string, identity: { userId: string; orgId: string }) => Promise<string>;
}

/**
 * Sent within the prompt. Its demands mirror the checks in refused() of the tools, so a change of
 * those rules needs a matching change here, or the agent is told one thing and refused for
 * another.
 */
const INSTRUCTION =
  'Read relevant documents using context_read. Reviews must cover exactly target.documents paths, not target.skills or other sources. The harness manages baseline skills; changes contain context documents only. Submit a keep/update review with source paths and a reason for every target document; read each existing target document completely. Apply the system upgrade procedure. Existing paths receive additions only. Do not submit duplicated original text.';

/**
 * Lets the person's AI bring a website's context up to the newest template, while nothing else is answered. It goes on when
 * its page is left, which asks for its state when somebody comes back.
 */
export function createContextUpgrades(options: ContextUpgradeOptions) {
  const { state, questions } = options;
  /** By website. They go with the person. */
  const states = new WeakMap<Session, Map<string, ContextUpgradeState>>();

  // Looks up the current session on each call, so after a change of person the answer comes from
  // the new session's map. Without a session or an entry it is 'none'.
  function stateOf({ siteId }: { siteId: string }): ContextUpgradeState {
    const session = options.session();
    return (session && states.get(session)?.get(siteId)) ?? { kind: 'none' };
  }

  // Everything up to the registration in state.runs happens without an await, so two calls cannot
  // both pass the checks before one of them is registered. The result of the apply request is
  // returned, and failures are both recorded and rethrown.
  async function start(sent: unknown, show: (event: RunEvent) => void): Promise<unknown> {
    const push = (event: RunEvent) => {
      questions.remember(event);
      show(event);
    };
    const request = contextUpgradeRequest.parse(sent);
    const { runId, siteId } = request;
    // Taken once and handed to the run, which keeps working for this session whatever
    // options.session() returns later.
    const session = options.session();
    if (!session) throw new Error('Sign in before upgrading website context.');
    const own = states.get(session) ?? new Map<string, ContextUpgradeState>();
    states.set(session, own);
    // Whoever begins another one has read why the last has failed, also where this one is refused.
    if (own.get(siteId)?.kind === 'failed') own.delete(siteId);
    if (state.changingProviderAccount) throw new Error('Wait for sign-out to finish.');
    if (state.runs.has(runId)) throw new Error('This task is already running.');
    refuseBesideOthers(state, runId);
    const controller = new AbortController();
    // The check is repeated after the wait because another run may have begun meanwhile. By then
    // this run is in the table itself, which is why refuseBesideOthers skips its own id.
    const work = untilPollingEnds(state).then(() => {
      refuseBesideOthers(state, runId);
      return runContextUpgrade(options, request, { session, signal: controller.signal, push });
    });
    // settled resolves on success and failure alike, so whoever waits for the run to end needs no
    // error handling. cancel merely aborts the signal; the work ends where it next notices.
    const entry = {
      cancel: () => controller.abort(new Error('Context upgrade canceled.')),
      settled: work.then(
        () => {},
        () => {},
      ),
    };
    state.runs.set(runId, entry);
    own.set(siteId, { kind: 'running', runId });
    try {
      const applied = await work;
      own.delete(siteId);
      return applied;
    } catch (error) {
      // Asks the signal and not the error, so whatever is thrown after a cancel leaves the state
      // at 'none' and not at 'failed'.
      if (controller.signal.aborted) own.delete(siteId);
      else own.set(siteId, { kind: 'failed', message: cloudErrorMessage(error, '') });
      throw error;
    } finally {
      // Takes back a question that may still be on display, since nobody would be left to receive
      // its answer.
      push({ runId, type: 'provider-request', request: null });
      state.runs.delete(runId);
    }
  }

  return { start, stateOf };
}

/** Only a hosting may be connected meanwhile, and the cloud be asked for work. */
function refuseBesideOthers(
  { runs, pollingRuns, connectorRunId }: ContextUpgradeOptions['state'],
  runId: string,
) {
  // With this run, the connector's run and a polling run in the table the loop passes; one further
  // id makes it throw.
  for (const id of runs.keys())
    if (id !== runId && id !== connectorRunId && !pollingRuns.has(id))
      throw new Error('Finish or stop the current response first.');
}

interface Run {
  session: Session;
  signal: AbortSignal;
  push: (event: RunEvent) => void;
}

/**
 * The order matters: the plan is checked before any AI work, and the temporary folder is removed
 * whether the proposal or the apply request fails or not.
 */
async function runContextUpgrade(options: ContextUpgradeOptions, request: Request, run: Run) {
  const { workingRoot, workingFolders } = options;
  const { runId, orgId, siteId } = request;
  const { signal, push } = run;
  const { userId, api } = run.session;
  const place = { org: orgId, site: siteId };
  // Catches a cancel that came while the start was waiting for polling to end.
  signal.throwIfAborted();
  const plan = await ask(api, contextTemplateRequests.plan, place);
  if (plan.website.id !== siteId) throw new Error('The website context changed.');
  refuseOtherVersion(plan);
  const asker = { orgId, website: plan.website.name };
  // Null passes through unchanged and clears the question; a real question gets the organization
  // and website it belongs to.
  const show = (question: ProviderRequest | null) =>
    push({ runId, type: 'provider-request', request: question && { ...question, asker } });
  await options.prepareCore(workingRoot(), { userId, orgId });

  const folder = join(workingRoot(), 'context-upgrades', runId);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  try {
    const proposal = await proposalOf(options, request, { plan, folder, signal, show });
    // The last point at which a cancel prevents saving, as the apply request is not given the
    // signal.
    signal.throwIfAborted();
    // expectedHead and the target hash come from the same plan the proposal was made from, so the
    // request states which version it builds on.
    const applied = await ask(api, contextTemplateRequests.apply, {
      ...place,
      body: {
        ...proposal,
        expectedHead: plan.expectedHead,
        operationId: runId,
        targetSha256: plan.target.sha256,
      },
    });
    // The next reply gets it either way.
    await workingFolders
      .prepareWebsiteWorkspace(
        workingRoot(),
        { userId, orgId, chatId: siteId },
        {
          ofWebsite: true,
          website: plan.website,
          documents: [],
          connection: null,
          repositories: { siteId, api },
        },
      )
      .catch(() => {});
    // A failed workspace refresh is swallowed above because the upgrade is already applied; a
    // rejection there would make start record it as failed.
    return applied;
  } finally {
    // A failed removal is only logged. Thrown from this finally block, it would replace the result
    // or the original error.
    await rm(folder, { recursive: true, force: true }).catch(() =>
      console.warn('Could not remove the temporary context upgrade directory.'),
    );
  }
}

/** The procedure and the template have to be those that this version of the app carries. */
function refuseOtherVersion({ target, procedure }: UpgradePlan) {
  // If the skill is not in the bundle, own is undefined and the second comparison already refuses.
  // The third hashes the instructions themselves, so text that does not match its stated hash is
  // refused too.
  const own = bundle.skills.find(({ id }) => id === 'brightfen-upgrade');
  if (
    target.sha256 !== bundle.template.sha256 ||
    procedure.sha256 !== own?.sha256 ||
    hashOf(procedure.instructions) !== own.sha256
  )
    throw new Error('Update Trellane before upgrading this website context.');
}

interface Proposing {
  plan: UpgradePlan;
  folder: string;
  signal: AbortSignal;
  /** Shows the person a question of their AI, or takes it back. */
  show: (question: ProviderRequest | null) => void;
}

/**
 * Runs a single turn and takes the proposal from the tools, not from the turn's text. The promise
 * settles at the first of a cancel, a failed start of the turn or its 'done' event.
 */
async function proposalOf(
  { aiTools }: ContextUpgradeOptions,
  { selection }: Request,
  { plan, folder, signal, show }: Proposing,
) {
  // An abort listener does not fire for a signal that is already aborted. No await lies between
  // this check and the listener below, so no cancel can slip through.
  signal.throwIfAborted();
  // Separate from the run's signal because the turn has to be ended in every case, also after
  // success. A cancel reaches it by way of the rejection and the finally block.
  const ended = new AbortController();
  const tools = upgradeTools(plan, signal);
  const { website, previous, target, documents } = plan;
  // Existing documents are listed without their content, so the agent has to fetch it with
  // context_read, which is what records the reading.
  const prompt = JSON.stringify({
    website,
    previous,
    target,
    documents: documents.map(({ path, title, content_hash }) => ({ path, title, content_hash })),
    instruction: INSTRUCTION,
  });
  try {
    await new Promise<void>((resolve, reject) => {
      let failure: string | undefined;
      signal.addEventListener('abort', () => reject(signal.reason));
      aiTools
        .startTurn({
          cwd: folder,
          selection,
          mode: 'context-upgrade',
          signal: ended.signal,
          prompt,
          tools: tools.group,
          onInteraction: (method, params) =>
            aiTools.providerInteraction(method, params, {
              signal: ended.signal,
              send: show,
            }),
          onEvent(event) {
            // An error does not settle the promise yet; its message is kept until 'done', where it
            // wins even over a submitted proposal.
            if (event.type === 'error') failure = event.message;
            if (event.type !== 'done') return;
            if (failure) reject(new Error(failure));
            else if (event.canceled || !tools.proposal())
              reject(
                new Error(
                  'The upgrade did not produce a complete proposal. Existing context is preserved.',
                ),
              );
            else resolve();
          },
        })
        .catch(reject);
    });
  } finally {
    ended.abort();
  }
  const proposal = tools.proposal();
  // The promise resolves only when a proposal exists, so this mainly narrows the type for the
  // return.
  if (!proposal) throw new Error('The upgrade did not produce a complete proposal.');
  return proposal;
}
