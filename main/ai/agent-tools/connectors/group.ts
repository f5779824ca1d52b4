import type { z } from 'zod';
import type { ToolDefinition, ToolGroup } from '../../tool-group/index.ts';
import type { AgentToolOptions } from '../options.ts';
import { currentPerson } from '../person.ts';
import { defined } from '../tool.ts';

interface ConnectorTool {
  definition: ToolDefinition;
  /** Fails on what the tool doesn't take, and answers the work. */
  prepare(args: unknown): () => Promise<unknown>;
}

export const connectorTool = <Input extends z.ZodObject>(
  name: string,
  description: string,
  input: Input,
  work: (args: z.output<Input>) => Promise<unknown>,
): ConnectorTool => ({
  definition: defined(name, description, input),
  prepare(args) {
    const parsed = input.parse(args);
    return () => work(parsed);
  },
});

/** Offers the tools as long as the reply's own person is signed in. `refuse` says what the agent reads of a failure. */
export const connectorGroup = (
  options: Pick<AgentToolOptions, 'api' | 'userId' | 'signal'>,
  tools: readonly ConnectorTool[],
  refuse: (error: unknown) => unknown,
): ToolGroup => ({
  definitions: tools.map(({ definition }) => definition),
  async call(name, args = {}) {
    const { signal } = options;
    signal.throwIfAborted();
    const tool = tools.find(({ definition }) => definition.name === name);
    if (!tool) throw new Error('Unknown connector tool.');
    const work = tool.prepare(args);
    await currentPerson(options);
    signal.throwIfAborted();
    try {
      const result = await work();
      signal.throwIfAborted();
      return result;
    } catch (error) {
      return refuse(error);
    }
  },
});
