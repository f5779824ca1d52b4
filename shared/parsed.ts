import type { z } from 'zod';

/** Parses a value that comes in from outside. */
export function parsed<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  let result: z.ZodSafeParseResult<Value>;
  try {
    result = schema.safeParse(value);
  } catch {
    // It is nested deeper than calls can be.
    throw new Error(NOT_VALID);
  }
  if (result.success) return result.data;
  throw new Error(faultOf(result.error));
}

const NOT_VALID = 'This request is not valid.';

/** What is wrong with a value, in one sentence: the schema's own, or one in place of the validator's report. */
export function faultOf({ issues }: Pick<z.ZodError, 'issues'>): string {
  const [issue] = issues;
  const sentence = issues.map(sentenceOf).find(Boolean);
  if (sentence) return sentence;
  const unknown = issue?.code === 'unrecognized_keys' ? issue.keys : [];
  const field = [...(issue?.path ?? []), ...unknown].join('.');
  return field ? `This request is not valid (${field}).` : NOT_VALID;
}

/** Somewhere in it, where the value could have had one of several forms. The validator's own messages have no full stop. */
function sentenceOf(issue: z.core.$ZodIssue): string | undefined {
  if (issue.message.endsWith('.')) return issue.message;
  if (issue.code !== 'invalid_union') return undefined;
  return issue.errors.flat().map(sentenceOf).find(Boolean);
}

/** The value of a JSON text, or nothing when it is none. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export type JsonObject = Record<string, unknown>;

export const isObject = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
