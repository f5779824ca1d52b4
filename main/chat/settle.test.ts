/*
 * Checks that settleReply returns before calling the service when answers is null, as this service
 * rejects every call.
 */
import { expect, test } from 'vitest';
import { settleReply } from './settle.ts';

test('a reply that ended before it knew its question ends nothing', async () => {
  const service = () => Promise.reject(new Error('Asked for nothing'));
  const reply = { orgId: 'studio', chatId: 'soup', answers: null };
  await expect(settleReply(service, reply, false)).resolves.toBeUndefined();
});
