import { workspaceRequests } from '../../../../shared/cloud/index.ts';
import { ask } from '../../../cloud/call/index.ts';
import type { AgentToolOptions } from '../options.ts';

/** All that the person may see of a workspace. */
export const workspaceOf = ({ api }: AgentToolOptions, workspaceId: string) =>
  ask(api, workspaceRequests.snapshot, { org: workspaceId });
