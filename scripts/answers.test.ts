/*
 * Tests the comparison of answers on two levels. The first test holds the present service against
 * the stored expectations of each release; the second alters one small form in one way at a time
 * and expects the exact sentences.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { type Answers, brokenAnswers, presentAnswers } from './answers.ts';

// People update the app when they like, and the service before that. So it answers every released app in a form that
// that one reads: `npm run package` keeps what each release expects.

const RELEASED = 'shared/cloud/released';
/**
 * Without the folder the list is empty, and the first test passes without comparing anything.
 */
const releases = existsSync(RELEASED) ? readdirSync(RELEASED) : [];

test('every released app reads the answers of the present service', () => {
  const present = presentAnswers();
  for (const release of releases) {
    const former: Answers = JSON.parse(readFileSync(join(RELEASED, release), 'utf8'));
    // The release stands on both sides so that a failure shows which one it concerns.
    expect({ release, broken: brokenAnswers(former, present) }).toEqual({ release, broken: [] });
  }
});

/**
 * Each field brings one kind of rule into play: a length, a set of words, an optional field, a
 * list, a union and free JSON.
 */
const former = z.object({
  id: z.string().max(5),
  state: z.enum(['on', 'off']),
  note: z.string().optional(),
  rows: z.array(z.object({ count: z.int() })),
  kind: z.union([z.object({ a: z.literal(1) }), z.null()]),
  any: z.json().optional(),
});
const { id, state, rows, kind } = former.shape;

// Each row holds the change, the form as now sent and the expected problems; an empty list means
// that older apps can still read it.
test.each<[string, z.ZodType, string[]]>([
  ['gains a field', former.extend({ more: z.string() }), []],
  ['leaves out what may be missing', z.object({ id, state, rows, kind }), []],
  ['says less', former.extend({ state: z.literal('on'), id: z.string().max(3) }), []],
  ['loses a field', former.omit({ id: true }), ['GET /x may lack id']],
  ['may lack a field', former.extend({ id: id.optional() }), ['GET /x may lack id']],
  ['has a new word', former.extend({ state: z.enum(['on', 'new']) }), ['GET /x state can be new']],
  ['has another type', former.extend({ id: z.number() }), ['GET /x id is no string any more']],
  ['has longer texts', former.extend({ id: z.string() }), ['GET /x id has another maxLength']],
  [
    'may hold nothing',
    former.extend({ rows: z.array(z.object({ count: z.int().nullable() })) }),
    ['GET /x rows [] count is no integer any more'],
  ],
  [
    'has another way',
    former.extend({ kind: z.union([kind, z.object({ a: z.literal(2) })]) }),
    ['GET /x kind a can be 2'],
  ],
])('an answer that %s is told from one that an older app reads', (_, now, broken) => {
  const answers = (form: z.ZodType) =>
    ({ 'GET /x': z.toJSONSchema(form, { io: 'input' }) }) as Answers;
  expect(brokenAnswers(answers(former), answers(now))).toEqual(broken);
  expect(brokenAnswers(answers(former), {})).toEqual(['GET /x is gone']);
});
