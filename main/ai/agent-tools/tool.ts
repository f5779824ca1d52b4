import { z } from 'zod';
import type { JsonObject } from '../../../shared/parsed.ts';
import type { ToolDefinition } from '../tool-group/index.ts';

/** One tool, with what it does. A `SafeToolError` tells the agent what it can put right. */
export interface Tool {
  definition: ToolDefinition;
  run(args: JsonObject): unknown;
}

export const defined = (
  name: string,
  description: string,
  input: z.ZodObject = z.strictObject({}),
): ToolDefinition => ({
  name,
  description,
  inputSchema: { required: [], ...z.toJSONSchema(input, { io: 'input' }) },
});
