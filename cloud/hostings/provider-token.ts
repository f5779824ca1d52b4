import type { Services } from '../http/route.ts';
import { withdrawOwnerInvitation } from '../website-server/index.ts';

/** What the service asks a hosting's provider with; nothing once it has expired. */
export async function providerToken(
  { database, secrets }: Pick<Services, 'database' | 'secrets'>,
  hostingId: string,
): Promise<{ token: string; expiresAt: Date | null } | undefined> {
  const found = await database
    .selectFrom('provider_tokens')
    .select(['sealed', 'expires_at'])
    .where('hosting_id', '=', hostingId)
    .where(({ or, eb }) => or([eb('expires_at', 'is', null), eb('expires_at', '>', new Date())]))
    .executeTakeFirst();
  const token = found && secrets.open(found.sealed);
  return token === undefined ? undefined : { token, expiresAt: found?.expires_at ?? null };
}

export async function saveProviderToken(
  { database, secrets }: Pick<Services, 'database' | 'secrets'>,
  hostingId: string,
  token: string,
  expiresAt: Date | null = null,
) {
  const saved = { sealed: secrets.seal(token), expires_at: expiresAt };
  await database
    .insertInto('provider_tokens')
    .values({ hosting_id: hostingId, ...saved })
    .onConflict((conflict) => conflict.column('hosting_id').doUpdateSet(saved))
    .execute();
  await withdrawOwnerInvitation(database, hostingId);
}

export const forgetProviderToken = ({ database }: Pick<Services, 'database'>, hostingId: string) =>
  database.deleteFrom('provider_tokens').where('hosting_id', '=', hostingId).execute();
