import {
  type Hosting,
  siteGroundRequests,
  type Website,
  type WorkspaceSnapshot,
  websiteRequests,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { addWebsiteChoices } from './inventory.ts';
import { create } from './new-website.ts';

/** Has the service look for a website of the workspace where its hosting has it, and fails with what stands in the way. */
export async function checkWebsite(
  org: string,
  hosting: Hosting,
  { id, connection, verification }: Website,
  data: WorkspaceSnapshot,
): Promise<void> {
  const found = addWebsiteChoices(hosting, data).ready.find(({ site }) => site?.id === id);
  if (found?.customWebsiteId) {
    // The one that the workspace has gets its place back, and no other is added.
    await create(org, { hostingId: hosting.id, customWebsiteId: found.customWebsiteId });
    return;
  }
  if (found?.browserTarget) {
    const body = { siteId: id };
    const place = { org, hosting: hosting.id };
    const answer = await ask(siteGroundRequests.connectWebsite, { ...place, body });
    if (!answer.ok) throw new Error(answer.error);
    return;
  }
  const sitePath = verification.sitePath ?? connection.sitePath;
  if (!sitePath) throw new Error(t('onboarding.websiteNotListed'));
  const answer = await ask(websiteRequests.setFolder, { org, site: id, body: { sitePath } });
  if (!answer.ok) throw new Error(answer.error);
}
