import type { ProviderId, ProviderStatus } from '../../../shared/runs/index.ts';
import type { ProviderAdapter } from './turn.ts';

const ASK_AGAIN_AFTER = 10 * 60_000;

/**
 * What each AI tool offered when it was last asked: nothing while it is not connected. Asking starts programs, so work
 * that only wants to know what is there doesn't wait for it.
 */
export function createKnownModels(
  adapters: Readonly<Record<ProviderId, Pick<ProviderAdapter, 'status'>>>,
) {
  const known: Partial<Record<ProviderId, string[]>> = {};
  const asked = new Map<ProviderId, number>();

  async function status(provider: ProviderId, signal?: AbortSignal): Promise<ProviderStatus> {
    asked.set(provider, Date.now());
    const answer = await adapters[provider].status(signal);
    known[provider] = answer.models.map(({ id }) => id);
    return answer;
  }

  return {
    status,

    /** A tool that nobody has asked yet is left out. One asked long ago is asked again for the next time. */
    knownModels() {
      for (const [provider, at] of asked)
        if (Date.now() - at > ASK_AGAIN_AFTER) status(provider).catch(() => {});
      return { ...known };
    },
  };
}
