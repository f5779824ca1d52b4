import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { localWordPressRequest } from './page.ts';

test('a page that is asked for after its work was stopped ends nothing but that question', async () => {
  const stopped = AbortSignal.abort(new Error('Stopped'));
  const page = localWordPressRequest(9, '/', 'shop.local', '', stopped);
  await expect(page).rejects.toThrow('Stopped');
  await pause(50);
});
