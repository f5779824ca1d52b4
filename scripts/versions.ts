import { z } from 'zod';
import * as cloud from '../shared/cloud/index.ts';

/** As `z.toJSONSchema` writes it. */
export interface Form {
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
  propertyNames?: Form;
  items?: Form | false;
  prefixItems?: Form[];
}

/** What a version sends with each request of the cloud service, and the answer that it gives or expects. */
export type Requests = Record<string, { query: Form; body: Form; answer: Form }>;

const PARTS = ['query', 'body'] as const;

/** Without these an app does no work at all, and nobody is there to read what an older service refuses. */
const UNATTENDED = [cloud.attemptRequests.claim, cloud.attemptRequests.fail].map(nameOf);

export function presentRequests(): Requests {
  const requests: Requests = {};
  const formOf = (schema: z.ZodType) =>
    z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }) as Form;
  for (const family of Object.values(cloud)) {
    if (typeof family !== 'object' || family === null) continue;
    for (const row of Object.values(family) as Partial<cloud.CloudRequest>[]) {
      const { method, path, query, body, answer } = row ?? {};
      if (!method || !path || !query || !body || !answer) continue;
      const parts = { query: formOf(query), body: formOf(body), answer: formOf(answer) };
      requests[nameOf({ method, path })] = parts;
    }
  }
  return requests;
}

function nameOf({ method, path }: Pick<cloud.CloudRequest, 'method' | 'path'>) {
  return `${method} ${path}`;
}

/**
 * What an app and a service would not understand of each other. Both read past fields that they do not know, and a service
 * that is older `mayRefuse` what is new by itself: requests, words and sizes. It never may where nobody is there.
 */
export const misunderstood = (app: Requests, service: Requests, mayRefuse = false): string[] =>
  Object.entries(app).flatMap(([name, own]) => {
    const there = service[name];
    if (!there) return mayRefuse ? [] : [`${name} is gone`];
    const isAttended = !UNATTENDED.includes(name);
    return [
      ...PARTS.flatMap((part) =>
        misfits(there[part], own[part], {
          at: `${name} ${part}`,
          mayRefuse: mayRefuse && isAttended,
        }),
      ),
      ...misfits(own.answer, there.answer, { at: name }),
    ];
  });

interface Place {
  at: string;
  /** The whole forms of which these are parts. */
  read?: Form;
  sent?: Form;
  mayRefuse?: boolean;
  /** The app leaves out whatever has a word that it doesn't know. */
  mayGrow?: boolean;
  depth?: number;
}

/** Deeper than any answer; forms that hold themselves go on for ever. */
const DEEPEST = 20;

function misfits(written: Form, given: Form, place: Place): string[] {
  const { at, mayRefuse = false, depth = 0 } = place;
  const whole = { read: place.read ?? written, sent: place.sent ?? given };
  const read = resolved(written, whole.read);
  const sent = resolved(given, whole.sent);
  if (depth > DEEPEST || JSON.stringify(read) === JSON.stringify(sent)) return [];
  const mayGrow = Boolean(place.mayGrow || read.mayGrow || read.isSeparate);
  const within = (one: Form, other: Form, name = '') =>
    misfits(one, other, {
      ...{ ...place, ...whole, mayGrow },
      at: name ? `${at} ${name}` : at,
      depth: depth + 1,
    });
  const oneOf = (each: string[][]) =>
    each.some((problems) => !problems.length) ? [] : (each[0] ?? []);

  const ways = sent.anyOf ?? sent.oneOf;
  if (ways) {
    const each = ways.map((way) => within(read, way));
    return mayRefuse ? oneOf(each) : each.flat();
  }
  const taken = read.anyOf ?? read.oneOf;
  if (taken) return oneOf(taken.map((way) => within(way, sent)));
  if (read.allOf) return read.allOf.flatMap((part) => within(part, sent));
  if (sent.allOf) return oneOf(sent.allOf.map((part) => within(read, part)));

  const values = valuesOf(read);
  if (values) {
    const possible = valuesOf(sent) ?? ['any other value'];
    const more = possible.filter((value) => !values.includes(value));
    return mayGrow || (mayRefuse && more.length < possible.length)
      ? []
      : more.map((value) => `${at} can be ${value}`);
  }
  const isWider = read.type && read.type !== sent.type;
  if (isWider && !(read.type === 'number' && sent.type === 'integer'))
    return [`${at} is no ${read.type} any more`];
  return [
    ...(mayRefuse ? [] : bounds(read, sent)).map((name) => `${at} has another ${name}`),
    ...fields(read, sent, within, at),
    ...items(read, sent, within),
  ];
}

type Within = (read: Form, sent: Form, name?: string) => string[];

function fields(read: Form, sent: Form, within: Within, at: string): string[] {
  const { properties = {}, required = [], additionalProperties } = read;
  const given = sent.properties ?? {};
  const missing = required.filter((name) => !sent.required?.includes(name));
  const others = Object.entries(given).filter(([name]) => !(name in properties));
  return [
    ...missing.map((name) => `${at} may lack ${name}`),
    ...Object.entries(properties).flatMap(([name, form]) =>
      given[name] && !missing.includes(name) ? within(form, given[name], name) : [],
    ),
    ...(typeof additionalProperties === 'object'
      ? [
          ...others.flatMap(([name, form]) => within(additionalProperties, form, name)),
          ...(typeof sent.additionalProperties === 'object'
            ? within(additionalProperties, sent.additionalProperties, '*')
            : []),
          ...(read.propertyNames && sent.propertyNames
            ? within(read.propertyNames, sent.propertyNames, 'names')
            : []),
        ]
      : []),
  ];
}

function items(read: Form, sent: Form, within: Within): string[] {
  const places = read.prefixItems?.flatMap((form, index) =>
    within(form, sent.prefixItems?.[index] ?? {}, `${index}`),
  );
  return [...(places ?? []), ...(read.items ? within(read.items, sent.items || {}, '[]') : [])];
}

const valuesOf = (form: Form) => form.enum ?? ('const' in form ? [form.const] : undefined);

/** Rules for texts, numbers and lists that have become wider, or others. */
function bounds(read: Form, sent: Form): string[] {
  const wider = (name: string, isWider: (before: number, after: number) => boolean) =>
    name in read && !(name in sent && !isWider(Number(read[name]), Number(sent[name])));
  return [
    ...['pattern', 'format'].filter((name) => name in read && read[name] !== sent[name]),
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
