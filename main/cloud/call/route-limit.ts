import { z } from 'zod';
import { cloudPath, REPOSITORY_TRANSFER_PATHS } from '../path/index.ts';

const SECOND = 1000;
const slowConnectors = /\/connectors\/figma\/(?:check|context)$/;
const slowWebsiteChecks =
  /\/(?:ssh-identity|verify-wordpress|godaddy-verify|adm-connect-website|sites|folder|staging-access|staging-candidate)$/;

/** Of a slow line: 1 Mbit/s. */
const BYTES_PER_MILLISECOND = 125;

/** How long so many bytes may be on their way, in milliseconds. */
export const transferTime = (bytes: number) => bytes / BYTES_PER_MILLISECOND;

/** How long a request may take besides, in milliseconds. */
export function routeLimit(path: string, method: string, body: unknown): number {
  if (method !== 'POST') return 20 * SECOND;
  const transfer = repositoryTransferTimeout(path, body);
  if (transfer !== undefined) return transfer;
  return slowConnectors.test(path) || slowWebsiteChecks.test(path) ? 65 * SECOND : 20 * SECOND;
}

const hostingCommand = z.object({
  operation: z.literal('hosting.server.execute'),
  data: z.object({ timeoutSeconds: z.int().min(1).max(900).default(120) }),
});

/**
 * An agent's operation gets as long as the slowest request of the window that does the same. The cloud ends a command after
 * its own time limit; its answer then needs time to come back.
 */
function operationLimit(body: unknown) {
  const command = hostingCommand.safeParse(body);
  return (command.success ? command.data.data.timeoutSeconds + 15 : 65) * SECOND;
}

const routes: [string, number | ((body: unknown) => number)][] = [
  ['/api/workspaces/{id}/workflow/tasks/{id}/context/files', 120 * SECOND],
  // “Publish” reads both branches from GitHub, and changes them there.
  ['/api/workspaces/{id}/workflow/tasks/{id}/action', 65 * SECOND],
  ['/api/workspaces/{any}/app-operations', operationLimit],
  // The servers are looked at for the websites of others.
  ['/api/workspaces/{id}/owner-preparation', 65 * SECOND],
  ['/api/workspaces/{id}/owner-invitation', 65 * SECOND],
  ['/api/support', 90 * SECOND],
  ['/api/support/chats/{any}/reports/{any}/send', 90 * SECOND],
  ['/api/workspaces/{id}/sites/{id}/repository/seed', 65 * SECOND],
  ['/api/workspaces/{id}/sites/{id}/put-back', 75 * SECOND],
  ...REPOSITORY_TRANSFER_PATHS.flatMap((repository): [string, number][] => [
    [`${repository}/objects`, 120 * SECOND],
    [`${repository}/files`, 120 * SECOND],
  ]),
];
const limits = routes.map(([pattern, limit]) => ({ fits: cloudPath(pattern), limit }));

function repositoryTransferTimeout(path: string, body: unknown): number | undefined {
  const limit = limits.find(({ fits }) => fits(path))?.limit;
  return typeof limit === 'function' ? limit(body) : limit;
}
