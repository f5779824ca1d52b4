import { z } from 'zod';
import type { ToolDefinition } from '../../tool-group/index.ts';
import type { AgentToolOptions } from '../options.ts';
import { defined } from '../tool.ts';
import type { Reached } from '../with-permission.ts';

/**
 * Where a call works, if that may be elsewhere than at the conversation's own website: the person is asked before.
 * Nothing for what only reads what is saved, and for what the service looks at itself.
 */
type Reaches<Input> = (input: Input, options: AgentToolOptions) => Reached | undefined;
export const NOWHERE = () => undefined;

/** A tool that works with the app itself, for the signed-in person. */
export interface AppTool {
  definition: ToolDefinition;
  input: z.ZodObject;
  reaches: Reaches<unknown>;
  run(options: AgentToolOptions, input: unknown): unknown;
}

export const appTool = <Input extends z.ZodObject>(
  name: string,
  description: string,
  input: Input,
  reaches: Reaches<z.output<Input>>,
  run: (options: AgentToolOptions, input: z.output<Input>) => unknown,
): AppTool => ({
  definition: defined(name, description, 'workspaceId' in input.shape ? withOwn(input) : input),
  input,
  reaches: reaches as AppTool['reaches'],
  run: run as AppTool['run'],
});

const otherWorkspace = z.string().optional().describe('Only where it is not this conversation’s.');
const withOwn = (input: z.ZodObject) => input.extend({ workspaceId: otherWorkspace });
