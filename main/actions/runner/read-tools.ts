import { randomUUID } from 'node:crypto';
import { attemptRequests } from '../../../shared/cloud/index.ts';
import type { ToolDefinition, ToolGroup } from '../../ai/tool-group/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { type Attempt, LONG_REQUEST } from './attempt.ts';

const OFFERED = new Set([
  'project_context',
  'context_search',
  'context_read',
  'wordpress_inspect',
  'website_files',
  'website_file_read',
  'website_file_search',
  'server_diagnostics',
  'website_http',
]);

/** How the agent looks at the website in every phase: by the cloud, which changes nothing there. */
export function readTools(
  { options, place, task, view, lease, signal }: Attempt,
  run: { id: string; tools: readonly ToolDefinition[] },
): ToolGroup {
  return {
    definitions: run.tools.filter(({ name }) => OFFERED.has(name)),
    call: (name, args) =>
      lease.reading(async () => {
        const step = { id: randomUUID(), name };
        await view.step({ ...step, state: 'running' });
        let failed = true;
        try {
          signal.throwIfAborted();
          const body = { attempt: task.attempt, runId: run.id, name, arguments: args };
          const answer = await ask(
            options.person.lastingApi,
            attemptRequests.useReadTool,
            { ...place, body },
            { timeout: LONG_REQUEST, signal },
          );
          failed = Object(Object(answer).toolMemory).state === 'failed';
          return answer;
        } finally {
          await view.step({ ...step, state: failed ? 'failed' : 'complete' });
        }
      }),
  };
}
