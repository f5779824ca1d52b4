import { preparedWorkspaceRequests } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WebsiteClones } from './index.ts';

interface PreparationOptions {
  session: () => Session | undefined;
  clones: () => Promise<Pick<WebsiteClones, 'verifiedReceipt'>>;
  /** Throws the sentence to show where websites can't be cloned. */
  assertAvailable: () => void;
}

export type OwnerPreparation = ReturnType<typeof createOwnerPreparation>;

/** Tells the cloud, for a website that is prepared for its owner, that its backup is proven on this computer. */
export const createOwnerPreparation =
  ({ session, clones, assertAvailable }: PreparationOptions) =>
  async (orgId: string, siteId: string, userId: string | undefined, signal: AbortSignal) => {
    const person = session();
    const changed = () => new Error('The signed-in preparation account changed.');
    if (person?.userId !== userId || !person) throw changed();
    const admit = async () => {
      if (signal.aborted || person.signal.aborted) throw changed();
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
      person.api,
      preparedWorkspaceRequests.verifyPreparation,
      {
        org: orgId,
        body: { siteId, jobId, sourceRevision, databaseSha256: database.sha256, capturedAt },
      },
      { signal },
    );
  };
