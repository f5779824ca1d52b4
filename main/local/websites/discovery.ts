/*
 * Looks through the Local app's inventory for sites that may be copies of a given website, and
 * tells for each the strongest reason found. A site must first have a folder that exists and an
 * address of its own; then a marker, the bound source path, the folder name and the site's name
 * are tried in that order. Failures to get the inventory become an answer with a state, while an
 * abort is thrown.
 */
import { realpath } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import {
  isNamedLike,
  isTrellaneCopyFolder,
  LOCAL_QUERIES,
  type LocalCandidate,
  type LocalDiscovery,
  type LocalProvider,
  markedWebsite,
} from '../app/index.ts';

/**
 * One entry that breaks a limit, or more than 1000 entries, makes the whole inventory fail;
 * discoverLocalSites then answers 'failed'.
 */
const listed = z.object({
  data: z.object({
    sites: z
      .array(
        z.object({
          id: z.string().min(1).max(200),
          name: z.string().max(200),
          domain: z.string().max(253),
          path: z.string().max(4096),
          url: z.string().max(2048),
          status: z.string().max(100),
        }),
      )
      .max(1000),
  }),
});
type ListedSite = z.infer<typeof listed>['data']['sites'][number];

export const sitesInLocal = async (provider: LocalProvider): Promise<ListedSite[]> =>
  listed.parse(await provider({ query: LOCAL_QUERIES.sites })).data.sites;

interface Sought {
  id: string;
  url: string;
  /** Where its code lies on this computer. */
  boundSourcePath?: string | undefined;
}

const COPY_NOTE =
  'A trellane match is a copy Trellane made of a website at this address that carries no marker for this website: it may come from an earlier setup, another app profile or a test. local-create names such copies and asks the person before reusing one or making a new one. Other candidates need identity, database, HTTP and isolation verification, and a name match requires confirmation before reuse. No site was started or changed.';
const NOTE =
  'Candidates need identity, database, HTTP and isolation verification. Inspect matching sites and the current source binding before reuse; no site was started or changed.';

const answer = (
  state: LocalDiscovery['state'],
  note: string,
  candidates: LocalCandidate[] = [],
): LocalDiscovery => ({ provider: 'local', state, ready: false, candidates, note });

/** Finds the sites of the Local app that may be a copy of the website, and changes none of them. */
export async function discoverLocalSites(
  home: string,
  website: Sought,
  provider: LocalProvider,
  signal: AbortSignal | undefined,
): Promise<LocalDiscovery> {
  signal?.throwIfAborted();
  try {
    const sites = await sitesInLocal(provider);
    const candidates: LocalCandidate[] = [];
    for (const site of sites) {
      // The provider isn't given the signal, so an abort is noticed between the sites and after
      // the inventory has come.
      signal?.throwIfAborted();
      const candidate = await candidateOf(home, website, site);
      if (candidate) candidates.push(candidate);
    }
    signal?.throwIfAborted();
    const hasCopy = candidates.some(({ match }) => match === 'trellane');
    return answer('available', hasCopy ? COPY_NOTE : NOTE, candidates);
  } catch (error) {
    // Comes first, so that an abort isn't reported as a failure of Local.
    signal?.throwIfAborted();
    return hasCode(error, 'ENOENT')
      ? answer('not-running', 'Open Local and retry. No website was changed.')
      : answer(
          'failed',
          'Local did not return a usable site inventory. Open Local and retry; existing sites were preserved.',
        );
  }
}

async function candidateOf(
  home: string,
  website: Sought,
  site: ListedSite,
): Promise<LocalCandidate | undefined> {
  // The replacement is a function because a dollar sign in the home path would otherwise be read
  // as a pattern.
  const folder = site.path.replace(/^~\//, () => `${home}/`);
  const path = isAbsolute(folder) && (await realpath(folder).catch(() => undefined));
  const url = URL.canParse(site.url) && new URL(site.url);
  if (!path || !url || !isOwnAddress(url, site.domain)) return;
  // Both forms are needed: folder as Local lists it, for the name and place, and path with links
  // resolved, for the marker and the source.
  const match = await matchOf(home, website, site, { folder: resolve(folder), path });
  if (match)
    return { id: site.id, name: site.name, path, url: url.href, state: site.status, match };
}

const isOwnAddress = ({ protocol, username, password, host }: URL, domain: string) =>
  ['http:', 'https:'].includes(protocol) && !username && !password && host === domain.toLowerCase();

async function matchOf(
  home: string,
  { id, url, boundSourcePath }: Sought,
  site: ListedSite,
  { folder, path }: { folder: string; path: string },
): Promise<LocalCandidate['match'] | undefined> {
  // What can't be read may name another website.
  const marked = await markedWebsite(path).catch(() => null);
  // Undefined means no marker, and only then are the weaker reasons tried. A marker for another
  // website, or null for one that can't be read, rules the site out even if its name fits.
  if (marked !== undefined) return marked === id ? 'marker' : undefined;
  // The slash keeps /sites/bakery from matching a source in /sites/bakery-old.
  if (boundSourcePath?.startsWith(`${path}/`)) return 'source';
  const name = basename(folder);
  // Counts only directly inside Local Sites in the home folder; elsewhere the same name can still
  // match by name below.
  if (folder === join(home, 'Local Sites', name) && isTrellaneCopyFolder(name, url))
    return 'trellane';
  return isNamedLike(site, url) ? 'name' : undefined;
}
