import { z } from 'zod';
import { DISCOVERY_OPERATIONS } from './discoveries.ts';
import { hostingCommand } from './hosting-command.ts';
import type { AppOperation } from './operation.ts';

export { type AgentRequest, type AppOperation, appOperation } from './operation.ts';
export { type Outcome, runAppOperation } from './run.ts';

export const SERVICE_OPERATIONS: Readonly<Record<string, AppOperation>> = {
  'hosting.server.execute': hostingCommand,
  ...DISCOVERY_OPERATIONS,
};

export const operationCatalog = (operations: Readonly<Record<string, AppOperation>>) =>
  Object.entries(operations).map(([name, { description, input }]) => ({
    name,
    description,
    input: z.toJSONSchema(input, { io: 'input' }) as Record<string, z.core.util.JSONType>,
  }));
