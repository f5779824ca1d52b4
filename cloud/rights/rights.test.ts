import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import {
  accountRequests,
  actionRequests,
  admToolsRequests,
  appOperationRequests,
  attemptRequests,
  type CloudRequest,
  chatRequests,
  cloudwaysRequests,
  connectorRequests,
  contextTemplateRequests,
  copyRequests,
  deliverySetupRequests,
  documentRequests,
  explorationRequests,
  gitHubRequests,
  goDaddyRequests,
  handOverRequests,
  hostingRequests,
  hostingToolRequests,
  type InputOf,
  preparedWorkspaceRequests,
  problemReportRequests,
  REMOVE_WORD,
  registrationRequests,
  replyRequests,
  runningWorkRequests,
  SITEGROUND_PORT,
  scheduleRequests,
  siteGroundRequests,
  skillRequests,
  studyRequests,
  supportRequests,
  teamRequests,
  websiteAccessRequests,
  websiteAgentRequests,
  websiteRepositoryRequests,
  websiteRequests,
  websiteSourceRequests,
  workspaceRepositoryRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { ROUTES } from '../routes/index.ts';
import {
  anyReply,
  type Caller,
  desktop,
  type Person,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';

// One workspace with two hostings of one website each. Members work on the first hosting only, and the
// guest, who is no member, has the first website shared. The conversation is the owner's.
const id = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`;
const org = id(1);
const [hosting, otherHosting] = [id(2), id(3)];
const [site, otherSite] = [id(4), id(5)];
const [chat, message, handoff, entry] = [id(6), id(7), id(8), id(9)];
/** Both of the other website. */
const task = `a${id(0).slice(1)}`;
const skill = `b${id(0).slice(1)}`;

let cloud: TestCloud;
const people = {} as Record<'owner' | 'editor' | 'reviewer' | 'guest' | 'stranger', Person>;

beforeAll(async () => {
  cloud = await startTestCloud();
  const { database } = cloud;
  for (const name of ['owner', 'editor', 'reviewer', 'guest', 'stranger'] as const)
    people[name] = await cloud.person(`${name}@example.com`);
  const of = (name: keyof typeof people) => ({ workspace_id: org, user_id: people[name].user.id });

  await database.insertInto('workspaces').values({ id: org, name: 'Studio' }).execute();
  await database
    .insertInto('members')
    .values([
      { ...of('owner'), role: 'owner' },
      { ...of('editor'), role: 'editor' },
      { ...of('reviewer'), role: 'reviewer' },
    ])
    .execute();
  for (const [hosting_id, site_id, name] of [
    [hosting, site, 'first'],
    [otherHosting, otherSite, 'second'],
  ] as const) {
    await database
      .insertInto('hostings')
      .values({ id: hosting_id, workspace_id: org, name, provider: 'manual' })
      .execute();
    await database
      .insertInto('websites')
      .values({ id: site_id, workspace_id: org, hosting_id, name, url: `https://${name}.example` })
      .execute();
  }
  const operate = { access: 'operate', hosting_id: null, site_id: null } as const;
  await database
    .insertInto('resource_grants')
    .values([
      { ...of('editor'), ...operate, hosting_id: hosting },
      { ...of('reviewer'), ...operate, hosting_id: hosting },
      { ...of('guest'), ...operate, site_id: site },
    ])
    .execute();
  await database
    .insertInto('chats')
    .values({ ...of('owner'), id: chat, site_id: site, title: 'Private' })
    .execute();
  await database
    .insertInto('tasks')
    .values({
      id: task,
      workspace_id: org,
      site_id: otherSite,
      title: 'Private',
      status: 'needs_approval',
      origin: 'human',
      source: JSON.stringify({ kind: 'conversation' }),
    })
    .execute();
  await database
    .insertInto('skills')
    .values({ id: skill, workspace_id: org, site_id: otherSite })
    .execute();
  await database
    .insertInto('skill_versions')
    .values({ skill_id: skill, version: 1, name: 'Private', instructions: 'x' })
    .execute();
  await database
    .insertInto('registration_handoffs')
    .values({ ...of('owner'), id: handoff })
    .execute();
});
afterAll(() => cloud.close());

/** Who is refused, and how; the request would succeed for the owner. */
interface Case {
  row: CloudRequest;
  refused: Partial<Record<keyof typeof people, 403 | 404>>;
  sendAs(person: Caller, workspace?: string): ReturnType<Caller['send']>;
}
const refusal = <Row extends CloudRequest>(
  row: Row,
  refused: Case['refused'],
  input: InputOf<Row>,
): Case => ({
  row,
  refused,
  sendAs: (person, workspace) => person.send(row, workspace ? { ...input, org: workspace } : input),
});

const revision = { expectedRevision: 1 };

const managersOnly = { editor: 403, reviewer: 403, guest: 403, stranger: 404 } as const;
const hostingManagers = { ...managersOnly, guest: 404 } as const;
/** The owner's conversation, and the other website with all that belongs to it. */
const ownerOnly = { editor: 404, reviewer: 404, guest: 404, stranger: 404 } as const;
/** The workspace's own notes. */
const membersOnly = { guest: 404, stranger: 404 } as const;

const oid = '0'.repeat(40);
const saved = {
  expectedHead: null,
  operationId: entry,
  message: 'x',
  files: [{ path: 'x', executable: false, data: '' }],
};
const ofSite = { org, site: otherSite, kind: 'context' };
const ofOrg = { org, kind: 'context' };
const REPOSITORY_CASES: readonly Case[] = [
  refusal(websiteRepositoryRequests.snapshot, ownerOnly, { ...ofSite, query: {} }),
  refusal(websiteRepositoryRequests.file, ownerOnly, { ...ofSite, query: { path: 'x' } }),
  refusal(websiteRepositoryRequests.history, ownerOnly, { ...ofSite, query: {} }),
  refusal(websiteRepositoryRequests.objects, ownerOnly, { ...ofSite, body: { oids: [oid] } }),
  refusal(websiteRepositoryRequests.save, ownerOnly, { ...ofSite, body: saved }),
  refusal(workspaceRepositoryRequests.snapshot, membersOnly, { ...ofOrg, query: {} }),
  refusal(workspaceRepositoryRequests.file, membersOnly, { ...ofOrg, query: { path: 'x' } }),
  refusal(workspaceRepositoryRequests.history, membersOnly, { ...ofOrg, query: {} }),
  refusal(workspaceRepositoryRequests.objects, membersOnly, { ...ofOrg, body: { oids: [oid] } }),
  refusal(
    workspaceRepositoryRequests.save,
    { reviewer: 403, stranger: 404 },
    { ...ofOrg, body: saved },
  ),
];

const ofAgent = { org, site: otherSite, agent: 'agent-security' };
const selection = { provider: 'codex', model: 'm' } as const;
const editorsOnly = { editor: 404, reviewer: 403, guest: 403, stranger: 404 } as const;
const REPEATING_CASES: readonly Case[] = [
  refusal(scheduleRequests.list, { stranger: 404 }, { org, query: {} }),
  refusal(scheduleRequests.plan, editorsOnly, {
    org,
    body: { skillId: entry, siteIds: [otherSite], cadence: 'daily', timezone: 'UTC' },
  }),
  refusal(scheduleRequests.save, editorsOnly, {
    org,
    body: {
      revision: 0,
      siteId: otherSite,
      target: { kind: 'task', id: task },
      cadence: 'daily',
      timezone: 'UTC',
      deviceId: entry,
      selection,
      enabled: true,
      requestId: entry,
    },
  }),
  refusal(scheduleRequests.act, editorsOnly, {
    org,
    schedule: entry,
    body: { revision: 1, action: 'run', requestId: entry },
  }),
  refusal(
    scheduleRequests.takeOver,
    { reviewer: 403, guest: 403, stranger: 404 },
    { org, body: { from: { userId: entry, deviceId: entry }, deviceId: entry, selection } },
  ),
  refusal(websiteAgentRequests.list, { stranger: 404 }, { org }),
  refusal(websiteAgentRequests.ofWebsite, ownerOnly, ofAgent),
  refusal(websiteAgentRequests.save, ownerOnly, {
    ...ofAgent,
    body: { revision: 0, connected: true, parameters: {}, additionalContext: '' },
  }),
  refusal(websiteAgentRequests.run, ownerOnly, {
    ...ofAgent,
    body: { revision: 1, requestId: entry, selection },
  }),
  refusal(websiteAgentRequests.activate, ownerOnly, {
    ...ofAgent,
    body: { revision: 1, enabled: true },
  }),
  refusal(websiteAgentRequests.takeOver, ownerOnly, {
    ...ofAgent,
    body: { deviceId: entry, selection },
  }),
  refusal(websiteAgentRequests.openSetupChat, ownerOnly, ofAgent),
];

const editorsOfSite = { reviewer: 403, guest: 403, stranger: 404 } as const;
const setup = { id: entry, deviceId: entry, chatId: chat };
const sender = { ...setup, revision: 1 };
const target = { mode: 'production', stagingSiteId: null, instructions: '' } as const;
const SETUP_CASES: readonly Case[] = [
  refusal(deliverySetupRequests.read, ownerOnly, {
    org,
    site: otherSite,
    query: { deviceId: entry },
  }),
  refusal(deliverySetupRequests.start, editorsOfSite, {
    org,
    site,
    body: { operationId: entry, deviceId: entry, revision: 0, target },
  }),
  refusal(deliverySetupRequests.change, editorsOfSite, {
    org,
    site,
    body: { action: 'attach', ...setup },
  }),
  refusal(deliverySetupRequests.context, editorsOfSite, {
    org,
    site,
    query: { deviceId: entry, chatId: chat },
  }),
  refusal(deliverySetupRequests.runtime, ownerOnly, { org, site: otherSite, query: setup }),
  refusal(deliverySetupRequests.activeRuntime, ownerOnly, {
    org,
    site: otherSite,
    query: { deviceId: entry },
  }),
  refusal(deliverySetupRequests.openStaging, editorsOfSite, { org, site, body: sender }),
  refusal(deliverySetupRequests.checkStaging, editorsOfSite, {
    org,
    site,
    body: { ...sender, stagingSiteId: otherSite, environmentRevision: 1 },
  }),
  refusal(deliverySetupRequests.preflight, editorsOfSite, { org, site, body: sender }),
  refusal(deliverySetupRequests.recordAssessment, editorsOfSite, {
    org,
    site,
    body: {
      ...sender,
      previousAssessmentId: null,
      assessment: {
        skillVersion: '1',
        outcome: 'ready',
        criteria: [
          { id: 'x', status: 'pass', observedAt: '2026-01-01T00:00:00Z', observation: 'x' },
        ],
      },
    },
  }),
  refusal(deliverySetupRequests.activate, editorsOfSite, {
    org,
    site,
    body: { ...sender, assessmentId: entry },
  }),
  refusal(deliverySetupRequests.chooseStaging, editorsOfSite, {
    org,
    site,
    body: { ...sender, stagingSiteId: otherSite },
  }),
  refusal(deliverySetupRequests.saveDocuments, editorsOfSite, {
    org,
    site,
    body: {
      ...sender,
      documents: Array.from({ length: 8 }, () => ({ path: 'ci-cd.md', content: 'x' })),
    },
  }),
];

const ofStudy = { org, site };
const STUDY_CASES: readonly Case[] = [
  refusal(studyRequests.progress, ownerOnly, { org, site: otherSite }),
  refusal(studyRequests.enroll, editorsOfSite, ofStudy),
  refusal(studyRequests.prepare, editorsOfSite, {
    ...ofStudy,
    body: { update: false, runId: entry },
  }),
  refusal(studyRequests.record, editorsOfSite, {
    ...ofStudy,
    body: {
      receipt: entry,
      runId: entry,
      depth: 'basic',
      documents: [{ path: 'x', hash: '0'.repeat(64) }],
      reviewed: false,
    },
  }),
  refusal(studyRequests.recover, editorsOfSite, { ...ofStudy, body: {} }),
];

const ofTask = { org, task };
const attempt = entry;
const ACTION_CASES: readonly Case[] = [
  refusal(actionRequests.list, { stranger: 404 }, { org, query: {} }),
  refusal(actionRequests.beforehand, { stranger: 404 }, { org }),
  refusal(actionRequests.closed, { stranger: 404 }, { org, query: {} }),
  refusal(actionRequests.read, ownerOnly, ofTask),
  refusal(actionRequests.decide, ownerOnly, {
    ...ofTask,
    body: { action: 'approve', revision: 1 },
  }),
  refusal(actionRequests.openChat, ownerOnly, ofTask),
  refusal(actionRequests.activity, ownerOnly, ofTask),
  refusal(actionRequests.write, ownerOnly, {
    ...ofTask,
    body: { id: entry, text: 'Hi', question: '', attempt, revision: 1 },
  }),
  refusal(actionRequests.setExecution, ownerOnly, {
    org,
    site: otherSite,
    body: { execute: false, revision: 0 },
  }),
  refusal(actionRequests.useTool, ownerOnly, {
    org,
    chat,
    body: { incidentId: message, operation: 'task' },
  }),
  refusal(
    attemptRequests.claim,
    { stranger: 404 },
    { org, body: desktop({ deviceId: entry, deviceName: 'x' }) },
  ),
  refusal(attemptRequests.syncSkillSources, { stranger: 404 }, { org, body: {} }),
  refusal(attemptRequests.openSession, ownerOnly, { ...ofTask, body: { attempt } }),
  refusal(attemptRequests.tell, ownerOnly, {
    ...ofTask,
    body: { attempt, id: entry, sequence: 0, text: '', state: 'running', tools: [] },
  }),
  refusal(attemptRequests.heartbeat, ownerOnly, { ...ofTask, body: { attempt, startId: entry } }),
  refusal(attemptRequests.readSource, ownerOnly, { ...ofTask, body: { attempt } }),
  refusal(attemptRequests.readInputs, ownerOnly, { ...ofTask, body: { attempt, seal: false } }),
  refusal(attemptRequests.useReadTool, ownerOnly, {
    ...ofTask,
    body: { attempt, runId: entry, name: 'website_files', arguments: {} },
  }),
  refusal(attemptRequests.saveContext, ownerOnly, { ...ofTask, body: { attempt, change: saved } }),
  refusal(attemptRequests.deliverPrepared, ownerOnly, {
    ...ofTask,
    body: { attempt, files: [{ path: 'x', content: '' }] },
  }),
  refusal(
    attemptRequests.decidedChanges,
    { stranger: 404 },
    { org, body: { attempts: [attempt] } },
  ),
  refusal(attemptRequests.report, ownerOnly, { ...ofTask, body: { attempt, report: {} } }),
  refusal(attemptRequests.fail, ownerOnly, {
    ...ofTask,
    body: { attempt, error: '', canceled: false },
  }),
];

const ofSource = { org, site: otherSite };
const repository = 'a/b';
const SOURCE_CASES: readonly Case[] = [
  refusal(websiteSourceRequests.binding, ownerOnly, ofSource),
  refusal(websiteSourceRequests.bind, ownerOnly, { ...ofSource, body: { repository } }),
  refusal(websiteSourceRequests.tree, ownerOnly, ofSource),
  refusal(websiteSourceRequests.file, ownerOnly, {
    ...ofSource,
    body: { path: 'x', revision: oid },
  }),
  refusal(websiteSourceRequests.search, ownerOnly, { ...ofSource, body: { query: 'x' } }),
  refusal(websiteSourceRequests.suggestion, ownerOnly, ofSource),
  refusal(websiteSourceRequests.branches, ownerOnly, ofSource),
  refusal(websiteSourceRequests.saveBranches, ownerOnly, {
    ...ofSource,
    body: { staging: 'staging', production: 'main', revision: 0 },
  }),
  refusal(websiteSourceRequests.create, ownerOnly, { ...ofSource, body: { repository } }),
  refusal(websiteSourceRequests.seedState, ownerOnly, ofSource),
  refusal(websiteSourceRequests.seed, ownerOnly, {
    ...ofSource,
    body: { revision: null, files: [{ path: 'x', content: '', executable: false }] },
  }),
  refusal(gitHubRequests.repositories, { stranger: 404 }, { org }),
  refusal(gitHubRequests.connect, { stranger: 404 }, { org }),
  refusal(gitHubRequests.connection, { stranger: 404 }, { org }),
  refusal(handOverRequests.verify, ownerOnly, ofSource),
  refusal(handOverRequests.request, ownerOnly, ofSource),
];

/** Whoever may read the workspace's skills, but not change them. */
const skillEditors = { reviewer: 403, guest: 403, stranger: 404 } as const;
const ofSkill = { org, skill };
const skillUse = { org, site: otherSite, skill };
const skillText = {
  name: 'Mine',
  description: '',
  instructions: 'x',
  defaults: {},
  files: {},
  changeNote: 'x',
  suggestedCadence: 'daily',
} as const;
const schedule = { cadence: 'off', timezone: 'UTC' } as const;
const SKILL_CASES: readonly Case[] = [
  refusal(skillRequests.ofWorkspace, { stranger: 404 }, { org }),
  refusal(skillRequests.ofWebsite, ownerOnly, { org, site: otherSite }),
  refusal(skillRequests.library, { stranger: 404 }, { org, query: {} }),
  refusal(skillRequests.install, skillEditors, { org, key: 'seo-basics-review-v1' }),
  refusal(skillRequests.draft, skillEditors, { org }),
  refusal(skillRequests.create, skillEditors, { org, body: { ...skillText, siteId: null } }),
  refusal(skillRequests.setActive, ownerOnly, { ...ofSkill, body: { active: true } }),
  refusal(skillRequests.page, ownerOnly, ofSkill),
  refusal(skillRequests.pageOfWebsite, ownerOnly, skillUse),
  refusal(skillRequests.publish, ownerOnly, {
    ...ofSkill,
    body: { ...skillText, siteId: otherSite, expectedVersion: 1 },
  }),
  refusal(skillRequests.enable, ownerOnly, { ...skillUse, body: { enabled: true, revision: 0 } }),
  refusal(
    skillRequests.enable,
    { editor: 404, reviewer: 403, guest: 403 },
    { ...skillUse, site, body: { enabled: true, revision: 0 } },
  ),
  refusal(skillRequests.configure, ownerOnly, {
    ...skillUse,
    body: {
      revision: 0,
      enabled: true,
      version: 1,
      parameters: {},
      extraContext: '',
      autoAccept: false,
      schedule,
    },
  }),
  refusal(skillRequests.run, ownerOnly, {
    ...skillUse,
    body: { deviceId: entry, selection: { provider: 'codex', model: 'm' }, requestId: entry },
  }),
  refusal(skillRequests.source, ownerOnly, ofSkill),
  refusal(skillRequests.connectSource, ownerOnly, {
    ...ofSkill,
    body: { revision: 0, repository, branch: 'main', path: 'x', mode: 'import' },
  }),
  refusal(skillRequests.syncSource, ownerOnly, { ...ofSkill, body: { revision: 1 } }),
  refusal(
    websiteRepositoryRequests.save,
    { reviewer: 403, guest: 403 },
    { org, site, kind: 'skills', body: saved },
  ),
];

const ofHosting = { org, hosting: otherHosting };
const server = { hostname: 'host.example', username: 'robin', port: 22 };
const seen = { fingerprint: 'SHA256:x', trustServer: true };
const HOSTING_CASES: readonly Case[] = [
  refusal(hostingRequests.connectionContext, ownerOnly, ofHosting),
  refusal(hostingRequests.remove, ownerOnly, ofHosting),
  refusal(hostingRequests.saveAccess, ownerOnly, {
    ...ofHosting,
    body: { server, method: 'trellane-key' },
  }),
  refusal(
    hostingRequests.saveAccess,
    { reviewer: 403 },
    { org, hosting, body: { server, method: 'trellane-key' } },
  ),
  refusal(hostingRequests.keepAccess, ownerOnly, ofHosting),
  refusal(hostingRequests.readIdentity, ownerOnly, ofHosting),
  refusal(hostingRequests.createSiteGroundKey, ownerOnly, ofHosting),
  refusal(hostingRequests.createSiteGroundKey, { reviewer: 403 }, { org, hosting }),
  refusal(hostingRequests.saveSiteGroundServer, ownerOnly, {
    ...ofHosting,
    body: { ...server, port: SITEGROUND_PORT },
  }),
  refusal(hostingRequests.verifyServer, ownerOnly, { ...ofHosting, body: seen }),
  refusal(hostingRequests.moveServer, ownerOnly, { ...ofHosting, body: { server } }),
  refusal(hostingRequests.checkServer, ownerOnly, { ...ofHosting, body: { serverId: hosting } }),
  refusal(hostingRequests.verifyWordPress, ownerOnly, {
    ...ofHosting,
    body: { siteId: otherSite, sitePath: '/srv', ...seen },
  }),
  refusal(explorationRequests.begin, ownerOnly, { ...ofHosting, body: { byAgent: false } }),
  refusal(explorationRequests.begin, { reviewer: 403 }, { org, hosting, body: { byAgent: false } }),
  refusal(explorationRequests.read, ownerOnly, ofHosting),
  refusal(explorationRequests.explore, ownerOnly, {
    ...ofHosting,
    body: { operation: 'status', runId: entry, sourceChatId: chat, incidentId: message },
  }),
  refusal(explorationRequests.cancel, ownerOnly, { ...ofHosting, discovery: entry }),
  refusal(websiteRequests.create, editorsOnly, {
    org,
    body: { hostingId: otherHosting, name: 'Shop', url: 'https://shop.example' },
  }),
];

const ofAccount = { org, account: entry };
const ofWebsiteAccount = { ...ofAccount, site: otherSite, provider: 'google-analytics' };
const membersAccounts = { guest: 403, stranger: 404 } as const;
const accountManagers = { reviewer: 403, ...membersAccounts } as const;
const ofReference = { org, site, reference: entry };
const choosers = { editor: 403, ...accountManagers } as const;
const connectorSettings = {
  revision: 0,
  requestId: entry,
  accountId: null,
  resourceId: null,
  notes: '',
};
/** Each of them works on one hosting, and the rule is looked at before what they bring. */
const PROVIDER_CASES: readonly Case[] = [
  ...Object.values<CloudRequest>(admToolsRequests),
  ...Object.values<CloudRequest>(cloudwaysRequests),
  ...Object.values<CloudRequest>(goDaddyRequests),
  ...Object.values<CloudRequest>(siteGroundRequests),
  ...Object.values<CloudRequest>(hostingToolRequests),
].flatMap((row) => {
  const sent = { request: entry, query: {}, body: row.method === 'GET' ? undefined : {} };
  const elsewhere = { ...ofHosting, ...sent };
  const here = { org, hosting, ...sent };
  return [
    refusal(row, ownerOnly, elsewhere),
    ...(row.method === 'GET' ? [] : [refusal(row, { reviewer: 403 }, here)]),
  ];
});

const preparation = { siteId: site, jobId: entry, sourceRevision: 'clone:1' };
const outsiders = { guest: 403, stranger: 404 } as const;
const nobodyElse = { owner: 403, editor: 403, reviewer: 403, ...outsiders } as const;
/** Only the support account of a prepared workspace may send the first four, and only the owner the last. */
const PREPARATION_CASES: readonly Case[] = [
  refusal(
    preparedWorkspaceRequests.prepare,
    { ...nobodyElse, stranger: 403 },
    { body: { operationId: entry, name: 'x', ownerEmail: 'x@example.com' } },
  ),
  refusal(preparedWorkspaceRequests.verifyPreparation, nobodyElse, {
    org,
    body: { ...preparation, databaseSha256: '0'.repeat(64), capturedAt: '2026-01-01T00:00:00Z' },
  }),
  refusal(preparedWorkspaceRequests.savedAccess, managersOnly, { org }),
  refusal(preparedWorkspaceRequests.inviteOwner, nobodyElse, { org, body: {} }),
  refusal(preparedWorkspaceRequests.correctOwner, nobodyElse, {
    org,
    body: { ownerEmail: 'x@example.com' },
  }),
  refusal(preparedWorkspaceRequests.revokeOwnerInvitation, nobodyElse, { org }),
  refusal(preparedWorkspaceRequests.supportCase, nobodyElse, { org, body: { reason: 'Help' } }),
];

const CONNECTOR_CASES: readonly Case[] = [
  ...[
    connectorRequests.personalFigma,
    connectorRequests.connectFigma,
    connectorRequests.checkFigma,
    connectorRequests.disconnectFigma,
    connectorRequests.personalContentsquare,
    connectorRequests.connectContentsquare,
    connectorRequests.cancelContentsquare,
    connectorRequests.disconnectContentsquare,
    connectorRequests.contentsquareTools,
  ].map((row) => refusal(row, membersAccounts, { org })),
  refusal(connectorRequests.readContentsquare, membersAccounts, {
    org,
    body: { tool: 'list-projects', arguments: {} },
  }),
  refusal(connectorRequests.accounts, { stranger: 404 }, { org }),
  refusal(connectorRequests.signIn, accountManagers, { org, provider: 'figma', body: {} }),
  refusal(connectorRequests.attempt, membersAccounts, { org, attempt: entry }),
  refusal(connectorRequests.cancelSignIn, membersAccounts, { org, attempt: entry }),
  refusal(connectorRequests.websitesOfAccount, accountManagers, ofAccount),
  refusal(connectorRequests.disconnect, accountManagers, { ...ofAccount, body: { revision: 1 } }),
  refusal(connectorRequests.ofWebsite, ownerOnly, { org, site: otherSite }),
  refusal(connectorRequests.resources, ownerOnly, ofWebsiteAccount),
  refusal(connectorRequests.refreshResources, ownerOnly, ofWebsiteAccount),
  refusal(connectorRequests.saveSettings, ownerOnly, {
    ...ofWebsiteAccount,
    body: connectorSettings,
  }),
  // Who works on a part of the websites alone chooses none of the accounts that all of them use, nor sees what those
  // hold of other websites.
  refusal(connectorRequests.saveSettings, choosers, {
    ...ofWebsiteAccount,
    site,
    body: connectorSettings,
  }),
  refusal(connectorRequests.resources, choosers, { ...ofWebsiteAccount, site }),
  refusal(connectorRequests.refreshResources, choosers, { ...ofWebsiteAccount, site }),
  refusal(connectorRequests.references, ownerOnly, { org, site: otherSite }),
  refusal(connectorRequests.referencesAfter, ownerOnly, { ...ofReference, site: otherSite }),
  refusal(connectorRequests.addReference, choosers, { org, site, body: { link: 'x' } }),
  refusal(connectorRequests.saveReferenceNotes, choosers, {
    ...ofReference,
    body: { revision: 1, requestId: entry, notes: '' },
  }),
  refusal(connectorRequests.removeReference, choosers, ofReference),
];

const CASES: readonly Case[] = [
  ...HOSTING_CASES,
  ...ACTION_CASES,
  ...SETUP_CASES,
  ...STUDY_CASES,
  ...SOURCE_CASES,
  ...SKILL_CASES,
  refusal(workspaceRequests.snapshot, { stranger: 404 }, { org }),
  refusal(workspaceRequests.chooseReleaseChannel, managersOnly, { org, body: { channel: 'beta' } }),
  refusal(teamRequests.invite, managersOnly, {
    org,
    body: { email: 'x@example.com', role: 'admin' },
  }),
  refusal(runningWorkRequests.list, managersOnly, { org }),
  refusal(runningWorkRequests.stop, managersOnly, { org, body: { commands: [entry] } }),
  refusal(teamRequests.cancelInvitation, managersOnly, { org, invitation: entry }),
  refusal(teamRequests.removeMember, managersOnly, { org, user: entry }),
  refusal(teamRequests.memberAccess, managersOnly, { org, user: entry }),
  refusal(teamRequests.changeAccess, managersOnly, {
    org,
    user: entry,
    body: { kind: 'role', revision: 1, role: 'admin' },
  }),
  refusal(teamRequests.siteSharing, managersOnly, { org, site }),
  refusal(teamRequests.shareSite, managersOnly, {
    org,
    site,
    body: { email: 'x@example.com', includeFutureSites: false },
  }),
  refusal(teamRequests.removeSiteGrant, managersOnly, { org, site, grant: entry }),
  refusal(teamRequests.cancelSiteInvitation, managersOnly, { org, site, invitation: entry }),
  refusal(teamRequests.hostingSharing, hostingManagers, { org, hosting }),
  refusal(teamRequests.shareHosting, hostingManagers, {
    org,
    hosting,
    body: { email: 'x@example.com', includeFutureSites: true },
  }),
  refusal(teamRequests.removeHostingGrant, hostingManagers, { org, hosting, grant: entry }),
  refusal(teamRequests.cancelHostingInvitation, hostingManagers, {
    org,
    hosting,
    invitation: entry,
  }),
  refusal(
    hostingRequests.create,
    { reviewer: 403, guest: 403, stranger: 404 },
    { org, body: { name: 'Mine', provider: 'manual' } },
  ),
  refusal(
    hostingRequests.rename,
    { reviewer: 403, guest: 404, stranger: 404 },
    { org, hosting, body: { name: 'Mine' } },
  ),
  refusal(
    hostingRequests.rename,
    { editor: 404 },
    { org, hosting: otherHosting, body: { name: 'Mine' } },
  ),
  refusal(websiteRequests.setEnvironment, ownerOnly, {
    org,
    site: otherSite,
    body: { serverId: entry, environment: 'production', expectedRevision: 1 },
  }),
  refusal(websiteRequests.setAddress, ownerOnly, {
    org,
    site: otherSite,
    body: { name: 'Mine', url: 'https://mine.example' },
  }),
  refusal(websiteRequests.setFolder, ownerOnly, {
    org,
    site: otherSite,
    body: { sitePath: '/srv' },
  }),
  refusal(websiteRequests.checkKey, ownerOnly, { org, site: otherSite, body: {} }),
  refusal(websiteRequests.protectStaging, ownerOnly, { org, site: otherSite }),
  refusal(websiteRequests.disable, managersOnly, { org, site, body: revision }),
  refusal(websiteRequests.restore, managersOnly, { org, site, body: revision }),
  refusal(websiteRequests.remove, managersOnly, {
    org,
    site,
    body: { ...revision, confirmName: 'first', confirmToken: REMOVE_WORD },
  }),
  refusal(chatRequests.create, ownerOnly, { org, body: { title: 'Hello', siteId: otherSite } }),
  refusal(
    appOperationRequests.run,
    { stranger: 404 },
    {
      org,
      body: {
        requestId: entry,
        operation: 'discovery.consent',
        data: {},
        sourceChatId: chat,
        incidentId: message,
      },
    },
  ),
  refusal(
    appOperationRequests.admit,
    { stranger: 404 },
    { org, body: { sourceChatId: chat, incidentId: message } },
  ),
  refusal(problemReportRequests.list, ownerOnly, { chat }),
  refusal(problemReportRequests.prepare, ownerOnly, {
    chat,
    body: {
      incidentId: message,
      details: { operation: 'chat', failure: 'timeout', recovery: ['recovery-unavailable'] },
    },
  }),
  refusal(problemReportRequests.send, ownerOnly, {
    chat,
    report: entry,
    body: {
      version: 'x',
      diagnostics: { version: '1.0.0', platform: 'linux', collectedAt: '2026-01-01T00:00:00Z' },
    },
  }),
  refusal(problemReportRequests.dismiss, ownerOnly, { chat, report: entry }),
  refusal(chatRequests.createFromChat, ownerOnly, {
    org,
    body: {
      sourceChatId: chat,
      incidentId: message,
      requestId: entry,
      siteId: otherSite,
      title: 'Hello',
      context: '',
    },
  }),
  refusal(chatRequests.rename, ownerOnly, {
    org,
    chat,
    body: { title: 'Mine', expectedTitle: 'Private' },
  }),
  refusal(chatRequests.bindSite, ownerOnly, { org, chat, body: { siteId: site } }),
  refusal(chatRequests.remove, ownerOnly, { org, chat }),
  refusal(chatRequests.messages, ownerOnly, { org, chat }),
  refusal(chatRequests.saveMessage, ownerOnly, {
    org,
    chat,
    body: { id: entry, role: 'user', content: 'Hi', provider: null, status: 'complete' },
  }),
  refusal(chatRequests.image, ownerOnly, { org, chat, message, image: entry }),
  refusal(chatRequests.getStarted, ownerOnly, { org, site: otherSite }),
  refusal(chatRequests.firstDraft, ownerOnly, { org, chat }),
  refusal(chatRequests.admitToApp, ownerOnly, { org, chat, body: { incidentId: message } }),
  refusal(chatRequests.purpose, ownerOnly, { org, chat }),
  refusal(chatRequests.search, ownerOnly, { org, query: { q: 'secret', site: otherSite } }),
  ...REPOSITORY_CASES,
  ...REPEATING_CASES,
  refusal(replyRequests.admit, ownerOnly, { org, chat }),
  refusal(runningWorkRequests.ofChat, ownerOnly, { org, chat }),
  refusal(replyRequests.report, ownerOnly, {
    org,
    chat,
    message,
    body: { replyId: entry, state: 'running' },
  }),
  refusal(replyRequests.settleReply, ownerOnly, { org, chat, message, body: { canceled: true } }),
  refusal(websiteAccessRequests.open, ownerOnly, { org, chat, body: anyReply() }),
  refusal(websiteAccessRequests.renew, ownerOnly, { org, run: entry }),
  refusal(websiteAccessRequests.end, { stranger: 404 }, { org, run: entry }),
  refusal(websiteAccessRequests.leave, { stranger: 404 }, { org, run: entry }),
  refusal(websiteAccessRequests.openSsh, ownerOnly, { org, run: entry }),
  refusal(websiteAccessRequests.surroundings, ownerOnly, { org, run: entry }),
  refusal(websiteAccessRequests.generalAccess, ownerOnly, {
    org,
    site: otherSite,
    body: { sourceChatId: chat, incidentId: message, requestId: entry },
  }),
  refusal(websiteAccessRequests.terminalAccess, ownerOnly, { org, site: otherSite }),
  ...PROVIDER_CASES,
  ...PREPARATION_CASES,
  ...CONNECTOR_CASES,
  refusal(documentRequests.list, ownerOnly, { org, site: otherSite }),
  refusal(documentRequests.save, ownerOnly, {
    org,
    site: otherSite,
    body: { path: 'a.md', title: 'A', content: '' },
  }),
  refusal(copyRequests.source, ownerOnly, { org, site: otherSite }),
  refusal(copyRequests.operate, ownerOnly, {
    org,
    site: otherSite,
    operation: entry,
    body: { binding: '0'.repeat(64), request: { action: 'status' } },
  }),
  refusal(copyRequests.lastRestore, ownerOnly, { org, site: otherSite }),
  refusal(copyRequests.closedByRestore, { stranger: 404 }, { org }),
  refusal(actionRequests.endedAccounts, { stranger: 404 }, { org }),
  refusal(copyRequests.putBack, ownerOnly, { org, site: otherSite }),
  refusal(copyRequests.links, ownerOnly, { org, site: otherSite }),
  refusal(copyRequests.acceptLinks, editorsOfSite, {
    org,
    site,
    body: { links: [{ path: 'media', place: '/mnt/media' }] },
  }),
  refusal(contextTemplateRequests.status, ownerOnly, { org, site: otherSite }),
  refusal(contextTemplateRequests.plan, ownerOnly, { org, site: otherSite }),
  refusal(contextTemplateRequests.apply, ownerOnly, {
    org,
    site: otherSite,
    body: {
      summary: 'x',
      reviews: [],
      changes: [],
      expectedHead: null,
      operationId: entry,
      targetSha256: 'x',
    },
  }),
  refusal(registrationRequests.makeHandoff, { stranger: 404 }, { body: { workspaceId: org } }),
  refusal(registrationRequests.handoff, ownerOnly, { handoff }),
  refusal(registrationRequests.acknowledgeHandoff, ownerOnly, { handoff }),
];

describe('a person without the right is refused', () => {
  test.each(CASES.map((entry) => [`${entry.row.method} ${entry.row.path}`, entry] as const))(
    '%s',
    async (_, { refused, sendAs }) => {
      const statuses: Record<string, number> = {};
      for (const name of Object.keys(refused) as (keyof typeof people)[]) {
        const answer = await sendAs(people[name]);
        statuses[name] = answer.status;
        expect(answer.error).toMatch(/^[A-Z].*\.$/);
      }
      expect(statuses).toEqual(refused);
      expect((await sendAs(cloud.caller())).status).toBe(401);
    },
  );

  test('every request that is not the person’s own stands in the table', () => {
    const own: CloudRequest[] = [
      ...Object.values(accountRequests),
      appOperationRequests.list,
      copyRequests.waysBack,
      handOverRequests.waiting,
      registrationRequests.options,
      supportRequests.submit,
      registrationRequests.state,
      workspaceRequests.list,
      workspaceRequests.create,
    ];
    const invitations = (row: CloudRequest) => row.path.startsWith('/api/invites/');
    const missing = ROUTES.map(([row]) => row)
      .filter((row) => !own.includes(row) && !invitations(row))
      .filter((row) => !CASES.some((entry) => entry.row === row));
    expect(missing.map(({ method, path }) => `${method} ${path}`)).toEqual([]);
  });
});

test('a snapshot holds what its reader may see', async () => {
  const seen = async (name: keyof typeof people) => {
    const snapshot = await people[name].ask(workspaceRequests.snapshot, { org });
    const named = (rows: { name: string }[]) => rows.map((row) => row.name).join();
    return {
      role: snapshot.role,
      shared: snapshot.shared,
      sites: named(snapshot.sites),
      hosting: named(snapshot.hosting),
      chats: snapshot.chats.length,
      members: snapshot.members.length,
    };
  };
  expect(await seen('owner')).toEqual({
    role: 'owner',
    shared: false,
    sites: 'first,second',
    hosting: 'first,second',
    chats: 1,
    members: 3,
  });
  expect(await seen('reviewer')).toEqual({
    role: 'reviewer',
    shared: false,
    sites: 'first',
    hosting: 'first',
    chats: 0,
    members: 3,
  });
  expect(await seen('guest')).toEqual({
    role: 'reviewer',
    shared: true,
    sites: 'first',
    hosting: '',
    chats: 0,
    members: 0,
  });
});

test('an id of another workspace opens nothing in one’s own', async () => {
  const { stranger } = people;
  const own = await stranger.ask(workspaceRequests.create, { body: { name: 'Elsewhere' } });
  for (const { row, sendAs } of CASES.filter(({ row }) =>
    /\{(?:site|hosting|chat|task|skill)\}/.test(row.path),
  ))
    expect([row.path, (await sendAs(stranger, own.id)).status]).toEqual([row.path, 404]);
});
