import { type SiteCopyReceipt, verifySiteCopyReceipt } from '../../copies/jobs/index.ts';
import {
  LocalPreparationError,
  type LocalPreparationRequest,
  type LocalProvider,
  type LocalRuntimeEnvironment,
  type LocalSitePlace,
  plainPreparationDirectory,
} from '../app/index.ts';
import { checkLeave, type Leave } from './leave.ts';

/** What a step of a preparation works with. */
export interface PreparationStep extends Leave {
  request: LocalPreparationRequest;
  /** The folder with the records of this website's preparation. */
  records: string;
  site: LocalSitePlace;
}

export interface RuntimeStep extends PreparationStep {
  runtime: LocalRuntimeEnvironment;
  provider: LocalProvider;
}

/** The website's copy from its live server, with every byte of it verified anew. */
export async function verifiedCopy({
  request,
  ...leave
}: PreparationStep): Promise<SiteCopyReceipt> {
  const { copy, userId, orgId, website } = request;
  const isOwn =
    copy?.scope.accountId === userId &&
    copy.scope.orgId === orgId &&
    copy.scope.siteId === website.id &&
    // One that was made before the website was marked as live is as good.
    copy.scope.environment !== 'staging';
  if (!isOwn)
    throw new LocalPreparationError('A verified production backup for this website is required.');
  await verifySiteCopyReceipt(copy, leave.signal);
  await checkLeave(leave);
  return copy;
}

/** A folder for this account alone; the sentence is for one that a link leads to. */
export async function ownFolder(path: string, linked: string): Promise<void> {
  await plainPreparationDirectory(path).catch((error) => {
    throw error instanceof LocalPreparationError ? new LocalPreparationError(linked) : error;
  });
}
