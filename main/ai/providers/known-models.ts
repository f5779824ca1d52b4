import type { KnownModels } from '../../../shared/cloud/index.ts';
import type { AiSelection, ProviderId, ProviderStatus } from '../../../shared/runs/index.ts';
import type { ProviderAdapter } from './turn.ts';

const ASK_AGAIN_AFTER = 10 * 60_000;

/**
 * What each AI tool offered when it was last asked: nothing while it is not connected. Asking starts programs, so work
 * that only wants to know what is there doesn't wait for it. A tool also names models that its account lacks.
 */
export function createKnownModels(
  adapters: Readonly<Record<ProviderId, Pick<ProviderAdapter, 'status'>>>,
  lacksModel: (selection: AiSelection) => boolean,
) {
  const known = new Map<ProviderId, string[]>();
  const asked = new Map<ProviderId, number>();

  async function status(provider: ProviderId, signal?: AbortSignal): Promise<ProviderStatus> {
    asked.set(provider, Date.now());
    const answer = await adapters[provider].status(signal);
    known.set(
      provider,
      answer.models.map(({ id }) => id),
    );
    const models = answer.models.filter(({ id }) => !lacksModel({ provider, model: id }));
    return { ...answer, models };
  }

  return {
    status,

    /** A tool that nobody has asked yet is left out. One asked long ago is asked again for the next time. */
    knownModels(): KnownModels {
      for (const [provider, at] of asked)
        if (Date.now() - at > ASK_AGAIN_AFTER) status(provider).catch(() => {});
      return Object.fromEntries(
        [...known].map(([provider, models]) => [
          provider,
          models.filter((model) => !lacksModel({ provider, model })),
        ]),
      );
    },
  };
}
