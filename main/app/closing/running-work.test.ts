import { expect, test } from 'vitest';
import { asksBeforeClosing } from './running-work.ts';

test.each([
  [[], [], false],
  [['tick'], ['tick'], false],
  [['tick', 'reply'], ['tick'], true],
])('with the runs %j, of which %j only look for work, closing asks: %s', (runs, polling, asks) => {
  expect(asksBeforeClosing(runs, new Set(polling))).toBe(asks);
});
