import { type CopyLink, copyRequests } from '../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';

/** Those of a backup's links out of the website's account, or to nowhere, that nobody has accepted. */
export async function unacceptedLinks(
  api: CloudCall,
  place: { org: string; site: string },
  links: readonly CopyLink[],
): Promise<CopyLink[]> {
  const outside = links.filter(({ isInside }) => !isInside);
  if (!outside.length) return [];
  const nameOf = (link: Pick<CopyLink, 'path' | 'place'>) =>
    JSON.stringify([link.path, link.place]);
  const known = await ask(api, copyRequests.links, place).catch(() => ({ links: [] }));
  const accepted = new Set(known.links.filter(({ isAccepted }) => isAccepted).map(nameOf));
  return outside.filter((link) => !accepted.has(nameOf(link)));
}
