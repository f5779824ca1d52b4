import { realpath } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { z } from 'zod';
import {
  LOCAL_QUERIES,
  type LocalPayload,
  LocalPreparationError,
  type LocalSitePlace,
} from '../app/index.ts';

/** Sends one request to the Local app, which the signal gives up. */
export type LocalRequest = (payload: LocalPayload, signal: AbortSignal) => Promise<unknown>;

export interface RoutedSite extends LocalSitePlace {
  /** The person's home folder, by which the Local app shortens its paths. */
  home: string;
}

export const localState = z.enum(['running', 'halted']);
export type LocalState = z.infer<typeof localState>;

const located = z.object({
  data: z.object({
    site: z.object({ id: z.string(), path: z.string(), url: z.url(), status: z.string().max(100) }),
  }),
});

/** What the Local app says of the website's state, once it is sure that it speaks of this one. */
export async function siteStatus(
  site: RoutedSite,
  request: LocalRequest,
  signal: AbortSignal,
): Promise<string> {
  const variables = { id: site.id };
  const answer = await request({ query: LOCAL_QUERIES.siteLocation, variables }, signal);
  const found = located.safeParse(answer).data?.data.site;
  const path = found?.path.replace(/^~\//, () => `${site.home}/`);
  if (
    !found ||
    found.id !== site.id ||
    path !== site.path ||
    new URL(found.url).href !== new URL(site.url).href ||
    (await realpath(path).catch(() => null)) !== site.path
  )
    throw new LocalPreparationError(
      'The selected Local site changed. Existing configuration was preserved.',
    );
  return found.status;
}

const MOST_MINUTES = 2;
const PAUSE = 250;

/** Asks until the answer will do, for as long as the Local app may take to start a website on a busy computer. */
export async function untilLocal<Found>(
  ask: () => Promise<Found>,
  isDone: (found: Found) => boolean,
  signal: AbortSignal,
): Promise<Found> {
  const end = performance.now() + MOST_MINUTES * 60_000;
  for (;;) {
    const found = await ask();
    if (isDone(found) || performance.now() > end) return found;
    await pause(PAUSE, undefined, { signal });
  }
}

/** Starts or stops the website, and waits until that is done. */
export async function bringSiteTo(
  state: LocalState,
  site: RoutedSite,
  request: LocalRequest,
  signal: AbortSignal,
) {
  const status = () => siteStatus(site, request, signal);
  // Local refuses every change while it makes another.
  const settled = await untilLocal(status, (now) => localState.safeParse(now).success, signal);
  if (settled === state) return;
  const query = state === 'running' ? LOCAL_QUERIES.startSite : LOCAL_QUERIES.stopSite;
  await request({ query, variables: { id: site.id } }, signal);
  if ((await untilLocal(status, (now) => now === state, signal)) !== state)
    throw new LocalPreparationError('Local did not finish changing this website’s runtime.');
}
