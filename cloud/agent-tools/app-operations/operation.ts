import type { z } from 'zod';
import type { User } from '../../../shared/cloud/index.ts';
import type { Services } from '../../http/route.ts';
import type { Access, AgentsPlace, Touched } from '../../rights/index.ts';

/** For whom an agent asks, and where. */
export interface AgentRequest extends AgentsPlace {
  services: Services;
  user: User;
  access: Access;
  requestId: string;
  /** The agent's conversation. */
  chatId: string;
  /** The person's message that it answers. */
  incidentId: string;
}

/** One thing that an agent may have the app do. */
export interface AppOperation<Input extends z.ZodType = z.ZodType> {
  description: string;
  /** The target and the data, as the agent sends them. */
  input: Input;
  /** The person is asked before an agent touches another website or server than its conversation’s. */
  touches(asked: AgentRequest, input: z.output<Input>): Touched | Promise<Touched>;
  /** Done anew each time it is asked for; anything else is done once for each request id. */
  reads?: boolean;
  /** It keeps its own record of each request id, and its work answers an `Outcome`: what has become of it so far. */
  waitsForPerson?: boolean;
  /** Refuses whoever may not do this, and answers the work itself. */
  prepare(asked: AgentRequest, input: z.output<Input>): Promise<() => Promise<unknown>>;
}

export const appOperation = <Input extends z.ZodType>(definition: AppOperation<Input>) =>
  definition as unknown as AppOperation;
