import type { HostingProvider } from '../../shared/cloud/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';

type Asked = Pick<Services, 'database'> & { parts: { hosting: string } };

export async function isOfProvider(
  { database, parts }: Asked,
  ...providers: readonly HostingProvider[]
) {
  const hosting = await database
    .selectFrom('hostings')
    .select('provider')
    .where('id', '=', parts.hosting)
    .executeTakeFirstOrThrow();
  return providers.includes(hosting.provider);
}

export async function demandProvider(asked: Asked, ...providers: readonly HostingProvider[]) {
  if (!(await isOfProvider(asked, ...providers)))
    throw new Refusal(409, 'This hosting belongs to another provider.');
}
