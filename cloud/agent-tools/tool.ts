import { faultOf } from '../../shared/parsed.ts';
import { AskFirst, notFound, Refusal } from '../http/refusal.ts';
import { demandPermitted } from '../rights/index.ts';
import { ACTION_OPERATIONS } from './actions.ts';
import { contextOperation } from './context.ts';
import { CONVERSATION_OPERATIONS } from './conversations.ts';
import type { AgentProject, Operation } from './operation.ts';

/** What concerns the Actions, conversations and documents of a project. */
export const PROJECT_OPERATIONS: Readonly<Record<string, Operation>> = {
  ...ACTION_OPERATIONS,
  ...CONVERSATION_OPERATIONS,
  context: contextOperation,
};

/**
 * Does what an agent asks of its conversation's project. The desktop shows it no refusal of this request, so
 * whatever it can put right is an answer with `error`. What the person has to allow first is refused.
 */
export async function useWorkflowTool(
  operations: Readonly<Record<string, Operation>>,
  place: AgentProject,
  { operation: name, ...sent }: { operation: string },
): Promise<unknown> {
  const found = Object.hasOwn(operations, name) ? operations[name] : undefined;
  if (!found) throw notFound('operation');
  const input = found.input.safeParse(sent);
  if (!input.success) return { error: `Correct the arguments. ${faultOf(input.error)}` };
  const { services, access, chat, permitted } = place;
  try {
    const touched = await found.touches(place, input.data);
    const agent = { siteId: chat.site_id, hostingId: chat.hosting_id, permitted };
    await demandPermitted(services.database, access, agent, touched);
    return await found.run(place, input.data);
  } catch (error) {
    if (error instanceof Refusal && !(error instanceof AskFirst)) return { error: error.message };
    throw error;
  }
}
