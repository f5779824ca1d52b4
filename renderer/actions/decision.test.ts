// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { actionRequests, CHANGED_ELSEWHERE, filled } from '../../shared/cloud/index.ts';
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

test('another priority is in the way of nobody who decides at that moment, and other words are', async () => {
  const refusal = { message: 'Changed elsewhere.', status: 409, code: CHANGED_ELSEWHERE };
  const decide = async (current: object) => {
    const previous = { title: 'Bake', priority: 'low' };
    const events = [{ revision: 2, kind: 'update', details: { previous, current } }];
    const sent: unknown[] = [];
    const api = async ({ body }: { body?: { revision: number } }) => {
      if (!body) return { task: { revision: 2 }, events };
      sent.push(body.revision);
      return body.revision < 2 ? { __trellaneApiError: refusal } : {};
    };
    window.trellane = { api } as unknown as TrellaneBridge;
    await sendDecision('w1', 't1', { action: 'publish', revision: 1 }).catch(() => {});
    return sent;
  };
  expect(await decide({ title: 'Bake', priority: 'high' })).toEqual([1, 2]);
  expect(await decide({ title: 'Burn', priority: 'low' })).toEqual([1]);
});
