/*
 * Finds one website in the workspace snapshot that the cloud returns, and refuses it with a 404
 * error where it cannot be used.
 */
import { z } from 'zod';
import { reading, website, workspaceRequests } from '../../../shared/cloud/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WorkspaceApi } from './documents.ts';

const terminalRecord = website.pick({ id: true, name: true, url: true, status: true, kind: true });
type TerminalWebsite = z.infer<typeof terminalRecord>;
const websites = reading(workspaceRequests.snapshot, z.object({ sites: z.array(terminalRecord) }));

/** A website that the person may work with in the selected workspace. */
export async function terminalWebsite(
  api: WorkspaceApi,
  { orgId, siteId }: { orgId: string; siteId: string },
): Promise<TerminalWebsite> {
  const { sites } = await ask(api, websites, { org: orgId });
  const found = sites.find(({ id }) => id === siteId);
  // A disabled website is refused just as one that the snapshot lacks, so a caller cannot tell the
  // two apart by the error.
  if (!found || found.status === 'disabled')
    throw new CloudRequestError('This website is unavailable in the selected workspace.', 404);
  return found;
}
