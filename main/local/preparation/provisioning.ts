import { join } from 'node:path';
import { z } from 'zod';
import {
  LOCAL_QUERIES,
  type LocalPreparationRequest,
  type LocalPreparationResult,
  type LocalProvider,
  type LocalSite,
  localSite,
  localSitePath,
} from '../app/index.ts';
import type { Destination, LocalAllocation } from './allocation.ts';
import type { Leave } from './leave.ts';

/** One call for a website, with what was found out about it. */
export interface Provisioning {
  /** Of the person whose Local app it is. */
  home: string;
  request: LocalPreparationRequest;
  provider: LocalProvider;
  leave: Leave;
  /** As it was saved. */
  held: LocalAllocation | undefined;
  /** The one that the call goes by. */
  allocation: LocalAllocation;
  /** The folder with the website's records. */
  records: string;
  /** The site that the website uses or will use. */
  target: Destination;
}

/** Why a call can't go on now; both are answered as they are. */
export type Stopped = Pick<LocalPreparationResult, 'state' | 'note'>;

/** What is kept of a site's creation, each written once, except for the copies that the person was asked about. */
export const recordPlaces = (records: string) => ({
  /** Which site was asked for. */
  intent: join(records, 'intent.json'),
  /** The Local app's own job for it. */
  job: join(records, 'job.json'),
  asked: join(records, 'asked.json'),
});

export const creationJob = z.object({
  id: z.string().min(1).max(200),
  status: z.string().max(100),
});

const listed = z.object({ data: z.object({ sites: z.array(localSite).max(1000) }) });

export async function listSites({ provider }: Provisioning): Promise<LocalSite[]> {
  return listed.parse(await provider({ query: LOCAL_QUERIES.sites })).data.sites;
}

/** Whether one of these has the website's site's name, address or folder. */
export const isTaken = ({ home, target }: Provisioning, sites: readonly LocalSite[]): boolean =>
  sites.some(
    ({ name, domain, path }) =>
      name === target.name ||
      domain.toLowerCase() === target.domain.toLowerCase() ||
      localSitePath(home, path) === target.path,
  );
