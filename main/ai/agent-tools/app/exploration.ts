import { z } from 'zod';
import {
  explorationRequests,
  explorationStep,
  type WorkspaceSnapshot,
} from '../../../../shared/cloud/index.ts';
import { SafeToolError } from '../../../base/errors/index.ts';
import { ask } from '../../../cloud/call/index.ts';
import { systemProcedure, systemReference } from '../../../context/runtime-content/index.ts';
import { appTool, NOWHERE } from './app-tool.ts';
import { workspaceOf } from './workspace.ts';

const SKILL = 'brightfen-discover-websites';

/** The hosting that a conversation explores for a person; nothing unless it is exactly one. */
export function currentExploration(
  { hosting }: Pick<WorkspaceSnapshot, 'hosting'>,
  chatId: string,
  userId: string,
) {
  const [found, ...others] = hosting.flatMap(({ id, connection }) => {
    const current = connection.customDiscovery?.current;
    const isHere = current?.chatId === chatId && current.actorId === userId;
    return isHere ? [{ hostingId: id, runId: current.id }] : [];
  });
  return others.length ? undefined : found;
}

export const explorationTool = appTool(
  'trellane_hosting_discovery',
  'Finds the websites on a hosting’s server, in the conversation that Explore websites has opened for it. Call "guide" first, without ids, and then "status". Observe what you choose, in small steps that only read. For an observed WordPress ask for its "capabilities"; use "prepare-wordpress" only where WP-CLI is missing, which installs that one tool for the account alone and never PHP, a profile or a website’s files; then "verify-wordpress" proves it by a new sign-in. Save what you choose of the observed websites with "finish". The saved server access is used: there are no credentials and no shell commands here. It works only for this conversation, this person and the access as it was saved. A website that was found is not connected yet.',
  explorationStep.extend({
    operation: z.enum(['guide', ...explorationStep.shape.operation.options]),
    workspaceId: z.guid().optional(),
    hostingId: z.guid().optional(),
    runId: z.guid().optional(),
  }),
  NOWHERE,
  async (options, { operation, workspaceId, hostingId, runId, ...step }) => {
    const { api, orgId, chatId, siteId, userId, incidentId, appAction } = options;
    if (siteId || (workspaceId && workspaceId !== orgId))
      throw new SafeToolError(
        'Use the dedicated hosting exploration conversation in this workspace.',
      );
    const context =
      hostingId && runId
        ? { hostingId, runId }
        : currentExploration(await workspaceOf(options, orgId), chatId, userId);
    const isMeant =
      (hostingId ?? context?.hostingId) === context?.hostingId &&
      (runId ?? context?.runId) === context?.runId;
    if (!context || !isMeant)
      throw new SafeToolError(
        'This chat has no current hosting exploration. Open Explore websites again.',
      );
    if (operation === 'guide')
      return {
        context: { workspaceId: orgId, ...context },
        skill: systemProcedure(SKILL),
        recipe: systemReference(`system-skills/${SKILL}/research.md`),
      };
    const answer = await ask(api, explorationRequests.explore, {
      org: orgId,
      hosting: context.hostingId,
      body: { ...step, operation, runId: context.runId, sourceChatId: chatId, incidentId },
    });
    if (operation === 'finish') appAction({ kind: 'refresh', orgId });
    return answer;
  },
);
