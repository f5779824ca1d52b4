import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import type { WorkflowSetupRequest } from '../../../shared/bridge/index.ts';
import { actionRequests, delivery } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import { SafeToolError, WorkflowSetupEnded } from '../../base/errors/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import { type LocalWordPress, preparedFolder } from '../../local/app/index.ts';

/** What is known of the WordPress websites on this computer, for routes that begin with one. */
export interface LocalInstallations extends Pick<LocalWordPress, 'discover'> {
  /** The folder of the one that the website's route uses; nothing where this computer has no such route. */
  folder: (orgId: string, siteId: string) => Promise<string | undefined>;
  /** Has the person's AI prepare a route. */
  setUp: (request: Extract<WorkflowSetupRequest, { action: 'start' }>) => Promise<unknown>;
}

/** The setup that checks a chosen installation, which a retry goes on with. */
export const installationSetup = z.strictObject({
  id: z.uuid(),
  revision: z.int().min(0),
  target: delivery,
});
type InstallationSetup = z.infer<typeof installationSetup>;

/** Where WordPress may lie in a site of the Local app: as Local made it, and as a setup has prepared it. */
export const installationsIn = (site: string) => [join(site, 'app/public'), preparedFolder(site)];

/** The installation at the picked folder, which may also be the folder of its site in the Local app. */
export async function installationAt(
  picked: string,
  website: { id: string; url: string },
  current: string,
  { discover }: LocalInstallations,
): Promise<{ path: string; localId: string; localSite?: string }> {
  const { candidates } = await discover(website);
  for (const { id, path } of candidates) {
    const installations = installationsIn(path);
    if (installations.includes(picked)) return { path: picked, localId: id };
    // Who picks the site that is in use means what is in use there.
    const served = installations.find((folder) => folder === current);
    if (path === picked)
      return { path: served ?? join(path, 'app/public'), localId: id, localSite: path };
  }
  throw new SafeToolError('Choose an existing Local WordPress installation for this website.');
}

const CHOSEN =
  /\n?Use the existing Local installation [^\n]{1,200}, selected by the person\. Verify its source, database and website identity before activation\. Preserve the old installation\./g;

/** The website's route with the chosen installation, in place of one that was chosen earlier. */
export async function setupFor(
  api: CloudCall,
  localId: string,
  { orgId, siteId }: { orgId: string; siteId: string },
): Promise<InstallationSetup> {
  const query = { only: 'settings', siteId } as const;
  const { settings } = await ask(api, actionRequests.list, { org: orgId, query });
  const setting = settings.find(({ site_id }) => site_id === siteId);
  if (!setting)
    throw new SafeToolError(
      'Read the website workflow again before changing its Local installation.',
    );
  const { revision, delivery: route } = setting;
  const instructions = `${route.instructions.replace(CHOSEN, '')}\nUse the existing Local installation ${localId}, selected by the person. Verify its source, database and website identity before activation. Preserve the old installation.`;
  const target = delivery.safeParse({ ...route, instructions }).data;
  if (!target)
    throw new SafeToolError(
      'Shorten this website’s deployment instructions before changing its Local installation.',
    );
  return { id: randomUUID(), revision, target };
}

/** Has the person's AI check the installation. The same setup again goes on with it. */
export async function startSetup(
  { id, revision, target }: InstallationSetup,
  site: { orgId: string; siteId: string },
  selection: AiSelection,
  { setUp }: LocalInstallations,
) {
  try {
    await setUp({ action: 'start', ...site, operationId: id, revision, target, selection });
  } catch (error) {
    if (error instanceof WorkflowSetupEnded) throw error;
    throw new SafeToolError(cloudErrorMessage(error));
  }
}
