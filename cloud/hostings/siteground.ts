import type { ServerAddress, SiteGroundWebsite } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { saveServerSecret, usableSecretOf } from '../website-server/index.ts';
import { isAt } from './connection.ts';
import { lookToConnect } from './explorations/index.ts';
import { websiteAt } from './known-website.ts';
import { newKey, publicKeyOf } from './own-key.ts';
import { changeConnection } from './saved-connection.ts';
import { verifiedSignIn } from './sign-in.ts';
import { type Existing, entryIn, whileNobodyAdds } from './taken-folder.ts';
import { insertWebsite } from './websites.ts';
import { installed } from './wordpress.ts';

/** Makes the key that a person imports at SiteGround. It stays the same: it may be in use there. */
export const createSiteGroundKey = ({ database, ...services }: Services, hostingId: string) =>
  transaction(database, (open) =>
    changeConnection(open, hostingId, async (connection) => {
      const within = { ...services, database: open };
      const saved = await usableSecretOf(within, hostingId);
      if (connection.siteground && saved) return connection;
      if (saved && 'privateKey' in saved)
        return { ...connection, siteground: { publicKey: publicKeyOf(saved.privateKey) } };
      const key = newKey();
      await saveServerSecret(within, hostingId, { privateKey: key.private });
      return { ...connection, siteground: { publicKey: key.public } };
    }),
  );

/** Where SiteGround has told the person to sign in with the imported key. */
export async function saveSiteGroundServer(
  { database, servers }: Services,
  hostingId: string,
  server: ServerAddress,
) {
  await transaction(database, (open) =>
    changeConnection(open, hostingId, ({ ssh, ...connection }) => {
      const { siteground } = connection;
      if (!siteground) throw new Refusal(409, 'Create this hosting’s access key first.');
      const access = { ...server, method: 'trellane-key', ...siteground } as const;
      if (ssh?.verifiedAt && !isAt(ssh, server)) return { ...connection, ssh, nextSsh: access };
      return { ...connection, ssh: isAt(ssh, server) ? ssh : access };
    }),
  );
  servers.endLapsed();
}

/** Adds the WordPress in the folder that a person names. Its server is trusted once it has let Trellane in. */
export async function addSiteGroundWebsite(
  services: Services,
  workspaceId: string,
  asked: SiteGroundWebsite,
): Promise<{ id: string } | { error: string } | Existing> {
  const { hostingId, name, url, sitePath, trustServer } = asked;
  const seen = { fingerprint: asked.fingerprint ?? '', trustServer };
  const signIn = await verifiedSignIn(services, hostingId, seen);
  if ('error' in signIn) return signIn;
  const installation = { sitePath, phpBinary: 'php', url };
  const wordpress = await lookToConnect(services, signIn, installation);
  if ('problem' in wordpress) return { error: wordpress.problem };
  const verified = installed(wordpress, installation, { url });
  return whileNobodyAdds(services, signIn, { workspaceId, sitePath }, async (open, inFolder) => {
    const known = await websiteAt(open, hostingId, url);
    const taken = entryIn(inFolder, url, known?.id);
    if (taken) return taken;
    if (!known)
      return insertWebsite(
        open,
        { workspace_id: workspaceId, hosting_id: hostingId, name, url, ...verified },
        undefined,
      );
    await open.updateTable('websites').set(verified).where('id', '=', known.id).execute();
    return known;
  });
}
