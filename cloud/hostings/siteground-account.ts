import type { InputOf, StepOutcome, siteGroundRequests } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import {
  accessOf,
  NothingStarted,
  quoted,
  serverSecretOf,
  TOO_SLOW,
} from '../website-server/index.ts';
import { MOST_NAMED, questionAboutAccount } from './account-question.ts';
import { DISABLED } from './known-website.ts';
import { changeConnection } from './saved-connection.ts';
import { endCheck, foundAgain } from './website-check.ts';
import { hostOf, installed, look } from './wordpress.ts';

/** The app waits for 20 seconds. */
const IN_TIME = 17_000;

/**
 * What a person's browser has seen in their account. It is an observation, and opens nothing. For another account than
 * one would expect it keeps nothing, and answers what a person has to be asked first.
 */
export async function saveInventory(
  { database }: Pick<Services, 'database'>,
  hostingId: string,
  { websites, isMeant }: InputOf<typeof siteGroundRequests.saveInventory>['body'],
): Promise<string | undefined> {
  const isSure = isMeant || !websites.length;
  const question = isSure
    ? undefined
    : await questionAboutAccount(database, hostingId, {
        provider: 'siteground',
        has: websites,
        listedIn: ({ sitegroundInventory }) => sitegroundInventory?.websites ?? [],
        mayShare: true,
        name: websites.slice(0, MOST_NAMED).join(', '),
      });
  if (question) return question;
  await transaction(database, (open) =>
    changeConnection(open, hostingId, (connection) => ({
      ...connection,
      sitegroundInventory: { websites, observedAt: new Date().toISOString() },
    })),
  );
  return;
}

/**
 * Proves a website's WordPress over the server account that SiteGround has made for it, or else by the access and in the
 * folder that a person has named.
 */
export async function connectSiteGroundWebsite(
  services: Services,
  hostingId: string,
  siteId: string,
): Promise<StepOutcome> {
  const { database } = services;
  const site = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'url', 'websites.connection', 'hostings.connection as hosting'])
    .select(['revision', 'websites.status', 'verification'])
    .where('websites.id', '=', siteId)
    .where('hosting_id', '=', hostingId)
    .executeTakeFirst();
  if (!site) throw notFound('website');
  if (site.status === 'disabled') return { ok: false, error: DISABLED };
  const host = nameOf(site.url);
  // It keeps its name where a person has followed it to another address.
  const record = await database
    .selectFrom('hosting_servers')
    .select('id')
    .where('hosting_id', '=', hostingId)
    .where('name', '=', `ssh.${host}`)
    .execute();
  const found = Object.entries(site.hosting.sitegroundAccess?.servers ?? {}).find(
    ([id, { verifiedAt }]) => verifiedAt && record.some((server) => server.id === id),
  );
  const secret = found && (await serverSecretOf(services, hostingId, found[0]));
  const [serverId, access] = found ?? [];
  if (!serverId || !access?.fingerprint || !secret) {
    const server = await accessOf(services, siteId);
    const sitePath = server?.folder ?? site.connection.sitePath;
    if (!server || !sitePath)
      return { ok: false, error: 'Set up this website’s server access first.' };
    const place = { sitePath, phpBinary: server.php || 'php', url: site.url };
    const signal = AbortSignal.timeout(IN_TIME);
    const found = await look(services, server.signIn, place, { signal });
    return endCheck(database, site, foundAgain(found, place, site), server.signIn);
  }
  const savedAt = { hostingId, serverId };
  const signIn = { ...access, fingerprint: access.fingerprint, secret, savedAt };
  const wordpress = await proved(services, signIn, host).catch((error) => {
    if (error instanceof NothingStarted) return { problem: error.message };
    throw error;
  });
  const outcome =
    'problem' in wordpress
      ? wordpress
      : { verified: installed(wordpress, wordpress.place, site), serverId };
  return endCheck(database, site, outcome, signIn);
}

/**
 * A server account that SiteGround has made for a website, and lets the service in, also brings the website along whose
 * former access is of no use any more.
 */
export async function adoptWebsites(services: Services, hostingId: string, serverId: string) {
  const sites = await services.database
    .selectFrom('websites')
    .innerJoin('hosting_servers', 'hosting_servers.hosting_id', 'websites.hosting_id')
    .select(['websites.id', 'websites.url', 'hosting_servers.name'])
    .where('websites.hosting_id', '=', hostingId)
    .where('hosting_servers.id', '=', serverId)
    .where('websites.status', '=', 'not-connected')
    .execute();
  for (const { id, url, name } of sites)
    if (name === `ssh.${nameOf(url)}`) await connectSiteGroundWebsite(services, hostingId, id);
}

/** By which SiteGround knows a website. */
const nameOf = (url: string) => new URL(url).hostname.replace(/^www\./, '');

/** SiteGround keeps every website in a folder of its name. */
async function proved(services: Services, signIn: Parameters<typeof look>[1], host: string) {
  const command = `cd ${quoted(`www/${host}/public_html`)} && pwd`;
  const root = { signIn, folder: '.', php: '' };
  const signal = AbortSignal.timeout(IN_TIME);
  const { exitCode, stdout } = await services.servers.run(root, { command, signal });
  if (exitCode === null) return { problem: TOO_SLOW };
  if (exitCode !== 0) return { problem: `The server has no folder for ${host}.` };
  const place = { sitePath: stdout.trim(), phpBinary: 'php', url: `https://${host}` };
  const wordpress = await look(services, signIn, place, { signal });
  if ('problem' in wordpress) return wordpress;
  if (hostOf(wordpress.home) !== hostOf(`https://${host}`))
    return { problem: `The WordPress in this folder belongs to ${hostOf(wordpress.home)}.` };
  return { ...wordpress, place };
}
