/*
 * Turns each ratio above its limit into a sentence, so that a failure names the figures; a ratio
 * equal to its limit passes.
 */
import { expect, test } from 'vitest';
import { measure } from './bench/agents.ts';

test('agents read and write no more than they did for the work that they do most', async () => {
  const grown = (await measure()).filter(({ ratio, limit }) => ratio > limit);
  expect(
    grown.map(
      ({ name, ratio, limit }) => `There are ${ratio} ${name}, where at most ${limit} shall be.`,
    ),
  ).toEqual([]);
});
