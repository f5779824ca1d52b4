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
  /** One entry that can't be read takes no others along. */
  isSeparate?: boolean;
}
type Definitions = Record<string, Form>;

/**
 * Reads what an app or a service of another version has sent: fields that this one doesn't know are left out of it, and so
 * is an entry of a list of `separate` ones that it can't read. What another way of the same form has is known, and stays
 * refused where it doesn't belong.
 */
export function readKnown<Schema extends z.ZodType>(schema: Schema, sent: unknown) {
  const whole = schema.safeParse(sent);
  if (whole.success) return whole;
  const { $defs = {}, ...form } = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
  const definitions = $defs as Definitions;
  const understood = known(sent, [form as Form], definitions);
  const read = schema.safeParse(understood);
  const unread = read.error?.issues.map(({ path }) => entryOn(path, form as Form, definitions));
  if (!unread?.every((entry) => entry !== undefined)) return read;
  return schema.safeParse(without(understood, new Set(unread)));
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

/** The entry of a list of separate ones in which a fault lies. */
function entryOn(path: readonly PropertyKey[], form: Form, definitions: Definitions) {
  let forms = [form];
  for (const [depth, name] of path.entries()) {
    const ways = forms.flatMap((one) => waysOf(one, definitions));
    if (ways.some(({ isSeparate }) => isSeparate)) return path.slice(0, depth + 1).join('/');
    forms = ways.flatMap((way) => way.items ?? inField(way, String(name)));
  }
  return undefined;
}

function without(sent: unknown, entries: ReadonlySet<string>, path = ''): unknown {
  const isLeft = (name: string | number) => !entries.has(`${path}${name}`);
  const inside = (value: unknown, name: string | number) =>
    without(value, entries, `${path}${name}/`);
  if (Array.isArray(sent)) {
    const left = sent.map(inside).filter((_, index) => isLeft(index));
    // Without any, it would say that there is nothing.
    return left.length ? left : sent;
  }
  if (!isObject(sent)) return sent;
  return Object.fromEntries(
    Object.entries(sent).map(([name, value]) => [name, inside(value, name)]),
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
