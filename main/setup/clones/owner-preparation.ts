import { preparedWorkspaceRequests } from '../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import type { WebsiteClones } from './index.ts';

interface PreparationOptions {
  /** The signed-in person; nobody while somebody signs out. */
  actor: () => string | undefined;
  api: CloudCall;
  clones: () => Promise<Pick<WebsiteClones, 'verifiedReceipt'>>;
  /** Throws the sentence to show where websites can't be cloned. */
  assertAvailable: () => void;
}

export type OwnerPreparation = ReturnType<typeof createOwnerPreparation>;

/** Tells the cloud, for a website that is prepared for its owner, that its backup is proven on this computer. */
export const createOwnerPreparation =
  ({ actor, api, clones, assertAvailable }: PreparationOptions) =>
  async (orgId: string, siteId: string, person: string | undefined, signal: AbortSignal) => {
    const admit = async () => {
      if (signal.aborted || !person || actor() !== person)
        throw new Error('The signed-in preparation account changed.');
    };
    await admit();
    assertAvailable();
    const receipt = await (await clones()).verifiedReceipt({ orgId, siteId }, signal, admit);
    if (!receipt)
      throw new Error('Finish cloning the website and verifying its backup on this desktop.');
    await admit();
    const { jobId, scope, database, capturedAt } = receipt;
    const { sourceRevision } = scope;
    return ask(
      api,
      preparedWorkspaceRequests.verifyPreparation,
      {
        org: orgId,
        body: { siteId, jobId, sourceRevision, databaseSha256: database.sha256, capturedAt },
      },
      { signal },
    );
  };
