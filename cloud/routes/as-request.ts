import type { z } from 'zod';
import type { AnswerOf, CloudRequest, User } from '../../shared/cloud/index.ts';
import type { Route, Services } from '../http/route.ts';
import type { Access } from '../rights/index.ts';

interface Asking {
  services: Services;
  user: User;
  access: Access;
}

interface Sent<Row extends CloudRequest> {
  site?: string;
  hosting?: string;
  skill?: string;
  schedule?: string;
  agent?: string;
  query?: z.output<Row['query']>;
  body?: z.output<Row['body']>;
}

/**
 * What another request of the service would do for the person, under that request's own rule for who may. Refused at
 * once or not at all; the work itself begins when the answer is called.
 */
export async function asRequest<Row extends CloudRequest>(
  route: Route<Row>,
  { services, user, access }: Asking,
  { query, body, ...parts }: Sent<Row>,
): Promise<() => Promise<AnswerOf<Row>>> {
  const visit = {
    ...services,
    user,
    // What an agent has done for somebody counts as a change.
    method: 'POST' as const,
    byAgent: true,
    parts: { org: access.workspaceId, ...parts },
  };
  const admitted = await route.admit(visit);
  const answer = route.answer as (request: object) => Promise<AnswerOf<Row>>;
  return () => answer({ ...visit, ...admitted, query: query ?? {}, body });
}
