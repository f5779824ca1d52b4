import type { HostingProvider } from '../../shared/cloud/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';

type Asked = Pick<Services, 'database'> & { parts: { hosting: string } };

export async function isOfProvider({ database, parts }: Asked, provider: HostingProvider) {
  const hosting = await database
    .selectFrom('hostings')
    .select('provider')
    .where('id', '=', parts.hosting)
    .executeTakeFirstOrThrow();
  return hosting.provider === provider;
}

export async function demandProvider(asked: Asked, provider: HostingProvider) {
  if (!(await isOfProvider(asked, provider)))
    throw new Refusal(409, 'This hosting belongs to another provider.');
}
