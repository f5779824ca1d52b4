import { expect, test, vi } from 'vitest';
import { createKnownModels } from './known-models.ts';

test('what an AI tool offers is known once it was asked, and looked at again after a while', async () => {
  vi.useFakeTimers();
  const models = [{ id: 'one' }];
  const codex = { status: vi.fn(async () => ({ models })) };
  const { status, knownModels } = createKnownModels({ codex } as never, () => false);
  expect(knownModels()).toEqual({});
  await status('codex');
  expect(knownModels()).toEqual({ codex: ['one'] });

  models.pop();
  vi.advanceTimersByTime(11 * 60_000);
  expect(knownModels()).toEqual({ codex: ['one'] });
  await vi.advanceTimersByTimeAsync(0);
  expect(knownModels()).toEqual({ codex: [] });
  expect(codex.status).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
