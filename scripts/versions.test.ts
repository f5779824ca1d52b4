import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { actionRequests, attemptRequests } from '../shared/cloud/index.ts';
import { type CloudRequest, ifKnown, separate } from '../shared/cloud/request.ts';
import { type Form, misunderstood, presentRequests, type Requests } from './versions.ts';

// People update the app when they like, and some before their service. So every released app works with the present
// service, and the present app with every released service: `npm run package` keeps what each release says and reads.

const RELEASED = 'shared/cloud/released';
const releases = existsSync(RELEASED) ? readdirSync(RELEASED) : [];

test('apps and services of all released versions understand the present ones', () => {
  const present = presentRequests();
  for (const release of releases) {
    const former: Requests = JSON.parse(readFileSync(join(RELEASED, release), 'utf8'));
    const lost = [...misunderstood(former, present), ...misunderstood(present, former, true)];
    expect({ release, lost }).toEqual({ release, lost: [] });
  }
});

const formOf = (form: z.ZodType) => z.toJSONSchema(form, { io: 'input' }) as Form;
const nothing = formOf(z.object({}).optional());
const answering = (form: z.ZodType): Requests => ({
  'GET /x': { query: nothing, body: nothing, answer: formOf(form) },
});
const taking = (form: z.ZodType): Requests => ({
  'POST /x': { query: nothing, body: formOf(form), answer: nothing },
});

const former = z.object({
  id: z.string().max(5),
  state: z.enum(['on', 'off']),
  note: z.string().optional(),
  rows: z.array(z.object({ count: z.int() })),
  kind: z.union([z.object({ a: z.literal(1) }), z.null()]),
  any: z.json().optional(),
  reason: ifKnown(z.enum(['busy'])),
  things: separate(z.array(z.object({ kind: z.enum(['shop']), name: z.string() }))),
});
const { id, state, rows, kind, things } = former.shape;

test.each<[string, z.ZodType, string[]]>([
  ['gains a field', former.extend({ more: z.string() }), []],
  ['leaves out what may be missing', z.object({ id, state, rows, kind, things }), []],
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
    'has new words where older apps leave those out',
    former.extend({
      reason: ifKnown(z.enum(['busy', 'gone'])),
      things: separate(z.array(z.object({ kind: z.enum(['shop', 'blog']), name: z.string() }))),
    }),
    [],
  ],
  [
    'lacks a field there',
    former.extend({ things: separate(z.array(z.object({ kind: z.enum(['shop']) }))) }),
    ['GET /x things [] may lack name'],
  ],
  [
    'has another way',
    former.extend({ kind: z.union([kind, z.object({ a: z.literal(2) })]) }),
    ['GET /x kind a can be 2'],
  ],
])('an answer that %s is told from one that an older app reads', (_, now, lost) => {
  expect(misunderstood(answering(former), answering(now))).toEqual(lost);
  expect(misunderstood(answering(former), {})).toEqual(['GET /x is gone']);
});

const sent = z.strictObject({
  name: z.string().max(5),
  kind: z.enum(['site', 'shop']),
  step: z.discriminatedUnion('action', [
    z.strictObject({ action: z.literal('begin'), resume: z.boolean() }),
    z.strictObject({ action: z.literal('end') }),
  ]),
});
const step = z.discriminatedUnion('action', [
  ...sent.shape.step.options,
  z.strictObject({ action: z.literal('wait'), until: z.string() }),
]);

test.each<[string, z.ZodType, byService: string[], byApp: string[]]>([
  ['may say more', sent.extend({ more: z.string().optional() }), [], []],
  ['has to say more', sent.extend({ more: z.string() }), ['POST /x body may lack more'], []],
  ['need not say all', sent.partial({ kind: true }), [], ['POST /x body may lack kind']],
  [
    'has a new word, longer texts and a new step',
    sent.extend({ kind: z.enum(['site', 'shop', 'app']), name: z.string(), step }),
    [],
    [],
  ],
  [
    'has other words',
    sent.extend({ kind: z.enum(['blog']) }),
    ['POST /x body kind can be site', 'POST /x body kind can be shop'],
    ['POST /x body kind can be blog'],
  ],
  [
    'has shorter texts',
    sent.extend({ name: z.string().max(3) }),
    ['POST /x body name has another maxLength'],
    [],
  ],
])(
  'a request that %s is told from one that both versions understand',
  (_, now, byService, byApp) => {
    expect(misunderstood(taking(sent), taking(now))).toEqual(byService);
    expect(misunderstood(taking(now), taking(sent), true)).toEqual(byApp);
    expect(misunderstood(taking(now), {}, true)).toEqual([]);
  },
);

const { claim, fail } = attemptRequests;
const ended = (words: [string, ...string[]]) => ({ ended: z.enum(words) });
const tools = (names: [string, ...string[]]) => ({
  models: z.partialRecord(z.enum(names), z.array(z.string())),
});

test.each<[string, CloudRequest, z.ZodRawShape, z.ZodRawShape, string[]]>([
  ['a claim', claim, ended(['plan']), ended(['plan', 'age']), ['ended can be age']],
  ['a failure', fail, ended(['plan']), ended(['plan', 'age']), ['ended can be age']],
  ['a claim', claim, tools(['one']), tools(['one', 'two']), ['models names can be two']],
  ['a decision', actionRequests.decide, ended(['plan']), ended(['plan', 'age']), []],
])(
  'a new word of %s is told where nobody would read that an older service refuses it',
  (_, { method, path }, before, now, lost) => {
    const name = `${method} ${path}`;
    const saying = (body: z.ZodRawShape): Requests => ({
      [name]: { query: nothing, body: formOf(z.strictObject(body)), answer: nothing },
    });
    const told = misunderstood(saying(now), saying(before), true);
    expect(told).toEqual(lost.map((word) => `${name} body ${word}`));
  },
);

test('an older service would take the claim and the failure of a newer app with another AI tool', () => {
  const present = presentRequests();
  const name = `${claim.method} ${claim.path}`;
  const newer = structuredClone(present);
  const { properties } = newer[name]?.body ?? {};
  for (const field of ['models', 'limits', 'ended']) {
    const known = properties?.[field]?.properties;
    Object.assign(known ?? {}, { 'third-ai': known?.codex });
  }
  expect(newer).not.toEqual(present);
  expect(misunderstood(newer, present, true)).toEqual([]);
});

test('an app reads the answers of a service that says less than the next one', () => {
  const now = former.extend({ more: z.string().optional() });
  expect(misunderstood(answering(now), answering(former), true)).toEqual([]);
  expect(misunderstood(answering(now.required()), answering(former), true)).toContain(
    'GET /x may lack more',
  );
});
