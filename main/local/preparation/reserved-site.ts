/*
 * Finds the site that a website was promised, checks that it is still the same one, and starts it.
 * `reservedSite` goes from the intent on record to Local's job, then to Local's listing and last
 * to the folder on disk, and stops at the first that doesn't fit. How it stops matters: a pending
 * note means wait, an ordinary error is left to the person, and `SiteLost` alone lets `isLost`
 * clear the way for another site. `startReserved` builds on a successful result and holds the site
 * to it while it starts.
 */
import { lstat, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { standingAt } from '../../base/files/index.ts';
import {
  boundedJson,
  LOCAL_QUERIES,
  LocalPreparationError,
  type LocalSite,
  type LocalSitePlace,
  localSitePath,
  markedWebsite,
  preparedFolder,
} from '../app/index.ts';
import { untilLocal } from '../runtime/index.ts';
import { type Destination, destination } from './allocation.ts';
import { checkLeave } from './leave.ts';
import {
  creationJob,
  isTaken,
  listSites,
  type Provisioning,
  recordPlaces,
  type Stopped,
} from './provisioning.ts';

/**
 * `place` has the path from the intent and the address in its normalized form. `listed` is needed
 * beside it for the status.
 */
export interface ReservedSite {
  place: LocalSitePlace;
  /** As the Local app lists it. */
  listed: LocalSite;
}

/** Local neither has the site that it was asked for, nor is making it. */
class SiteLost extends LocalPreparationError {
  /**
   * The added sentence holds true because `isLost` recognizes this class on the next create call.
   */
  constructor(sentence: string) {
    super(`${sentence} Then call local-create again, which has another one made.`);
  }
}

const pending = (note: string): Stopped => ({ state: 'pending', note });

/** Finds the site that was asked for, and fails unless it is still that one, whole, and the website's own. */
export async function reservedSite(provisioning: Provisioning): Promise<ReservedSite | Stopped> {
  const { home, request, records, target } = provisioning;
  const { intent } = recordPlaces(records);
  const wanted = destination.parse(await boundedJson(intent, 16_384));
  // Compared as text, so the keys have to come in the same order on both sides, not just with
  // equal values.
  if (JSON.stringify(wanted) !== JSON.stringify(target))
    throw new Error('Another site was asked for.');
  // The job comes before the listing: a site that is still being made may not be listed yet and
  // would look lost.
  if (!(await isMade(provisioning)))
    return pending(
      'Local is still preparing the blank site. Complete any password dialog in Local, then check local-status again.',
    );

  const sites = await listSites(provisioning);
  // Lost means that nothing listed has the name, address or folder, and that no prepared folder
  // stands. One match is enough to go on to the stricter check below, which stops without having
  // the site replaced.
  if (!isTaken(provisioning, sites) && !(await standingAt(preparedFolder(wanted.path))))
    throw new SiteLost(
      'Local does not have the separate site that it was asked for. Existing copies were preserved. Check Local’s dialog or error.',
    );
  // Here all three must match, and for exactly one site. The folder must also be its own real
  // path, so a linked one is refused.
  const [listed, ...others] = sites.filter((site) => isAt(home, site, wanted));
  if (!listed || others.length || (await realpath(wanted.path)) !== wanted.path)
    throw new LocalPreparationError(
      'The reserved Local site is not available yet. The creation request will not be repeated. Check Local’s dialog or error before continuing.',
    );
  // Null stands for a marker that couldn't be read. Undefined passes both checks, so a copy
  // without a marker is accepted.
  const marker = await markedWebsite(wanted.path).catch(() => null);
  if (marker === null)
    throw new LocalPreparationError(
      'This Local copy has an unreadable website marker, so setup does not use it. No copy was created.',
    );
  if (marker !== undefined && marker !== request.website.id)
    throw new LocalPreparationError(
      'This Local copy is now marked for another website, so setup does not use it. No copy was created.',
    );
  if (listed.status !== 'running' && listed.status !== 'halted')
    return pending(
      'Local still reports this separate site as unfinished. Complete any Local dialog and check local-status again.',
    );
  await checkWordPress(wanted.path);
  const url = new URL(listed.url);
  const isOwn = url.href === new URL(`${url.protocol}//${wanted.domain}/`).href;
  if (!isOwn || !/^https?:$/.test(url.protocol))
    throw new Error('The site has an address that is not supported.');
  return { place: { id: listed.id, path: wanted.path, url: url.href }, listed };
}

/**
 * Stricter than `isTaken`, where one match is enough. Case counts in the name but not in the
 * domain.
 */
const isAt = (home: string, site: LocalSite, wanted: Destination) =>
  site.name === wanted.name &&
  site.domain.toLowerCase() === wanted.domain.toLowerCase() &&
  localSitePath(home, site.path) === wanted.path;

const jobAnswer = z.object({ data: z.object({ job: creationJob.nullable() }) });

/** How far the Local app is with making it; nothing where it doesn't know any more. */
async function creationOf({ records, provider }: Provisioning): Promise<string | undefined> {
  const { job: file } = recordPlaces(records);
  // There is no job file for a reused copy, nor where the request broke off before Local answered.
  if (!(await standingAt(file))) return undefined;
  const { id } = creationJob.parse(await boundedJson(file, 16_384));
  const { job } = jobAnswer.parse(
    await provider({ query: LOCAL_QUERIES.job, variables: { id } }),
  ).data;
  // Local forgets what it has finished.
  if (job && job.id !== id) throw new Error('Local answered for another job.');
  return job?.status;
}

/** Whether another one has to be made. One that can't be looked up now may be there. */
export const isLost = (provisioning: Provisioning): Promise<boolean> =>
  reservedSite(provisioning).then(
    () => false,
    (error) => error instanceof SiteLost,
  );

async function isMade(provisioning: Provisioning): Promise<boolean> {
  const status = await creationOf(provisioning);
  if (status === 'failed')
    throw new SiteLost(
      'Local could not finish creating the separate site. Existing copies were preserved. Inspect Local’s error before continuing.',
    );
  // No status counts as made, and the listing then shows whether the site exists. Any other
  // status, such as "working", means waiting.
  return status === undefined || status === 'successful';
}

async function checkWordPress(path: string) {
  // The folder and both files must be their own real paths. A link would have WordPress served
  // from somewhere outside the site.
  const served = join(path, 'app/public');
  if ((await realpath(served)) !== served) throw new Error('The served folder is linked.');
  for (const name of ['index.php', 'wp-includes/version.php']) {
    const file = join(served, name);
    if (!(await lstat(file)).isFile() || (await realpath(file)) !== file)
      throw new Error('The served folder holds no WordPress.');
  }
}

/** Has the Local app start a site, and answers it as it is listed then. */
export async function startReserved(
  provisioning: Provisioning,
  { place, listed }: ReservedSite,
): Promise<LocalSite> {
  const { home, provider, leave } = provisioning;
  await checkLeave(leave);
  await provider({ query: LOCAL_QUERIES.startSite, variables: { id: place.id } });
  const look = async () => {
    await checkLeave(leave);
    const now = (await listSites(provisioning)).find(({ id }) => id === place.id);
    // The site is compared on every look, so one that is renamed, moved or given another address
    // ends the waiting. The path is taken from `place` because the listed one may begin with `~/`,
    // while `isAt` expects it resolved.
    const isSame =
      now &&
      isAt(home, now, { ...listed, path: place.path }) &&
      URL.canParse(now.url) &&
      new URL(now.url).href === place.url;
    if (!isSame) throw new LocalPreparationError('The reserved Local site changed while starting.');
    return now;
  };
  return untilLocal(look, ({ status }) => status === 'running', leave.signal);
}
