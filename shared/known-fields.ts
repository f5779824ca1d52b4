import { z } from 'zod';
import { isObject } from './parsed.ts';

/** What `z.toJSONSchema` tells of the fields of a form. */
interface Form {
  type?: string;
  $ref?: string;
  anyOf?: Form[];
  oneOf?: Form[];
  allOf?: Form[];
  properties?: Record<string, Form>;
  additionalProperties?: boolean | Form;
  items?: Form;
}
type Definitions = Record<string, Form>;

/**
 * Reads what an app or a service of another version has sent: fields that this one doesn't know are left out of it. What
 * another way of the same form has is known, and stays refused where it doesn't belong.
 */
export function readKnown<Schema extends z.ZodType>(schema: Schema, sent: unknown) {
  const read = schema.safeParse(sent);
  if (read.success) return read;
  const { $defs = {}, ...form } = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
  return schema.safeParse(known(sent, [form as Form], $defs as Definitions));
}

/** The same where nothing goes on without it. */
export function parseKnown<Schema extends z.ZodType>(schema: Schema, sent: unknown) {
  const { data, error } = readKnown(schema, sent);
  if (error) throw error;
  return data as z.output<Schema>;
}

function known(sent: unknown, forms: Form[], definitions: Definitions): unknown {
  const ways = forms.flatMap((form) => waysOf(form, definitions));
  const isAnything = !ways.length || ways.some(({ type }) => type === undefined);
  if (isAnything || typeof sent !== 'object' || sent === null) return sent;
  if (Array.isArray(sent)) {
    const items = ways.flatMap(({ items }) => items ?? []);
    return sent.map((item) => known(item, items, definitions));
  }
  return Object.fromEntries(
    Object.entries(sent)
      .map(([name, value]) => ({ name, value, inside: ways.flatMap((way) => inField(way, name)) }))
      .filter(({ inside }) => inside.length)
      .map(({ name, value, inside }) => [name, known(value, inside, definitions)]),
  );
}

/** A form that is a choice of several, or stands elsewhere, as those that it can be. */
function waysOf(form: Form, definitions: Definitions): Form[] {
  const { $ref, anyOf, oneOf, allOf } = form;
  const named = $ref && definitions[$ref.replace('#/$defs/', '')];
  const ways = named ? [named] : (anyOf ?? oneOf ?? allOf);
  return ways ? ways.flatMap((way) => waysOf(way, definitions)) : [form];
}

function inField({ properties = {}, additionalProperties: others }: Form, name: string): Form[] {
  const own = Object.hasOwn(properties, name) ? properties[name] : undefined;
  return own ? [own] : isObject(others) ? [others] : [];
}
