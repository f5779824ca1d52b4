/*
 * Looks up one website in the snapshot of a workspace and refuses it unless it is listed and not
 * disabled.
 */
import { z } from 'zod';
import { CloudRequestError } from '../errors/index.ts';
import type { WorkspaceApi } from './documents.ts';

const website = z.object({
  id: z.uuid(),
  name: z.string(),
  url: z.string(),
  status: z.string(),
  kind: z.string().optional(),
});
type TerminalWebsite = z.infer<typeof website>;

/** A website that the person may work with in the selected workspace. */
export async function terminalWebsite(
  api: WorkspaceApi,
  { orgId, siteId }: { orgId: string; siteId: string },
): Promise<TerminalWebsite> {
  const snapshot = z.object({ sites: z.array(website) });
  // One entry of the wrong shape fails the whole snapshot, even if it isn't the website asked for.
  const { sites } = snapshot.parse(await api(`/api/workspaces/${orgId}/snapshot`));
  const found = sites.find(({ id }) => id === siteId);
  // Missing and disabled websites get the same 404.
  if (!found || found.status === 'disabled')
    throw new CloudRequestError('This website is unavailable in the selected workspace.', 404);
  return found;
}
