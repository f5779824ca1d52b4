import type { AiLimits } from '../../../shared/cloud/index.ts';
import { isObject } from '../../../shared/parsed.ts';
import type { ProviderId } from '../../../shared/runs/index.ts';
import type { ProviderAdapter, ProviderEvent } from './turn.ts';

/** What people read where an account is at its limit. */
export const AT_LIMIT = {
  claudeWeek:
    'Claude Code reached its weekly usage limit. Select another connected provider or retry after it resets.',
  claudeNow: 'Claude Code is temporarily rate limited. Retry after the limit resets.',
  codexPlan:
    'Your ChatGPT plan has reached its usage limit. Wait until it resets, or choose another model, then resume.',
  codexNow: 'ChatGPT is limiting requests right now. Wait a few minutes, then resume.',
};

/** Where the AI tool does not say when its account may work again. */
const UNSAID = 60 * 60_000;

/** The failure of a turn. One by a limit tells when that ends, as far as the AI tool has said so. */
export function turnFailure(message: string, resetsAt = 0): ProviderEvent {
  const isLimit = Object.values(AT_LIMIT).includes(message);
  const now = Date.now();
  const limitedUntil = resetsAt > now ? resetsAt : now + UNSAID;
  return { type: 'error', message, ...(isLimit && { limitedUntil }) };
}

/** When an account may work again, of a record in which the AI tool tells of a limit: there in seconds. */
export const resetIn = (limit: unknown): number =>
  isObject(limit) && typeof limit.resetsAt === 'number' ? limit.resetsAt * 1000 : 0;

/** Learns from all turns which AI is at its limit, so that this computer takes up no work for it. */
export function createLimits(adapters: Readonly<Record<ProviderId, ProviderAdapter>>) {
  const limits: AiLimits = {};
  const watched = (id: ProviderId): ProviderAdapter => ({
    ...adapters[id],
    startTurn: (turn) =>
      adapters[id].startTurn({
        ...turn,
        onEvent(event) {
          if (event.type === 'error' && event.limitedUntil)
            limits[id] = new Date(event.limitedUntil).toISOString();
          if (event.type === 'done' && !event.canceled) limits[id] = null;
          turn.onEvent(event);
        },
      }),
    async signIn(signal) {
      await adapters[id].signIn(signal);
      limits[id] = null;
    },
  });
  return {
    adapters: { 'claude-code': watched('claude-code'), codex: watched('codex') },
    limits: () => ({ ...limits }),
  };
}
