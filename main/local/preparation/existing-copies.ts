import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';
import {
  isNamedLike,
  isTrellaneCopyFolder,
  LocalPreparationError,
  type LocalPreparationRequest,
  type LocalSite,
  localSitePath,
  markedWebsite,
  preparedFolder,
} from '../app/index.ts';
import type { Destination } from './allocation.ts';

/** A site that this app has had made for a website at the same address. */
export interface EarlierCopy {
  folder: string;
  site: Destination;
  /** Whether it says itself that it belongs to this website. */
  marked: boolean;
  /** Whether a website was prepared in it. This one has prepared none yet, so it is somebody else's. */
  isPrepared: boolean;
  /** The day, where the system knows it. */
  created?: string;
}

export interface ExistingCopies {
  copies: EarlierCopy[];
  /** Names of other sites that say that they belong to the website. */
  marked: string[];
  /** Names of other sites that are called like the website. */
  named: string[];
}

/** What the Local app has already that may be this website. */
export async function existingCopies(
  home: string,
  { website }: LocalPreparationRequest,
  sites: readonly LocalSite[],
): Promise<ExistingCopies> {
  const found: ExistingCopies = { copies: [], marked: [], named: [] };
  for (const site of sites) {
    const path = localSitePath(home, site.path);
    const folder = basename(path);
    const isOwn =
      path === join(home, 'Local Sites', folder) && isTrellaneCopyFolder(folder, website.url);
    const marker = await markedWebsite(path).catch(() => null);
    if (marker === null && isOwn)
      throw new LocalPreparationError(
        `The Trellane copy ${folder} in Local has an unreadable website marker. No copy was created; inspect that copy first.`,
      );
    if (marker !== undefined && marker !== website.id) continue;
    const marked = marker === website.id;
    if (isOwn) {
      const { name, domain } = site;
      const created = await dayOf(path);
      found.copies.push({
        folder,
        site: { name, domain: domain.toLowerCase(), path },
        marked,
        isPrepared: !!(await standingAt(preparedFolder(path))),
        ...(created && { created }),
      });
    } else if (marked) found.marked.push(site.name);
    else if (isNamedLike(site, website.url)) found.named.push(site.name);
  }
  return found;
}

async function dayOf(folder: string): Promise<string | undefined> {
  const made = (await stat(folder).catch(() => undefined))?.birthtime;
  return made?.getTime() ? made.toISOString().slice(0, 10) : undefined;
}

/** What the agent asks the person, before another copy is made. */
export function askNote({ copies, marked, named }: ExistingCopies): string {
  const items = [
    ...copies.map(
      (copy) =>
        `${copy.folder} (Local name "${copy.site.name}", created ${copy.created ?? 'on an unknown date'}, ${copy.marked ? 'marked for this website' : 'not linked to this website'}${copy.isPrepared ? ', prepared by another app profile or account and not to be reused' : ''})`,
    ),
    ...marked.map((name) => `the local site "${name}", marked for this website after setup`),
    ...named.map((name) => `the local site "${name}", whose name matches this website`),
  ];
  return `This computer already has local copies of a website at this address: ${items.join('; ')}. No copy was created. Ask the person, with answer buttons, whether to reuse one of the listed Trellane copies or make a new one, then call local-create again with localCopy set to that copy's folder name or "new". A copy not linked to this website may come from an earlier setup, another app profile or a test. A local site that is not a Trellane copy is used through the provider procedure, not local-create. Never ask anyone to remove a copy.`;
}
