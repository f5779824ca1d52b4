import type { ToolStep } from '../../../shared/cloud/index.ts';
import type { SiteCopyReceipt } from '../../copies/jobs/index.ts';
import type { WorkRecord } from '../launched-work/index.ts';
import { type CloneReply, cloneOperations } from './operations.ts';
import { CloneProof } from './proof.ts';
import { CLONE_PROCESS, type CloneRequestOptions, cloneRequests } from './requests.ts';
import { isOf } from './source.ts';
import { CloneStore, type CloneStoreOptions, CONTEXT_CHANGED, SIGNED_OUT } from './store.ts';
import { siteCloneTools } from './tool.ts';

export { createOwnerPreparation, type OwnerPreparation } from './owner-preparation.ts';

export interface WebsiteClonesOptions
  extends CloneStoreOptions,
    Omit<CloneRequestOptions, 'store' | 'proof'> {
  closePreview(url: string): void;
}

export type WebsiteClones = ReturnType<typeof createWebsiteClones>;

const CLOSED = 'The website’s saved access can’t be used now. Existing downloads are preserved.';

/** Has the person's AI copy websites to this computer, and proves what it brings. */
export function createWebsiteClones(options: WebsiteClonesOptions) {
  const { processes, native } = options;
  const store = new CloneStore(options);
  const proof = new CloneProof(store, native);

  /** The clone that this conversation is for. */
  async function forChat(orgId: string, chatId: string): Promise<WorkRecord | undefined> {
    const owner = await processes.forChat(orgId, chatId);
    return owner?.process === CLONE_PROCESS && owner.siteId ? owner : undefined;
  }
  const operate = cloneOperations({ store, proof, native, forChat });

  return {
    handle: cloneRequests({ ...options, store, proof }),
    forChat,

    /** What the agent of a clone's reply works with. */
    tools: (reply: CloneReply, signal: AbortSignal, showStep: (step: ToolStep) => void) =>
      siteCloneTools({
        reply,
        signal,
        showStep,
        operate,
        verifying({ userId, orgId, siteId }) {
          const { verifying } = store.live(store.keyOf(userId, orgId, siteId ?? ''));
          return { done: verifying, lifetime: store.lifetime };
        },
      }),

    /** The proven backup of a clone, for whoever needs one of the live website as it is connected now. */
    async verifiedReceipt(
      { orgId, siteId }: { orgId: string; siteId: string },
      signal: AbortSignal,
      admit: () => Promise<void>,
    ): Promise<SiteCopyReceipt | null> {
      const isCurrent = store.watch();
      const check = () => {
        signal.throwIfAborted();
        if (!isCurrent()) throw new Error(CONTEXT_CHANGED);
      };
      const key = store.keyOf(store.person().userId, orgId, siteId);
      return store.inTurn(key, async () => {
        check();
        await admit();
        const record = await store.load(key);
        if (record?.verification.state !== 'passed') return null;
        const source = await store.source(record);
        check();
        // One of a former connection, or of what is a staging website now, is as good as none.
        if (!isOf(record, source) || source.environment === 'staging') return null;
        if (source.problem) throw new Error(CLOSED);
        const { receipt } = await options.jobs
          .inspect(store.scope(record))
          .catch(() => ({ receipt: undefined }));
        if (!receipt)
          throw new Error(
            'The existing clone backup needs verification before Local preparation. Downloads were preserved.',
          );
        const after = await store.source(record);
        await admit();
        check();
        if (after.problem || !isOf(record, after))
          throw new Error('The saved clone’s production connection changed during verification.');
        return structuredClone(receipt);
      });
    },

    stop: () => store.stop(options.closePreview),
  };
}

export { CONTEXT_CHANGED as CLONE_CONTEXT_CHANGED, SIGNED_OUT as CLONE_SIGNED_OUT };
