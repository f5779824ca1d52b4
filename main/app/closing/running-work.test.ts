import { expect, test } from 'vitest';
import { asksBeforeClosing } from './running-work.ts';

test.each([
  [[], [], 0, false],
  [[], [], 1, true],
  [['tick'], ['tick'], 0, false],
  [['tick', 'reply'], ['tick'], 0, true],
])(
  'with the runs %j, of which %j only look for work, and %i left in the background, closing asks: %s',
  (runs, polling, background, asks) => {
    expect(asksBeforeClosing(runs, new Set(polling), background)).toBe(asks);
  },
);
