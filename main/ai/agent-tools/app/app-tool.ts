import type { z } from 'zod';
import type { ToolDefinition } from '../../tool-group/index.ts';
import type { AgentToolOptions } from '../options.ts';
import { defined } from '../tool.ts';

/** A tool that works with the app itself, for the signed-in person. */
export interface AppTool {
  definition: ToolDefinition;
  input: z.ZodObject;
  run(options: AgentToolOptions, input: unknown): unknown;
}

export const appTool = <Input extends z.ZodObject>(
  name: string,
  description: string,
  input: Input,
  run: (options: AgentToolOptions, input: z.output<Input>) => unknown,
): AppTool => ({
  definition: defined(name, description, input),
  input,
  run: run as AppTool['run'],
});
