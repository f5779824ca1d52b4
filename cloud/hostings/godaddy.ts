import type { StepOutcome } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { verifyServerKey } from './server-keys.ts';
import { hostOf, installed, look } from './wordpress.ts';

interface Check {
  siteId: string;
  serverId: string;
  sitePath: string;
  expectedPublicKey: string;
}

/** Signs in to a cPanel account with the installed key, and proves the website's WordPress there. */
export async function verifyGoDaddyWebsite(
  services: Services,
  hostingId: string,
  { siteId, sitePath, ...server }: Check,
): Promise<StepOutcome> {
  const { database } = services;
  const site = await database
    .selectFrom('websites')
    .select(['id', 'url', 'connection'])
    .where('id', '=', siteId)
    .where('hosting_id', '=', hostingId)
    .executeTakeFirst();
  if (!site) throw notFound('website');
  const signIn = await verifyServerKey(services, hostingId, 'godaddy', server);
  if ('error' in signIn) return { ok: false, error: signIn.error };
  const place = { sitePath, phpBinary: 'php' };
  const found = await look(services, signIn, place);
  const problem =
    'problem' in found
      ? found.problem
      : hostOf(found.home) !== hostOf(site.url)
        ? `The WordPress in this folder belongs to ${hostOf(found.home)}.`
        : undefined;
  await transaction(database, async (open) => {
    await open
      .updateTable('websites')
      .set({
        last_check_at: new Date(),
        last_check_error: problem ?? null,
        ...(!problem && 'home' in found && installed(found, place, site)),
      })
      .where('id', '=', site.id)
      .execute();
    if (!problem)
      await open
        .updateTable('site_environments')
        .set({ server_id: server.serverId })
        .where('site_id', '=', site.id)
        .execute();
  });
  return problem ? { ok: false, error: problem } : { ok: true };
}
