import { z } from 'zod';
import type { JsonObject } from '../../../shared/parsed.ts';
import type { ToolDefinition } from '../tool-group/index.ts';

/** One tool, with what it does. A `SafeToolError` tells the agent what it can put right. */
export interface Tool {
  definition: ToolDefinition;
  run(args: JsonObject): unknown;
}

/** The schema is made when an agent first sees the tool: for all of them together it would delay every start of the app. */
export function defined(
  name: string,
  description: string,
  input: z.ZodObject = z.strictObject({}),
): ToolDefinition {
  let schema: ToolDefinition['inputSchema'] | undefined;
  return {
    name,
    description,
    get inputSchema() {
      schema ??= { required: [], ...z.toJSONSchema(input, { io: 'input' }) };
      return schema;
    },
  };
}
