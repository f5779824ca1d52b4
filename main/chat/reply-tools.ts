import { actionRequests, filled, websiteSourceRequests } from '../../shared/cloud/index.ts';
import { studyDevice } from '../account/device-id/index.ts';
import {
  type AgentToolOptions,
  serviceConnectorTools,
  siteConnectorTools,
  trellaneTools,
} from '../ai/agent-tools/index.ts';
import { combineTools, type ToolGroup } from '../ai/tool-group/index.ts';
import { SafeToolError } from '../base/errors/index.ts';
import { ask, type CloudCall } from '../cloud/call/index.ts';
import { studyDocumentHashes } from '../context/working-folder/index.ts';
import { importThemeSource } from '../repositories/website-source/index.ts';
import type { PreparedReply } from './preparation.ts';
import type { Run } from './run.ts';

/** What the reply's agent can do by way of the app. */
export async function replyTools(run: Run, prepared: PreparedReply, api: CloudCall) {
  const tools = await toolOptions(run, prepared, api);
  return combineTools(
    await toolsOfKind(run, prepared, tools),
    serviceConnectorTools({ ...tools, mcp: run.options.readService }),
    siteConnectorTools(tools),
    localRuntimeOf(run, prepared, tools),
  );
}

async function toolsOfKind(run: Run, prepared: PreparedReply, tools: AgentToolOptions) {
  const own = combineTools(trellaneTools(tools), run.options.hostingBrowser.tools(tools));
  if (!run.access) return own;
  if (prepared.kind.clonesWebsite) {
    const { signal, showStep } = tools;
    return combineTools(await run.options.clones.tools(tools, signal, showStep), own);
  }
  if (!prepared.kind.setsUpWorkflow) return own;
  const { attachments } = prepared;
  const { orgId, runId, selection } = run.input;
  const setup = run.options.setups.tools({
    ...tools,
    person: run.reservation.person,
    async goOnOnceFree(activation) {
      const { siteId } = tools;
      const operationId = prepared.kind.process?.operationId;
      if (!siteId || !operationId) return;
      const work = { kind: 'workflow-held-up', operationId, activation } as const;
      await run.options.waitingWorks.add({ orgId, siteId }, work, { runId, selection });
    },
    closeStaging: attachments.detach,
  });
  return combineTools(setup, own);
}

/** The website's copy on this computer; a setup prepares it, and a skill is written without it. */
function localRuntimeOf(
  { options, input: { orgId } }: Run,
  { kind }: PreparedReply,
  { siteId, signal, showStep }: AgentToolOptions,
): ToolGroup {
  return siteId && !kind.setsUpWorkflow && kind.mode !== 'skill-authoring'
    ? options.setups.localRuntimeTools({ orgId, siteId, signal, showStep })
    : combineTools();
}

/** What the tools may know of the reply, and do for it. */
async function toolOptions(
  run: Run,
  prepared: PreparedReply,
  api: CloudCall,
): Promise<AgentToolOptions> {
  const { options, input, reservation, reporter } = run;
  const { chat, turn, userId, attachments } = prepared;
  const { orgId, chatId, runId, selection } = input;
  return {
    api,
    orgId,
    chatId,
    siteId: chat.site_id,
    stagingSiteId: run.access?.granted.context.website.delivery?.stagingSiteId,
    projectRunId: run.access?.id,
    userId,
    incidentId: turn.answered.id,
    deviceId: await studyDevice(options.workingRoot()),
    selection,
    appVersion: options.appVersion,
    signal: reservation.signal,
    showStep: reporter.showStep,
    permits: run.permits,
    appAction: (action) =>
      reporter.send({ type: 'app-action', appAction: { ...action, actorId: userId } }),
    attachWebsite: attachments.attach,
    ...sourceTools(run, prepared, api),
    runAssessment: assessmentOf(run, prepared),
    study: prepared.study && {
      ...prepared.study,
      hashes: (paths) => studyDocumentHashes(prepared.folder, paths),
      async goOnAfterReply() {
        const { site_id: siteId } = chat;
        const next = { kind: 'study', resume: true } as const;
        if (siteId) await options.waitingWorks.add({ orgId, siteId }, next, { runId, selection });
      },
    },
    onboarding: onboardingOf(run, prepared),
    beginAfterReply: (website, work) =>
      options.waitingWorks.add(website, work, { runId, selection, tells: { orgId, chatId } }),
  };
}

/** What prepares a website itself has its own tools, and steers no other preparation. */
function onboardingOf(
  { options, input: { orgId }, reservation: { signal, person } }: Run,
  { kind, userId }: PreparedReply,
): AgentToolOptions['onboarding'] {
  const isStudy = kind.process?.process === 'website-study';
  if (kind.mode || (kind.process && !isStudy)) return;
  const check = () => {
    signal.throwIfAborted();
    if (person.signal.aborted) throw new Error('The signed-in onboarding account changed.');
  };
  return {
    async workflow(siteId) {
      check();
      const place = { org: orgId, query: { only: 'settings', siteId } } as const;
      const { settings } = await ask(person.api, actionRequests.list, place);
      const { revision = 0 } = settings.find(({ site_id }) => site_id === siteId) ?? {};
      return { ...(await options.setups.handle({ action: 'status', orgId, siteId })), revision };
    },
    async clone(siteId) {
      check();
      return options.clones.handle({ action: 'status', fresh: true, orgId, siteId });
    },
    async verifyPreparation(siteId) {
      check();
      return options.clones.verifyPreparation(orgId, siteId, userId, signal);
    },
  };
}

/** A reply works on the source of its own website alone. */
function sourceTools(
  { options: { sources }, input: { orgId }, reservation: { signal }, access }: Run,
  { chat, website, folder }: PreparedReply,
  api: CloudCall,
): Pick<AgentToolOptions, 'checkoutSource' | 'seedSource'> {
  const isOwn = (workspaceId: string, siteId: string) =>
    workspaceId === orgId && siteId === chat.site_id;
  return {
    async checkoutSource(workspaceId, siteId) {
      if (!isOwn(workspaceId, siteId))
        throw new SafeToolError('Source recovery requires this saved website conversation.');
      const found = await sources.describe(orgId, siteId, signal);
      if (found.bound) return found;
      return sources.get(orgId, siteId, website?.url, signal);
    },
    async seedSource(workspaceId, siteId, path) {
      if (!isOwn(workspaceId, siteId))
        throw new SafeToolError('Source import requires this saved website conversation.');
      const endpoint = filled(websiteSourceRequests.binding, { org: orgId, site: siteId }).path;
      return importThemeSource({
        cwd: folder,
        path,
        endpoint,
        api,
        signal,
        ...(access && { runId: access.id }),
      });
    },
  };
}

/** A website's conversation waits for the skills that it runs; a discussion or a draft runs none. */
function assessmentOf(
  { options, input: { orgId }, reservation: { signal, person }, reporter }: Run,
  { kind, chat }: PreparedReply,
): AgentToolOptions['runAssessment'] {
  if (!chat.site_id || kind.mode) return;
  return async (siteId, assessmentId) => {
    const assertSame = () => {
      signal.throwIfAborted();
      if (person.signal.aborted || siteId !== chat.site_id)
        throw new Error('The assessment account or website changed.');
    };
    assertSame();
    const result = await options.assess({
      orgId,
      siteId,
      assessmentId,
      signal,
      person,
      interaction: (request) => reporter.send({ type: 'provider-request', request }),
    });
    assertSame();
    return result;
  };
}
