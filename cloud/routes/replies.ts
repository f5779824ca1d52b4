import type { replyRequests } from '../../shared/cloud/index.ts';
import { taskOfChat } from '../actions/index.ts';
import { assertAsked, settleReplies } from '../agent-tools/index.ts';
import { noteReply } from '../base/known-replies.ts';
import { setupOfChat } from '../delivery/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';
import { demandRepositoryAccess } from '../team/handed-over.ts';
import { commandsOfChat } from '../website-access/index.ts';

export const replyRoutes: Routes<typeof replyRequests> = {
  admit: inWorkspace('see', async (request) => {
    const { database, parts, user } = request;
    const { drafts_skill, site_id } = await database
      .selectFrom('chats')
      .select(['drafts_skill', 'site_id'])
      .where('id', '=', parts.chat)
      .executeTakeFirstOrThrow();
    if (site_id)
      await demandRepositoryAccess(database, {
        workspaceId: parts.org,
        siteId: site_id,
        userId: user.id,
      });
    return {
      userId: user.id,
      task: await taskOfChat(database, parts.chat),
      skillDraft: drafts_skill,
      studyWarning: null,
      workflowSetup: await setupOfChat(database, parts.chat),
      runningCommands: await commandsOfChat(request, parts.chat),
    };
  }),

  report: inWorkspace('speak', async ({ database, user, parts, body: { replyId, ...reply } }) => {
    const place = { chatId: parts.chat, messageId: parts.message };
    // Their AI goes by it as by its own words.
    await assertAsked(database, { ...place, userId: user.id });
    await noteReply(database, place, { id: replyId, ...reply });
    return {};
  }),

  settleReply: inWorkspace('see', async ({ database, servers, user, parts }) => {
    const ended = { chatId: parts.chat, userId: user.id, incidentId: parts.message };
    servers.endReplies(ended);
    await settleReplies(database, ended);
    return {};
  }),
};
