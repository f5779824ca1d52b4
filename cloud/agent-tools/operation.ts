import type { z } from 'zod';
import type { User } from '../../shared/cloud/index.ts';
import type { Row } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { type Access, type Touched, visibleSites } from '../rights/index.ts';

/** The conversation that an agent speaks from. With its website, or the whole workspace, that is its project. */
export interface AgentProject {
  services: Services;
  access: Access;
  user: User;
  chat: Pick<Row<'chats'>, 'id' | 'site_id' | 'hosting_id'>;
  /** The person's message that its reply answers. */
  incidentId: string;
  /** The questions to which the person has said yes. */
  permitted: readonly string[];
}

export interface Operation<Input extends z.ZodType = z.ZodType> {
  input: Input;
  /** The person is asked before an agent touches another website than its conversation’s. */
  touches(place: AgentProject, input: z.output<Input>): Touched | Promise<Touched>;
  run(place: AgentProject, input: z.output<Input>): Promise<unknown>;
}

export const operation = <Input extends z.ZodType>(definition: Operation<Input>) =>
  definition as unknown as Operation;

/** The conversation's website, or in General the one that the agent names, if any. */
export function projectSite({ chat }: AgentProject, named?: string): string | undefined {
  if (chat.site_id && named && named !== chat.site_id)
    throw new Refusal(403, 'Use this conversation’s website. Another one belongs to General.');
  return named ?? chat.site_id ?? undefined;
}

/** The websites of the project that the person sees, or the one of them that is meant. */
export async function projectSites(place: AgentProject, named?: string): Promise<string[]> {
  const wanted = projectSite(place, named);
  const seen = await visibleSites(place.services.database, place.access);
  return wanted ? seen.filter((id) => id === wanted) : seen;
}
