import { hostingRequests, siteGroundRequests } from '../../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../../cloud/call/index.ts';

interface SavedWebsite {
  place: { org: string; hosting: string };
  target: string;
  api: CloudCall;
  signal: AbortSignal;
  onVerify: () => void;
}

/** Proves the WordPress of a website that was added before, over the server access that is saved. */
export async function connectSavedSiteGroundWebsite(options: SavedWebsite): Promise<void> {
  const { place, target, api, signal, onVerify } = options;
  signal.throwIfAborted();
  const { sites } = await ask(api, hostingRequests.connectionContext, place);
  const [site, ...others] = sites.filter(({ url }) => URL.parse(url)?.hostname === target);
  if (!site || others.length)
    throw new Error('Add the selected website in Websites before connecting it.');
  onVerify();
  signal.throwIfAborted();
  const { ok, error } = await ask(api, siteGroundRequests.connectWebsite, {
    ...place,
    body: { siteId: site.id },
  });
  signal.throwIfAborted();
  if (!ok) throw new Error(error || 'WordPress access could not be verified.');
}
