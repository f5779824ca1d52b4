import { z } from 'zod';
import {
  type appOperationRequests,
  type CloudRequest,
  id,
  skillRequests,
  type User,
} from '../../shared/cloud/index.ts';
import {
  type AgentRequest,
  type AppOperation,
  appOperation,
  assertAsked,
  operationCatalog,
  runAppOperation,
  SERVICE_OPERATIONS,
} from '../agent-tools/index.ts';
import type { Database } from '../database/index.ts';
import { availableStaging } from '../delivery/index.ts';
import { repositoryToGive, unfamiliarRepository } from '../github/index.ts';
import { agentsRequestId } from '../http/answered-once.ts';
import type { Route, Routes } from '../http/route.ts';
import {
  demandPermitted,
  demandWork,
  inWorkspace,
  signedIn,
  touchesNothing,
} from '../rights/index.ts';
import { createSkill } from '../skills/index.ts';
import { asRequest } from './as-request.ts';
import { HOSTING_OPERATIONS } from './hosting-operations.ts';
import { HOSTING_TOOL_OPERATIONS } from './hosting-tools.ts';
import { contentIn, skillRoutes } from './skills.ts';
import { WEBSITE_KEY_OPERATIONS } from './website-key-operations.ts';
import { WEBSITE_OPERATIONS } from './website-operations.ts';

const {
  siteId: _siteId,
  requestId: _requestId,
  changeNote,
  ...skillContent
} = skillRequests.create.body.shape;
const newSkill = z.strictObject({ ...skillContent, changeNote: changeNote.default('Created') });

const createForWebsite: Route<
  CloudRequest<'/{org}/{site}', z.ZodType, typeof newSkill, typeof skillRequests.create.answer>
> = inWorkspace('edit', async (request) => {
  const { parts, user, body } = request;
  const author = { workspaceId: parts.org, userId: user.id };
  const details = { site_id: parts.site, changeNote: body.changeNote };
  return { id: await createSkill(request, author, details, contentIn(body, [])) };
});

/** Only a website's own skill is kept in a folder at GitHub. */
async function siteOfSkill(
  { services: { database } }: AgentRequest,
  { resourceId }: { resourceId: string },
) {
  const skill = await database
    .selectFrom('skills')
    .select('site_id')
    .where('id', '=', resourceId)
    .executeTakeFirst();
  return skill?.site_id;
}

const SKILL_OPERATIONS = {
  'skill.create': appOperation({
    description:
      'Creates a skill of one website. files maps paths beside SKILL.md to their texts, defaults names its parameters. A created skill is saved, and neither active nor scheduled.',
    input: z.strictObject({ siteId: id, data: newSkill }),
    touches: touchesNothing,
    prepare: (asked, { siteId: site, data: body }) =>
      asRequest(createForWebsite, asked, { site, body }),
  }),
  'skill.run-once': appOperation({
    description:
      'Has one computer look at a website with a skill, once. resourceId is the skill. What it finds becomes proposed Actions; with requireApproval they wait for the person. The result’s id is the assessment.',
    input: z.strictObject({
      siteId: id,
      resourceId: id,
      data: skillRequests.run.body.omit({ requestId: true }),
    }),
    touches: (_, { siteId }) => ({ orders: [siteId] }),
    prepare: (asked, { siteId: site, resourceId: skill, data }) =>
      asRequest(skillRoutes.run, asked, {
        site,
        skill,
        body: { ...data, requestId: asked.requestId },
      }),
  }),
  'skill.binding': appOperation({
    description:
      'Saves how one website uses a skill, on the binding’s current revision: its version, parameters and schedule. resourceId is the skill.',
    input: z.strictObject({ siteId: id, resourceId: id, data: skillRequests.configure.body }),
    touches: (_, { siteId }) => ({ orders: [siteId] }),
    prepare: (asked, { siteId: site, resourceId: skill, data: body }) =>
      asRequest(skillRoutes.configure, asked, { site, skill, body }),
  }),
  'skill.source.read': appOperation({
    description:
      'Reads the GitHub folder that a skill is kept in, with its last error and commit. resourceId is the skill.',
    input: z.strictObject({ resourceId: id, data: z.strictObject({}) }),
    touches: touchesNothing,
    reads: true,
    prepare: (asked, { resourceId: skill }) => asRequest(skillRoutes.source, asked, { skill }),
  }),
  'skill.source.connect': appOperation({
    description:
      'Keeps a skill in a folder of a GitHub repository. resourceId is the skill. Mode "import" makes a version of the package that is there; "publish" writes the skill into an empty folder.',
    input: z.strictObject({ resourceId: id, data: skillRequests.connectSource.body }),
    async touches(asked, input) {
      const siteId = await siteOfSkill(asked, input);
      if (!siteId) return {};
      const choice = { siteId, userId: asked.user.id, repository: input.data.repository };
      return {
        orders: [siteId],
        repository: await unfamiliarRepository(asked.services, choice),
      };
    },
    prepare: (asked, { resourceId: skill, data: body }) =>
      asRequest(skillRoutes.connectSource, asked, { skill, body }),
  }),
  'skill.source.sync': appOperation({
    description:
      'Brings a skill and its GitHub folder to the same state. resourceId is the skill. Changes on both sides are a conflict, which people resolve.',
    input: z.strictObject({
      resourceId: id,
      data: skillRequests.syncSource.body.omit({ keep: true }),
    }),
    async touches(asked, input) {
      const siteId = await siteOfSkill(asked, input);
      return { orders: siteId ? [siteId] : [] };
    },
    prepare: (asked, { resourceId: skill, data: body }) =>
      asRequest(skillRoutes.syncSource, asked, { skill, body }),
  }),
};

export const APP_OPERATIONS: Readonly<Record<string, AppOperation>> = {
  ...SERVICE_OPERATIONS,
  ...HOSTING_OPERATIONS,
  ...HOSTING_TOOL_OPERATIONS,
  ...WEBSITE_OPERATIONS,
  ...SKILL_OPERATIONS,
  ...WEBSITE_KEY_OPERATIONS,
};

export const appOperationRoutes: Routes<typeof appOperationRequests> = {
  list: signedIn(async () => ({ operations: operationCatalog(APP_OPERATIONS) })),

  run: inWorkspace('see', async (request) => {
    const { user, access, body } = request;
    const { requestId, operation, sourceChatId, incidentId, permitted, ...sent } = body;
    const place = { ...(await placeOf(request, body)), chatId: sourceChatId, incidentId };
    const ownId = agentsRequestId(sourceChatId, requestId, 'operation');
    const asked = { services: request, user, access, requestId: ownId, ...place };
    const found = Object.hasOwn(APP_OPERATIONS, operation) ? APP_OPERATIONS[operation] : undefined;
    request.servers.hearOfReply(incidentId, 'there');
    request.onHangUp?.(() => request.servers.hearOfReply(incidentId, 'gone'));
    return runAppOperation(found, asked, sent);
  }),

  admit: inWorkspace('see', async (request) => {
    const { database, access, user, body } = request;
    const { siteId, attachedSiteId, hostingId, stagingSiteId, repository } = body;
    if (siteId && repository) await demandWork(database, access, siteId);
    if (siteId && stagingSiteId)
      await availableStaging(database, access, { live: siteId, siteId: stagingSiteId });
    await demandPermitted(database, access, await placeOf(request, body), {
      sites: attachedSiteId ? [attachedSiteId] : [],
      orders: siteId ? [siteId] : [],
      hostings: hostingId ? [hostingId] : [],
      staging:
        siteId && stagingSiteId ? { live: siteId, website: { id: stagingSiteId } } : undefined,
      repository:
        siteId && repository
          ? await repositoryToGive(request, { siteId, userId: user.id, repository })
          : undefined,
    });
    return {};
  }),
};

type Sender = Pick<
  z.output<typeof appOperationRequests.run.body>,
  'sourceChatId' | 'incidentId' | 'permitted'
>;

/** From where an agent speaks, by a message that the person wrote there. */
async function placeOf(
  { database, user }: { database: Database; user: User },
  { sourceChatId: chatId, incidentId: messageId, permitted }: Sender,
) {
  await assertAsked(database, { userId: user.id, chatId, messageId });
  const home = await database
    .selectFrom('chats')
    .select(['site_id as siteId', 'hosting_id as hostingId'])
    .where('id', '=', chatId)
    .executeTakeFirstOrThrow();
  return { ...home, permitted };
}
