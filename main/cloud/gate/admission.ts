import { z } from 'zod';
import { parsed } from '../../../shared/parsed.ts';
import {
  isAccountGitHubRequest,
  isLearningConsentRequest,
  isRepositoryRead,
  isScheduleListRead,
  isSearchRequest,
  isSupportReportRequest,
  isTaskListRead,
  isWorkflowUpdate,
  isWorkspaceChannelUpdate,
  isWorkspaceRequest,
} from './allow-list.ts';

const shape = z.strictObject({
  path: z.string(),
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']).default('GET'),
  body: z.json().optional(),
});
export type WindowRequest = z.infer<typeof shape>;

/** Families that only the main process itself may speak to, however the slashes are written. */
const ownFamilies = [
  [ofWebsite('copy'), 'Website backup data is private to the native copy service.'],
  [ofWebsite('workflow/setup'), 'Workflow setup and verification use the typed native service.'],
] as const;

function ofWebsite(family: string) {
  return new RegExp(`^/api/workspaces/[A-Za-z0-9-]+/sites/[A-Za-z0-9-]+/${family}(?:/|$)`);
}

const admitted = [
  isWorkspaceRequest,
  isTaskListRead,
  isScheduleListRead,
  isWorkflowUpdate,
  isSearchRequest,
  isRepositoryRead,
  isSupportReportRequest,
  isLearningConsentRequest,
  isAccountGitHubRequest,
  isWorkspaceChannelUpdate,
];

/** The window's request when it may go to the cloud; otherwise fails with the reason. */
export function parseCloudRequest(raw: unknown): WindowRequest {
  const request = parsed(shape, raw);
  const { path, method, body } = request;
  const tidyPath = path.replace(/\/+/g, '/');
  for (const [family, refusal] of ownFamilies) if (family.test(tidyPath)) throw new Error(refusal);
  const readsWithBody = method === 'GET' && body !== undefined;
  if (readsWithBody || !admitted.some((admits) => admits(path, method, body)))
    throw new Error('Unsupported cloud request.');
  return request;
}
