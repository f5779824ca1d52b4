import { admToolsRequests, websiteRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { notConnected } from '../websites/index.ts';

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
  newPassword?: boolean,
): Promise<string> {
  const consent = newPassword && { newPassword };
  const answer = site
    ? {
        ...(await ask(admToolsRequests.connectWebsite, {
          org,
          hosting,
          body: { siteId: site.id, ...consent },
        })),
        id: site.id,
      }
    : await ask(websiteRequests.create, {
        org,
        body: { hostingId: hosting, discoveredWebsiteId: discoveredId, ...consent },
      });
  if (answer.ok && 'id' in answer) return answer.id;
  throw notConnected(answer, t('websites.HostingInventoryTrellaneCouldNotConfirmThisWebsite'));
}
