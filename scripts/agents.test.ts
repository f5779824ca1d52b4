import { expect, test } from 'vitest';
import { measure } from './bench/agents.ts';

test.each(await measure())('there are few $name', ({ name, ratio, limit }) =>
  expect(ratio, `There are ${ratio} ${name}, of at most ${limit}.`).toBeLessThanOrEqual(limit),
);
