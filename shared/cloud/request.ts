import { z } from 'zod';

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** The form of every id that the service makes; callers may refuse any other. */
export const id = z
  .string()
  .regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/, 'Invalid id');
export const time = z.iso.datetime({ offset: true });

const word = z.string().regex(/^[a-z][a-z0-9-]{0,63}$/);

/** What may stand in the variable parts of a path, written "{org}" there. */
export const PATH_PARTS = {
  org: id,
  site: id,
  hosting: id,
  chat: id,
  message: id,
  image: id,
  run: id,
  channel: id,
  discovery: id,
  request: id,
  task: id,
  schedule: id,
  skill: id,
  operation: id,
  account: id,
  attempt: id,
  reference: id,
  grant: id,
  invitation: id,
  /** Comes from a link, which may have been written in capitals. */
  handoff: z.guid(),
  report: id,
  case: id,
  user: id,
  agent: word,
  key: word,
  provider: word,
  kind: z.enum(['context', 'skills']),
} as const;

type PartName = keyof typeof PATH_PARTS;
type PartsOf<Path extends string> = Path extends `${string}{${infer Name}}${infer Rest}`
  ? Name | PartsOf<Rest>
  : never;

/** One request of the cloud service, as the service answers it and its callers send it. */
export interface CloudRequest<
  Path extends string = string,
  Query extends z.ZodType = z.ZodType,
  Body extends z.ZodType = z.ZodType,
  Answer extends z.ZodType = z.ZodType,
> {
  method: Method;
  path: Path;
  query: Query;
  body: Body;
  answer: Answer;
  /** The largest body that is read, in bytes. */
  maxBytes: number;
}

/** In answers: a list of which an older app reads all entries that it knows. */
export const separate = <Entry extends z.ZodType>(list: z.ZodArray<Entry>) =>
  list.meta({ isSeparate: true });

/** In answers: what may get further values. An older app takes those for none. */
export const ifKnown = <Value extends z.ZodType>(value: Value) =>
  value.optional().catch(undefined).meta({ mayGrow: true });

/** Callers send either no body or an empty object when there is nothing to say. */
const nothing = z.object({}).optional();
/** Answers always hold a JSON body: callers read it before they look at the status. */
export const done = z.object({});

type Nothing = typeof nothing;

/** The code of a refusal: only later services have this request. */
export const UNKNOWN_REQUEST = 'unknown_request';

/** The code of a refusal: somebody else has changed it since it was read. */
export const CHANGED_ELSEWHERE = 'revision_conflict';

/** Declares a request. Its path names its variable parts: "/api/workspaces/{org}/chats". */
export function request<
  const Path extends string,
  Query extends z.ZodType = Nothing,
  Body extends z.ZodType = Nothing,
  Answer extends z.ZodType = typeof done,
>(
  method: Method,
  path: PartsOf<Path> extends PartName ? Path : never,
  schemas: { query?: Query; body?: Body; answer?: Answer; maxBytes?: number } = {},
): CloudRequest<Path, Query, Body, Answer> {
  return {
    method,
    path,
    query: schemas.query ?? (nothing as z.ZodType as Query),
    body: schemas.body ?? (nothing as z.ZodType as Body),
    answer: schemas.answer ?? (done as z.ZodType as Answer),
    maxBytes: schemas.maxBytes ?? 1024 * 1024,
  };
}

/** The same request for a caller that needs less of the answer, and must not fail for the rest of it. */
export const reading = <
  Path extends string,
  Query extends z.ZodType,
  Body extends z.ZodType,
  Answer extends z.ZodType,
>(
  row: CloudRequest<Path, Query, Body>,
  answer: Answer,
): CloudRequest<Path, Query, Body, Answer> => ({ ...row, answer });

/** The same request for a caller that takes the answer as it comes: to hand it on whole, or to be lenient with it. */
export const asSent = <Path extends string, Query extends z.ZodType, Body extends z.ZodType>(
  row: CloudRequest<Path, Query, Body>,
) => reading(row, z.unknown());

export type PathPartsOf<Row extends CloudRequest> = { [Name in PartsOf<Row['path']>]: string };
export type AnswerOf<Row extends CloudRequest> = z.output<Row['answer']>;

/** What a caller fills in: the variable parts of the path, the query and the body. */
export type InputOf<Row extends CloudRequest> = PathPartsOf<Row> &
  (Row['query'] extends Nothing ? unknown : { query: z.input<Row['query']> }) &
  (Row['body'] extends Nothing ? unknown : { body: z.input<Row['body']> });

/** The method, path and body to send: `filled(chatRequests.rename, { org, chat, body })`. A POST always has a body. */
export function filled<Row extends CloudRequest>(
  row: Row,
  input: InputOf<Row>,
): { method: Method; path: string; body?: unknown } {
  const {
    query,
    body = row.method === 'POST' ? {} : undefined,
    ...parts
  } = input as Record<string, unknown>;
  const path = row.path.replace(/\{(\w+)\}/g, (_, name) => encodeURIComponent(String(parts[name])));
  const fields = Object.entries(query ?? {}).filter(([, value]) => value !== undefined);
  const search = new URLSearchParams(fields.map(([name, value]) => [name, String(value)]));
  return {
    method: row.method,
    path: fields.length ? `${path}?${search}` : path,
    ...(body === undefined ? {} : { body }),
  };
}
