import { expect, test, vi } from 'vitest';
import { AT_LIMIT, createLimits, resetIn, turnFailure } from './limits.ts';
import type { ProviderAdapter, ProviderEvent, ProviderRunOptions } from './turn.ts';

const USED_UP = AT_LIMIT.codexPlan;

test('a computer knows which of its AIs is at its limit, until that has worked again', async () => {
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 1) });
  let says: ProviderEvent[] = [];
  const adapter = {
    async startTurn({ onEvent }: ProviderRunOptions) {
      for (const event of says) onEvent(event);
      return () => {};
    },
    signIn: async () => {},
  } as unknown as ProviderAdapter;
  const { adapters, limits } = createLimits({ codex: adapter, 'claude-code': adapter });
  const turn = async (...events: ProviderEvent[]) => {
    says = events;
    await adapters.codex.startTurn({ onEvent() {} } as unknown as ProviderRunOptions);
    return limits();
  };
  const failed = { type: 'done', text: '', canceled: true } as const;
  expect(await turn(turnFailure('Crashed.'), failed)).toEqual({});
  expect(await turn(turnFailure(USED_UP), failed)).toEqual({ codex: '2030-01-01T01:00:00.000Z' });
  const reset = resetIn({ resetsAt: Date.UTC(2030, 0, 3) / 1000 });
  expect(await turn(turnFailure(USED_UP, reset), failed)).toEqual({
    codex: '2030-01-03T00:00:00.000Z',
  });
  expect(await turn({ ...failed, canceled: false })).toEqual({ codex: null });
  vi.useRealTimers();
});
