import type { websiteAgentRequests } from '../../shared/cloud/index.ts';
import { CHAT_FIELDS, chatRecord } from '../base/records.ts';
import { Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace, siteInUse } from '../rights/index.ts';
import {
  AGENTS,
  activateAgent,
  agentById,
  agentCatalog,
  runAgentOnce,
  saveAgent,
  successorOf,
  takeOverAgent,
} from '../website-agents/index.ts';

export const websiteAgentRoutes: Routes<typeof websiteAgentRequests> = {
  list: inWorkspace('see', async () => ({ definitions: [...AGENTS] })),

  ofWebsite: inWorkspace('see', ({ database, ...request }) =>
    agentCatalog(database, placeOf(request)),
  ),

  save: inWorkspace('edit', async ({ database, body, ...request }) => {
    await saveAgent(database, placeOf(request), body);
    return {};
  }),

  run: inWorkspace('edit', async ({ database, body, ...request }) => {
    await siteInUse(database, request.access, request.parts.site);
    return { id: await runAgentOnce(database, placeOf(request), body) };
  }),

  activate: inWorkspace('edit', async ({ database, body, ...request }) => {
    await activateAgent(database, placeOf(request), body);
    return {};
  }),

  takeOver: inWorkspace('edit', async ({ database, body, ...request }) => {
    const place = placeOf(request);
    const successor = await successorOf(database, place, body);
    if (!(await takeOverAgent(database, place, successor, { userId: place.userId })))
      throw new Refusal(409, 'Set up this agent and choose who runs it first.');
    return {};
  }),

  openSetupChat: inWorkspace('edit', async ({ database, user, access, parts }) => {
    const { name } = agentById(parts.agent);
    const chat = await database
      .insertInto('chats')
      .values({
        workspace_id: access.workspaceId,
        site_id: parts.site,
        user_id: user.id,
        title: `Set up ${name}`,
      })
      .returning(CHAT_FIELDS)
      .executeTakeFirstOrThrow();
    return {
      ...chatRecord(chat),
      prompt: `Help me set up the website agent “${name}” for this website: its settings, who runs it, and how often.`,
    };
  }),
};

const placeOf = <Parts extends { site: string; agent?: string }>({
  access,
  user,
  parts,
}: {
  access: { workspaceId: string };
  user: { id: string };
  parts: Parts;
}) => ({
  workspaceId: access.workspaceId,
  siteId: parts.site,
  agentId: parts.agent ?? '',
  userId: user.id,
});
