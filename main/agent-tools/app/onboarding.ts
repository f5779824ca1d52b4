import { z } from 'zod';
import { delivery, studyRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud-call/index.ts';
import { SafeToolError } from '../../errors/index.ts';
import { appTool } from './app-tool.ts';

export const onboardingTool = appTool(
  'trellane_onboarding',
  'Runs a step of setting up the selected website on this computer. "enroll-study" opens the shared connection checks for a Basic Study, and may be repeated. Read "workflow-status" before you begin or resume the publishing method that was agreed on. "workflow-start" takes the delivery’s current revision, the target and one operationId that stays the same when you repeat it, "workflow-resume" the operationId of the pending setup.',
  z.strictObject({
    workspaceId: z.guid(),
    siteId: z.guid(),
    operation: z.enum(['enroll-study', 'workflow-status', 'workflow-start', 'workflow-resume']),
    operationId: z.uuid().optional(),
    revision: z.int().min(0).optional(),
    target: delivery.optional(),
  }),
  async ({ api, orgId, selection, onboarding }, asked) => {
    const { workspaceId, siteId, operation, operationId, revision, target } = asked;
    if (workspaceId !== orgId)
      throw new Error('Use the selected workspace for website onboarding.');
    if (operation === 'enroll-study')
      return ask(api, studyRequests.enroll, { org: workspaceId, site: siteId });
    if (!onboarding) throw new Error('This reply runs no steps of onboarding.');
    const website = { orgId: workspaceId, siteId };
    if (operation === 'workflow-status') return onboarding({ action: 'status', ...website });
    if (!operationId) throw new SafeToolError('Name the setup by its operationId.');
    if (operation === 'workflow-resume')
      return onboarding({ action: 'resume', ...website, operationId, selection });
    if (revision === undefined || !target)
      throw new SafeToolError('Give the delivery’s current revision and the target.');
    return onboarding({ action: 'start', ...website, operationId, revision, target, selection });
  },
);
