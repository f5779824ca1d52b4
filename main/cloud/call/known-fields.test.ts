/*
 * Checks that fields unknown to a form are left out of an answer, and that an answer wrong in any
 * other way stays refused. The form nests strict objects in a list and in a union, where unknown
 * fields are reported differently.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { readKnown } from './known-fields.ts';

const form = z.object({
  route: z.strictObject({ mode: z.string(), steps: z.array(z.strictObject({ id: z.int() })) }),
  grant: z.union([z.strictObject({ reuse: z.literal(true) }), z.strictObject({ id: z.int() })]),
});
const route = { mode: 'staging', steps: [{ id: 1 }, { id: 2 }] };
const whole = { route, grant: { id: 3 } };

test.each([
  ['as it was', whole],
  [
    'in strict forms',
    { ...whole, route: { ...route, by: 'Ann', steps: [{ id: 1, at: 9 }, { id: 2 }] } },
  ],
  ['in one of several forms', { ...whole, grant: { id: 3, until: 'May' } }],
])('an answer that says more %s is read as far as it is known', (_, answer) => {
  const sent = JSON.stringify(answer);
  expect(readKnown(form, answer).data).toEqual(whole);
  // Fields are deleted from a clone, so the caller's own answer must keep them.
  expect(JSON.stringify(answer)).toBe(sent);
});

test.each([
  ['lacks something', { ...whole, route: { mode: 'staging', by: 'Ann' } }],
  ['fits none of several forms', { ...whole, grant: { until: 'May' } }],
])('an answer that %s stays refused', (_, answer) => {
  expect(readKnown(form, answer).success).toBe(false);
});
