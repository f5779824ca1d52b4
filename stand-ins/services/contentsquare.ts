/*
 * Registers three tools on an MCP server for one account, whose projects are settled once, when
 * the tools are added. The numbers that the list gives out are positions in that array plus 8101,
 * and the metrics tool turns them back.
 */
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { EXAMPLE_WEBSITES } from '../../shared/example-websites.ts';
import { SERVICE_ACCOUNTS, type ServiceAccount } from './accounts.ts';
import { textAnswer } from './tools.ts';

/** What Contentsquare offers agents; one of the tools writes. */
export const addContentsquareTools = (account: ServiceAccount) => (server: McpServer) => {
  const annotations = { readOnlyHint: true };
  // Accounts are compared by identity, so a copy with the same fields would get no projects.
  const projects = account === SERVICE_ACCOUNTS[0] ? EXAMPLE_WEBSITES : [];
  server.registerTool(
    'list-projects',
    { description: 'Lists the projects that you can open.', annotations },
    () =>
      textAnswer(projects.map(({ name }, index) => `${8101 + index} ${name}`).join('\n') || 'None'),
  );
  server.registerTool(
    'get-site-metrics',
    {
      description: 'Reads the figures of a project.',
      inputSchema: { projectId: z.string() },
      annotations,
    },
    ({ projectId }) => {
      // '8102' leads to index 1. Text that is no number gives NaN, which finds nothing and ends in
      // the error below.
      const project = projects[Number(projectId) - 8101];
      if (!project) throw new Error('There is no such project.');
      return textAnswer(`${project.name}: 1,204 sessions, bounce rate 41 %`);
    },
  );
  server.registerTool('create-segment', { description: 'Makes a segment.' }, () =>
    textAnswer('A new segment was made.'),
  );
};
