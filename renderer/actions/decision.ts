import { actionRequests, type InputOf } from '../../shared/cloud/index.ts';
import { ask, tellActionsChanged } from '../cloud/index.ts';

export type Decision = InputOf<typeof actionRequests.decide>['body'];

/**
 * What the person decides about an Action. This computer looks at once whether there is work for it; where somebody else
 * was quicker, the person sees at once how it stands now.
 */
export async function sendDecision(org: string, task: string, body: Decision) {
  try {
    await ask(actionRequests.decide, { org, task, body });
  } finally {
    tellActionsChanged(org);
  }
}
