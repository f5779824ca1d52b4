import type { runRequests } from '../../shared/cloud/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { endExpiredRuns, liveProjectRun } from '../project-runs.ts';
import { atLeast, inWorkspace, visibleSite } from '../rights/index.ts';

export const runRoutes: Routes<typeof runRequests> = {
  admit: inWorkspace('see', async ({ user }) => ({
    userId: user.id,
    task: null,
    skillDraft: false,
    workflowSetup: null,
  })),

  settle: inWorkspace('see', async () => ({})),

  createProjectRun: inWorkspace('see', async ({ database, parts, user, access }) => {
    const { site_id } = await database
      .selectFrom('chats')
      .select('site_id')
      .where('id', '=', parts.chat)
      .executeTakeFirstOrThrow();
    if (!site_id) throw new Refusal(400, 'This conversation belongs to no website.');
    const { hosting_id, status } = await visibleSite(database, access, site_id);
    if (status === 'disabled') throw new Refusal(403, 'This website is disabled.');
    await endExpiredRuns(database);
    const { id } = await database
      .insertInto('project_runs')
      .values({
        workspace_id: access.workspaceId,
        user_id: user.id,
        site_id,
        chat_id: parts.chat,
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    const { kind, ...website } = await database
      .selectFrom('websites')
      .select(['id', 'name', 'url', 'status', 'kind'])
      .where('id', '=', site_id)
      .executeTakeFirstOrThrow();
    const level = access.toSite({ id: site_id, hosting_id });
    return {
      id,
      tools: [],
      context: {
        website: {
          ...website,
          ...(kind && { kind }),
          hostingId: hosting_id,
          connection: { sshAvailable: false },
        },
        websiteWritesAvailable: atLeast(level, 'operate'),
        contextEditingAvailable: atLeast(level, 'context-edit'),
        repository: null,
        onboarding: null,
      },
    };
  }),

  renewProjectRun: inWorkspace('see', async ({ database, parts, user, access }) => {
    const run = await liveProjectRun(database, parts.run, user.id);
    if (!run) throw notFound('website access');
    await visibleSite(database, access, run.site_id);
    await database
      .updateTable('project_runs')
      .set({ renewed_at: new Date() })
      .where('id', '=', run.id)
      .execute();
    return {};
  }),

  endProjectRun: inWorkspace('see', async ({ database, parts, user }) => {
    await database
      .deleteFrom('project_runs')
      .where('id', '=', parts.run)
      .where('user_id', '=', user.id)
      .execute();
    return {};
  }),
};
