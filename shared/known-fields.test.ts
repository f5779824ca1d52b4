/*
 * Checks `readKnown` from both sides: surplus fields are dropped until the form fits, yet whatever
 * is missing, or belongs to another way, still gets a refusal. The last tests turn to lists, where
 * a single entry may be dropped, and to free content.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { separate } from './cloud/index.ts';
import { readKnown } from './known-fields.ts';

/**
 * Strict objects matter here: plain ones would drop unknown fields by themselves, and the first
 * parse would already succeed.
 */
const form = z.strictObject({
  route: z.strictObject({ mode: z.string(), steps: z.array(z.strictObject({ id: z.int() })) }),
  grant: z.union([
    z.strictObject({ reuse: z.literal(true) }),
    z.strictObject({ id: z.union([z.string(), z.int()]).transform(Number) }),
  ]),
  act: z.discriminatedUnion('kind', [
    z.strictObject({ kind: z.literal('open') }),
    z.strictObject({ kind: z.literal('close'), force: z.boolean() }),
  ]),
  agents: z.record(z.string(), z.json()).optional(),
  report: z.unknown(),
});
const route = { mode: 'staging', steps: [{ id: 1 }, { id: 2 }] };
const whole = { route, grant: { id: 3 }, act: { kind: 'open' }, report: { anything: [{ at: 9 }] } };

test.each([
  ['as it was', whole],
  [
    'in each part',
    {
      ...whole,
      by: 1,
      route: { ...route, by: 'Ann', steps: [{ id: 1, at: { x: 9 } }, { id: 2 }] },
    },
  ],
  ['in one of several ways', { ...whole, grant: { id: 3, until: 'May' } }],
  ['in the way that it names', { ...whole, act: { kind: 'open', slowly: true } }],
])('what says more %s is read as far as it is known', (_, sent) => {
  const before = JSON.stringify(sent);
  expect(readKnown(form, sent).data).toEqual(whole);
  expect(JSON.stringify(sent)).toBe(before);
});

test.each([
  ['lacks something', { ...whole, route: { mode: 'staging', by: 'Ann' } }],
  ['fits none of several ways', { ...whole, grant: { until: 'May' } }],
  ['mixes two ways', { ...whole, grant: { id: 3, reuse: true } }],
  ['says what belongs to another way', { ...whole, act: { kind: 'open', force: true } }],
])('what %s stays refused, also where it says more', (_, sent) => {
  // The surplus `more` is dropped first, so the refusal comes from the rest. With `id` and `reuse`
  // both fields are known to some way of `grant`, so neither is dropped.
  expect(readKnown(form, { ...sent, more: 1 }).success).toBe(false);
});

test('an entry that can’t be read takes no others along, where each stands for itself', () => {
  const kind = z.enum(['figma', 'clarity']);
  const entries = z.array(z.object({ kind, uses: z.array(z.object({ kind })).optional() }));
  const lists = z.object({ own: separate(entries.max(3)), files: entries });
  const [figma, clarity, later] = [{ kind: 'figma' }, { kind: 'clarity' }, { kind: 'later' }];
  const deep = { kind: 'figma', uses: [clarity, later] };
  // In `deep` the fault lies at `own/1/uses/1/kind`, but the entry `own/1` goes as a whole.
  const own = [later, figma, deep, clarity];
  expect(readKnown(lists, { own: own.slice(1), files: [figma] }).data).toEqual({
    own: [figma, clarity],
    files: [figma],
  });
  expect(readKnown(lists, { own: [figma], files: [figma, later] }).success).toBe(false);
  // Four entries exceed three, a fault of the list itself, so no entry can be dropped for it.
  expect(readKnown(lists, { own, files: [] }).success).toBe(false);
  // Without its only entry the list would be empty, so it is kept as sent and fails again.
  expect(readKnown(lists, { own: [later], files: [] }).success).toBe(false);
});

test('what may be anything is kept whole beside fields that are left out', () => {
  const agents = { seo: { depth: [{ any: null }] } };
  expect(readKnown(form, { ...whole, agents, more: 1 }).data).toEqual({ ...whole, agents });
});
