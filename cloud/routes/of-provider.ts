import { type HostingFamily, providerOf } from '../../shared/hosting-providers.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';

type HostingRequest = Pick<Services, 'database'> & { parts: { hosting: string } };

export async function isOfProvider({ database, parts }: HostingRequest, family: HostingFamily) {
  const { provider } = await database
    .selectFrom('hostings')
    .select('provider')
    .where('id', '=', parts.hosting)
    .executeTakeFirstOrThrow();
  return providerOf(provider).family === family;
}

export async function demandProvider(asked: HostingRequest, family: HostingFamily) {
  if (!(await isOfProvider(asked, family)))
    throw new Refusal(409, 'This hosting belongs to another provider.');
}
