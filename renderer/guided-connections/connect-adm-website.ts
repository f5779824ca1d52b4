import { admToolsRequests, websiteRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { ExistingWebsite } from '../websites/index.ts';

interface FoundWebsite {
  /** The workspace's record of it. */
  site?: { id: string } | undefined;
  /** As ADM Tools names it. */
  discoveredId?: string | undefined;
}

/** Connects a website of an ADM Tools account, and answers its record's id. */
export async function connectAdmWebsite(
  org: string,
  hosting: string,
  { site, discoveredId = '' }: FoundWebsite,
): Promise<string> {
  const answer = site
    ? {
        ...(await ask(admToolsRequests.connectWebsite, {
          org,
          hosting,
          body: { siteId: site.id },
        })),
        id: site.id,
      }
    : await ask(websiteRequests.create, {
        org,
        body: { hostingId: hosting, discoveredWebsiteId: discoveredId },
      });
  if (answer.ok && 'id' in answer) return answer.id;
  const { error, existing } = answer as { error?: string; existing?: string };
  if (error && existing) throw new ExistingWebsite(error, existing);
  throw new Error(error || t('websites.HostingInventoryTrellaneCouldNotConfirmThisWebsite'));
}
