import type { StepOutcome } from '../../shared/cloud/index.ts';
import type { Services } from '../http/route.ts';
import { lookToConnect } from './explorations/index.ts';
import { DISABLED } from './known-website.ts';
import { verifyServerKey } from './server-keys.ts';
import { endCheck, websiteToCheck } from './website-check.ts';
import { hostOf, installed } from './wordpress.ts';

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
  const site = await websiteToCheck(database, hostingId, siteId);
  if (site.status === 'disabled') return { ok: false, error: DISABLED };
  const signIn = await verifyServerKey(services, hostingId, server);
  if ('error' in signIn) return { ok: false, error: signIn.error };
  const place = { sitePath, phpBinary: 'php', url: site.url };
  const found = await lookToConnect(services, signIn, place);
  if ('problem' in found) return endCheck(database, site, found, signIn);
  if (hostOf(found.home) !== hostOf(site.url)) {
    const problem = `The WordPress in this folder belongs to ${hostOf(found.home)}.`;
    return endCheck(database, site, { problem }, signIn);
  }
  const verified = installed(found, place, site);
  return endCheck(database, site, { verified, serverId: server.serverId }, signIn);
}
