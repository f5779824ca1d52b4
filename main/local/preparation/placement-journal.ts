import { randomUUID } from 'node:crypto';
import { rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { z } from 'zod';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { boundedJson, LocalPreparationError } from '../app/index.ts';

const MOST_BYTES = 65_536;

const placementJournal = z.strictObject({
  version: z.literal(1),
  source: z.string(),
  destination: z.string(),
  /** Of the source, when the journal was made. */
  fingerprint: z.string().regex(/^[0-9a-f]{64}$/),
  /** Where the source is copied to before it takes the destination. */
  candidate: z.string(),
  /** Where the theme goes that stands at the destination. */
  previous: z.string(),
  phase: z.enum(['copying', 'copied', 'preserved', 'placed']),
});
export type PlacementJournal = z.infer<typeof placementJournal>;

export interface PlacementPlaces {
  /** The folder of the journal and of former themes. */
  directory: string;
  /** The prepared WordPress folder. */
  wordpress: string;
  source: string;
  theme: string;
  destination: string;
}

export const themesIn = (wordpress: string) => join(wordpress, 'wp-content/themes');
type Site = Pick<PlacementPlaces, 'directory' | 'wordpress'>;

const fileOf = ({ directory }: Site) => join(directory, 'placement.json');
const candidateOf = ({ wordpress, theme }: Site & { theme: string }, id: string) =>
  join(dirname(wordpress), `.trellane-source-${theme}-${id}`);
const previousOf = ({ directory }: Site, id = '') =>
  join(directory, `previous-theme${id && `-${id}`}`);

export const saveJournal = (places: PlacementPlaces, journal: PlacementJournal): Promise<void> =>
  atomicFile(fileOf(places), JSON.stringify(journal));

/** The journal of the last placement, which may have been one between other places. */
export async function savedJournal(site: Site): Promise<PlacementJournal | undefined> {
  const file = fileOf(site);
  const found = await standingAt(file);
  if (!found) return undefined;
  if (!found.isFile() || found.nlink !== 1)
    throw new LocalPreparationError('The placement journal is linked.');
  const journal = placementJournal.parse(await boundedJson(file, MOST_BYTES));
  const theme = basename(journal.destination);
  const isKnown = (path: string, placeOf: typeof previousOf | typeof candidateOf) => {
    const [id = ''] = /[0-9a-f-]{36}$/.exec(path) ?? [];
    return path === placeOf({ ...site, theme }, id);
  };
  if (
    journal.destination !== join(themesIn(site.wordpress), theme) ||
    !isKnown(journal.candidate, candidateOf) ||
    !isKnown(journal.previous, previousOf)
  )
    throw new LocalPreparationError(
      'The saved source placement changed. Existing folders were preserved.',
    );
  return journal;
}

export async function startJournal(
  places: PlacementPlaces,
  fingerprint: string,
): Promise<PlacementJournal> {
  const { source, destination } = places;
  const isTaken = await standingAt(previousOf(places));
  const journal: PlacementJournal = {
    version: 1,
    source,
    destination,
    fingerprint,
    candidate: candidateOf(places, randomUUID()),
    previous: previousOf(places, isTaken && randomUUID()),
    phase: 'copying',
  };
  await saveJournal(places, journal);
  return journal;
}

/** Keeps the journal under another name, so that the next placement begins anew. */
export const retireJournal = (places: PlacementPlaces): Promise<void> =>
  rename(fileOf(places), join(places.directory, `placement-${randomUUID()}.json`));
