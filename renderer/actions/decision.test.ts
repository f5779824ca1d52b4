// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { actionRequests, filled } from '../../shared/cloud/index.ts';
import { onChange } from '../cloud/index.ts';
import { sendDecision } from './decision.ts';

test('whoever decides later than a colleague sees at once how the Action stands', async () => {
  const refusal = { message: 'This Action has moved on.', status: 409 };
  const api = async () => ({ __trellaneApiError: refusal });
  window.trellane = { api } as unknown as TrellaneBridge;
  const readAgain = vi.fn();
  onChange(filled(actionRequests.read, { org: 'w1', task: 't1' }).path, readAgain);
  const decided = sendDecision('w1', 't1', { action: 'approve', revision: 1 });
  await expect(decided).rejects.toThrow(refusal.message);
  expect(readAgain).toHaveBeenCalledOnce();
});
