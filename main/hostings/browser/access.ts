import { z } from 'zod';
import {
  type AnswerOf,
  cpanelServer,
  goDaddyRequests,
  type hostingRequests,
  websiteRequests,
} from '../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import { refuse } from './failure.ts';
import type { HostingBrowserSession } from './session.ts';

const cpanelAccess = z.object({
  server: cpanelServer.strip(),
  sitePath: z.string().max(1024),
});
type CpanelAccess = z.infer<typeof cpanelAccess>;

/** What one website's server is prepared with. */
export interface PreparedAccess {
  /** The website, as the agent has named it. */
  target: string;
  cpanel: CpanelAccess;
  serverId: string;
  siteId: string;
  grant: { publicKey: string; keyName: string };
}

export interface AccessContext {
  session: HostingBrowserSession;
  api: CloudCall;
  place: { org: string; hosting: string };
  sites: AnswerOf<typeof hostingRequests.connectionContext>['sites'];
  /** The website that the conversation belongs to. */
  siteId: string | null;
}

const PATIENCE = { attempts: 10, delay: 1500 };

const isSame = (one: CpanelAccess, other: CpanelAccess) =>
  JSON.stringify(one) === JSON.stringify(other);
const bare = (host: string | undefined) => host?.replace(/^www\./, '');

/** Finds the website's cPanel account, and gets the key that belongs into it. */
export async function prepareAccess(context: AccessContext, website: string | undefined) {
  const { session, api, place } = context;
  if (!website) return refuse('Choose the exact website found in the provider account');
  if (session.access && session.access.target !== website)
    return refuse('Finish this session before changing its website');
  const known = knownSite(context, website);
  const cpanel = await session.patiently(() => inspect(session, website), PATIENCE);
  const { server } = cpanel;
  session.assertLive();
  const { serverId } = await ask(api, goDaddyRequests.saveServer, { ...place, body: server });
  session.assertLive();
  const siteId = known ?? (await addSite(context, website, serverId));
  session.assertLive();
  const body = { siteId, serverId, server };
  const grant = await ask(api, goDaddyRequests.prepareAccess, { ...place, body });
  session.assertLive();
  session.access = { target: website, cpanel, serverId, siteId, grant };
  Object.assign(session.progress, { signedIn: true, hostingFound: true, cpanelOpen: true });
  return { prepared: true, website, publicKey: grant.publicKey };
}

/** The workspace's record of the website, where it has one. */
function knownSite({ sites, siteId }: AccessContext, website: string): string | undefined {
  const matches = sites.filter(({ url }) => bare(URL.parse(url)?.hostname) === bare(website));
  if (siteId)
    return matches.some(({ id }) => id === siteId)
      ? siteId
      : refuse('The website does not match this conversation');
  if (matches.length > 1)
    return refuse(
      'More than one saved website matches this domain. Open the intended website’s chat.',
    );
  return matches[0]?.id;
}

async function addSite({ api, place }: AccessContext, name: string, serverId: string) {
  const body = { hostingId: place.hosting, serverId, name, url: `https://${name}` };
  const added = await ask(api, websiteRequests.create, { org: place.org, body });
  return added.ok ? added.id : refuse(added.error);
}

const inspect = async (session: HostingBrowserSession, target: string) =>
  cpanelAccess.parse(await session.request('cpanel-inspect', { target }));

/** What was prepared, as long as the browser still shows the same account. */
async function prepared({ session }: AccessContext): Promise<PreparedAccess> {
  const { access } = session;
  if (!access) return refuse('Prepare access for the selected website first');
  if (!isSame(await inspect(session, access.target), access.cpanel))
    return refuse('The hosting account or website changed');
  return access;
}

export async function installKey(context: AccessContext) {
  const { target, cpanel, grant } = await prepared(context);
  const answer = await context.session.request('cpanel-install', { target, grant });
  if (!isSame(cpanelAccess.parse(answer), cpanel))
    return refuse('The hosting account changed during installation');
  return { installed: true, verified: false };
}

export async function verifyAccess(context: AccessContext) {
  const { siteId, serverId, cpanel, grant } = await prepared(context);
  const { api, place } = context;
  return ask(api, goDaddyRequests.verifyWebsite, {
    ...place,
    body: { siteId, serverId, sitePath: cpanel.sitePath, expectedPublicKey: grant.publicKey },
  });
}
