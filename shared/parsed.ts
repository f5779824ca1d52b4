import type { z } from 'zod';

/** Parses a value that comes in from outside; a refusal is one sentence, not the validator's report. */
export function parsed<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const [issue] = result.error.issues;
  const place = issue?.path.length ? ` (${issue.path.join('.')})` : '';
  throw new Error(`${issue?.message ?? 'Invalid value'}${place}`);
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
