import { z } from 'zod';
import {
  type appOperationRequests,
  type CloudRequest,
  id,
  skillRequests,
} from '../../shared/cloud/index.ts';
import {
  type AppOperation,
  appOperation,
  assertAsked,
  operationCatalog,
  runAppOperation,
  SERVICE_OPERATIONS,
} from '../agent-tools/index.ts';
import type { Route, Routes } from '../http/route.ts';
import { inWorkspace, signedIn } from '../rights/index.ts';
import { createSkill } from '../skills/index.ts';
import { asRequest } from './as-request.ts';
import { HOSTING_OPERATIONS } from './hosting-operations.ts';
import { HOSTING_TOOL_OPERATIONS } from './hosting-tools.ts';
import { contentIn, skillRoutes } from './skills.ts';
import { WEBSITE_KEY_OPERATIONS } from './website-key-operations.ts';
import { WEBSITE_OPERATIONS } from './website-operations.ts';

const { siteId: _siteId, changeNote, ...skillContent } = skillRequests.create.body.shape;
const newSkill = z.strictObject({ ...skillContent, changeNote: changeNote.default('Created') });

const createForWebsite: Route<
  CloudRequest<'/{org}/{site}', z.ZodType, typeof newSkill, typeof skillRequests.create.answer>
> = inWorkspace('edit', async (request) => {
  const { parts, user, body } = request;
  const author = { workspaceId: parts.org, userId: user.id };
  const details = { site_id: parts.site, changeNote: body.changeNote };
  return { id: await createSkill(request, author, details, contentIn(body, [])) };
});

const SKILL_OPERATIONS = {
  'skill.create': appOperation({
    description:
      'Creates a skill of one website. files maps paths beside SKILL.md to their texts, defaults names its parameters. A created skill is saved, and neither active nor scheduled.',
    input: z.strictObject({ siteId: id, data: newSkill }),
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
    prepare: (asked, { siteId: site, resourceId: skill, data: body }) =>
      asRequest(skillRoutes.configure, asked, { site, skill, body }),
  }),
  'skill.source.read': appOperation({
    description:
      'Reads the GitHub folder that a skill is kept in, with its last error and commit. resourceId is the skill.',
    input: z.strictObject({ resourceId: id, data: z.strictObject({}) }),
    reads: true,
    prepare: (asked, { resourceId: skill }) => asRequest(skillRoutes.source, asked, { skill }),
  }),
  'skill.source.connect': appOperation({
    description:
      'Keeps a skill in a folder of a GitHub repository. resourceId is the skill. Mode "import" makes a version of the package that is there; "publish" writes the skill into an empty folder.',
    input: z.strictObject({ resourceId: id, data: skillRequests.connectSource.body }),
    prepare: (asked, { resourceId: skill, data: body }) =>
      asRequest(skillRoutes.connectSource, asked, { skill, body }),
  }),
  'skill.source.sync': appOperation({
    description:
      'Brings a skill and its GitHub folder to the same state. resourceId is the skill. Changes on both sides are a conflict, which people resolve.',
    input: z.strictObject({ resourceId: id, data: skillRequests.syncSource.body }),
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
    const { database, user, access, body } = request;
    const { requestId, operation, sourceChatId, incidentId, ...sent } = body;
    await assertAsked(database, { userId: user.id, chatId: sourceChatId, messageId: incidentId });
    const { site_id } = await database
      .selectFrom('chats')
      .select('site_id')
      .where('id', '=', sourceChatId)
      .executeTakeFirstOrThrow();
    const place = { chatId: sourceChatId, siteId: site_id };
    const asked = { services: request, user, access, requestId, ...place };
    const found = Object.hasOwn(APP_OPERATIONS, operation) ? APP_OPERATIONS[operation] : undefined;
    return runAppOperation(found, asked, sent);
  }),
};
