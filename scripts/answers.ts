/*
 * Compares the answers that an app was built to read with those that the service now gives. Both
 * sides are JSON schemas under keys such as 'GET /x'; misfits walks each pair together, resolving
 * references and going down into fields and list entries, and gathers a sentence for each problem.
 * An empty list means that everything still fits. The comparison has a direction: the present form
 * may promise more than the former one, but not less.
 */
import { z } from 'zod';
import * as cloud from '../shared/cloud/index.ts';

/** As `z.toJSONSchema` writes it. */
interface Form {
  [key: string]: unknown;
  $ref?: string;
  $defs?: Record<string, Form>;
  type?: string;
  enum?: unknown[];
  const?: unknown;
  anyOf?: Form[];
  oneOf?: Form[];
  allOf?: Form[];
  properties?: Record<string, Form>;
  required?: string[];
  additionalProperties?: boolean | Form;
  items?: Form | false;
  prefixItems?: Form[];
}

/** What the app expects as the answer of each request of the cloud service. */
export type Answers = Record<string, Form>;

/**
 * Exports that are not objects, and rows lacking a method, path or answer, are passed over. What
 * JSON Schema cannot express becomes a form without rules instead of throwing.
 */
export function presentAnswers(): Answers {
  const answers: Answers = {};
  for (const family of Object.values(cloud)) {
    if (typeof family !== 'object' || family === null) continue;
    for (const row of Object.values(family) as Partial<cloud.CloudRequest>[]) {
      if (!row?.method || !row.path || !row.answer) continue;
      const form = z.toJSONSchema(row.answer, { io: 'input', unrepresentable: 'any' });
      answers[`${row.method} ${row.path}`] = form as Form;
    }
  }
  return answers;
}

/** Where an app that expects the former answers could not read the present ones. It reads past fields that it does not know. */
export function brokenAnswers(former: Answers, present: Answers): string[] {
  return Object.entries(former).flatMap(([name, form]) => {
    const now = present[name];
    return now ? misfits(form, now, { at: name, former: form, now }) : [`${name} is gone`];
  });
}

/**
 * Both whole forms travel along, since a reference deep inside is looked up from the root of its
 * own side.
 */
interface Place {
  at: string;
  former: Form;
  now: Form;
  depth?: number;
}

/** Deeper than any answer; forms that hold themselves go on for ever. */
const DEEPEST = 20;

function misfits(written: Form, sent: Form, place: Place): string[] {
  const { at, depth = 0 } = place;
  const former = resolved(written, place.former);
  const now = resolved(sent, place.now);
  // Equal forms end the walk early; past the depth limit a pair counts as fitting, which ends
  // recursive forms.
  if (depth > DEEPEST || JSON.stringify(former) === JSON.stringify(now)) return [];
  const within = (one: Form, other: Form, name = '') =>
    misfits(one, other, { ...place, at: name ? `${at} ${name}` : at, depth: depth + 1 });

  // Comes before the former's union: the service may send any of its ways, so each must fit by
  // itself, while the app needs just one way that takes it.
  const ways = now.anyOf ?? now.oneOf;
  if (ways) return ways.flatMap((way) => within(former, way));
  const taken = former.anyOf ?? former.oneOf;
  if (taken) {
    // If no way fits, only the problems of the first are told. Former a = 1 or null, now also a =
    // 2: the new way fits neither, and the result is 'a can be 2'.
    const each = taken.map((way) => within(way, now));
    return each.some((problems) => !problems.length) ? [] : (each[0] ?? []);
  }
  if (former.allOf) return former.allOf.flatMap((part) => within(part, now));
  if (now.allOf) {
    // A value sent satisfies all parts at once, so one part that fits is enough.
    const each = now.allOf.map((part) => within(former, part));
    return each.some((problems) => !problems.length) ? [] : (each[0] ?? []);
  }

  // Former on and off, now on and new, gives 'new'; fewer words give nothing. A present form
  // without listed values counts as 'any other value'.
  const values = valuesOf(former);
  if (values) {
    const more = valuesOf(now)?.filter((value) => !values.includes(value)) ?? ['any other value'];
    return more.map((value) => `${at} can be ${value}`);
  }
  // An integer can be read where a number was expected, but not the other way round. A former form
  // without a type takes any.
  const isWider = former.type && former.type !== now.type;
  if (isWider && !(former.type === 'number' && now.type === 'integer'))
    return [`${at} is no ${former.type} any more`];
  return [
    ...bounds(former, now).map((name) => `${at} has another ${name}`),
    ...fields(former, now, within, at),
    ...items(former, now, within),
  ];
}

type Within = (former: Form, now: Form, name?: string) => string[];

function fields(former: Form, now: Form, within: Within, at: string): string[] {
  const { properties = {}, required = [], additionalProperties } = former;
  const sent = now.properties ?? {};
  // Only fields that the former app requires can be missing. One that has become optional is
  // reported here and not compared again below.
  const missing = required.filter((name) => !now.required?.includes(name));
  const others = Object.entries(sent).filter(([name]) => !(name in properties));
  return [
    ...missing.map((name) => `${at} may lack ${name}`),
    ...Object.entries(properties).flatMap(([name, form]) =>
      sent[name] && !missing.includes(name) ? within(form, sent[name], name) : [],
    ),
    ...(typeof additionalProperties === 'object'
      ? [
          ...others.flatMap(([name, form]) => within(additionalProperties, form, name)),
          ...(typeof now.additionalProperties === 'object'
            ? within(additionalProperties, now.additionalProperties, '*')
            : []),
        ]
      : []),
  ];
}

function items(former: Form, now: Form, within: Within): string[] {
  const places = former.prefixItems?.flatMap((form, index) =>
    within(form, now.prefixItems?.[index] ?? {}, `${index}`),
  );
  return [...(places ?? []), ...(former.items ? within(former.items, now.items || {}, '[]') : [])];
}

/**
 * Tests for the key and not the value, so that a constant null or false counts too.
 */
const valuesOf = (form: Form) => form.enum ?? ('const' in form ? [form.const] : undefined);

/** Rules for texts, numbers and lists that have become wider, or others. */
function bounds(former: Form, now: Form): string[] {
  // A limit that is gone counts as wider. With maxLength 5 before, 3 passes, while 8 or none is
  // reported.
  const wider = (name: string, isWider: (before: number, after: number) => boolean) =>
    name in former && !(name in now && !isWider(Number(former[name]), Number(now[name])));
  return [
    ...['pattern', 'format'].filter((name) => name in former && former[name] !== now[name]),
    ...['maxLength', 'maximum', 'exclusiveMaximum', 'maxItems'].filter((name) =>
      wider(name, (before, after) => after > before),
    ),
    ...['minLength', 'minimum', 'exclusiveMinimum', 'minItems'].filter((name) =>
      wider(name, (before, after) => after < before),
    ),
  ];
}

function resolved(form: Form, whole: Form): Form {
  if (!form.$ref) return form;
  if (form.$ref === '#') return whole;
  return whole.$defs?.[form.$ref.replace('#/$defs/', '')] ?? {};
}
