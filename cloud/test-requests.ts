import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { CloudRequest } from '../shared/cloud/index.ts';
import type { Place } from './test-rows.ts';

/** The row that a part of a path means, or a field, by its name. */
const TABLES: readonly [RegExp, string][] = [
  [/site|live/i, 'websites'],
  [/hosting/i, 'hostings'],
  [/chat/i, 'chats'],
  [/^message|incident/i, 'messages'],
  [/^image/i, 'message_images'],
  [/task/i, 'tasks'],
  [/skill/i, 'skills'],
  [/schedule/i, 'schedules'],
  [/^attempt/i, 'task_attempts'],
  [/^run/i, 'project_runs'],
  [/account/i, 'connector_accounts'],
  [/reference/i, 'figma_references'],
  [/server/i, 'hosting_servers'],
  [/invitation/i, 'invitations'],
  [/user|member/i, 'users'],
  [/^report/i, 'problem_reports'],
  [/handoff/i, 'registration_handoffs'],
  [/workspace/i, 'workspaces'],
  [/^(id|resourceId)$/, 'meant'],
];

/** What else has to fit. */
const WORDS: Record<string, string> = {
  agent: 'agent-seo-basics',
  agentId: 'agent-seo-basics',
  before: '999999',
  data: '',
  email: 'x@example.com',
  key: 'seo-basics-review-v1',
  kind: 'context',
  path: 'a.md',
  provider: 'google-analytics',
  q: 'websites',
  repository: 'a/b',
  sitePath: '/srv',
  timezone: 'UTC',
  url: 'https://example.com',
};

type Schema = z.core.JSONSchema.BaseSchema;
export const schemaOf = (type: z.ZodType) =>
  z.toJSONSchema(type, { io: 'input', unrepresentable: 'any' }) as Schema;

/** Something that fits the schema and names rows of the place; whole, or without what may be left out. */
export function sampleOf(schema: Schema, place: Place, isWhole: boolean, name = ''): unknown {
  const within = (inner: unknown, of = name) => sampleOf(inner as Schema, place, isWhole, of);
  const { type, anyOf, oneOf = anyOf, properties = {}, required = [], pattern = '' } = schema;
  if ('const' in schema) return schema.const;
  if (schema.enum) return schema.enum[0];
  if (oneOf) return within(oneOf.at(isWhole ? -1 : 0));
  if (type === 'object') {
    const wanted = Object.entries(properties).filter(([of]) => isWhole || required.includes(of));
    return Object.fromEntries(wanted.map(([of, inner]) => [of, within(inner, of)]));
  }
  if (type === 'array') return [within(schema.items, name.replace(/s$/, ''))];
  if (type === 'boolean') return isWhole;
  if (type === 'integer' || type === 'number')
    return Math.max(schema.minimum ?? 0, isWhole ? 1 : 0);
  if (type !== 'string') return null;
  if (schema.format === 'date-time') return new Date(Date.now() + 60_000).toISOString();
  const isId = schema.format === 'uuid' || pattern.startsWith('^[0-9a-f]{8}-');
  if (isId || name === 'attempt') return idIn(place, name);
  if (name === 'repository' && place.ids.repository) return place.ids.repository;
  return WORDS[name] ?? 'x'.repeat(schema.minLength ?? 1);
}

function idIn({ ids, deviceId }: Place, name: string) {
  if (name === 'deviceId') return deviceId;
  const [, table = ''] = TABLES.find(([named]) => named.test(name)) ?? [];
  return ids[table] ?? randomUUID();
}

interface Places {
  own: Place;
  other: Place;
}

/** What somebody sends with a request: their own ids, another's in what goes along with the path, and another's in all. */
export function inputsOf(row: CloudRequest, { own, other }: Places) {
  const input = inputFor(row, own);
  return [
    input(own, own, false),
    input(own, own, true),
    input(own, other, true),
    input(other, other, false),
  ];
}

/** The same with their own ids but for one, for each of another's that has a place there. */
export function inputsWithOne(row: CloudRequest, { own, other }: Places): object[] {
  const input = inputFor(row, own);
  const others = new Set(Object.values(other.ids));
  const exchanged = (mine: unknown, theirs: unknown): unknown[] =>
    Object(mine) === mine
      ? Object.entries(Object(mine)).flatMap(([key, value]) =>
          exchanged(value, Object(theirs)[key]).map((one) =>
            Array.isArray(mine) ? mine.with(Number(key), one) : { ...Object(mine), [key]: one },
          ),
        )
      : mine !== theirs && others.has(theirs as string)
        ? [theirs]
        : [];
  return [false, true].flatMap((isWhole) =>
    exchanged(input(own, own, isWhole), input(other, other, isWhole)).map(Object),
  );
}

function inputFor(row: CloudRequest, own: Place) {
  const parts = [...row.path.matchAll(/\{(\w+)\}/g)].map(([, part = '']) => part);
  const [query, body] = [schemaOf(row.query), schemaOf(row.body)];
  return (path: Place, rest: Place, isWhole: boolean) => ({
    ...Object.fromEntries(parts.map((part) => [part, WORDS[part] ?? idIn(path, part)])),
    org: own.ids.workspaces,
    query: sampleOf(query, rest, isWhole),
    ...(row.method !== 'GET' && { body: sampleOf(body, rest, isWhole) }),
  });
}
