import { expect, test } from 'vitest';
import { repliesAtWork } from './running-work.ts';

test.each([
  [[], [], 0, 0],
  [[], [], 1, 1],
  [['tick'], ['tick'], 0, 0],
  [['tick', 'reply'], ['tick'], 1, 2],
])(
  'with the runs %j, of which %j only look for work, and %i left in the background, %i are at work',
  (runs, polling, background, count) => {
    const state = { runs: new Set(runs), pollingRuns: new Set(polling) };
    expect(repliesAtWork(state, background)).toBe(count);
  },
);
