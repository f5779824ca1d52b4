/*
 * Checks that work which ends during a pending check of the right doesn't win: the work resolves
 * at once, the refusal follows 20 milliseconds later, and the refusal is what the caller gets.
 */
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { whileAdmitted } from './admitted.ts';

test('work that ends while the right to go on is being refused has failed', async () => {
  const asked = new AbortController();
  const admit = async () => {
    asked.abort();
    await pause(20);
    throw new Error('Access was withdrawn.');
  };
  const work = whileAdmitted(admit, new AbortController().signal, () =>
    once(asked.signal, 'abort'),
  );
  await expect(work).rejects.toThrow('Access was withdrawn.');
});
