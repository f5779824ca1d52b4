/*
 * Places a theme in a prepared website through a journal with the phases 'copying', 'copied',
 * 'preserved' and 'placed'. The source is copied to a candidate folder, the theme at the
 * destination is moved to `previous`, and the candidate is renamed into its place. `place` first
 * decides whether a saved journal still fits, then runs the function in `NEXT` for its phase and
 * saves the result until 'placed' is reached. Folders are recognised by their fingerprint, which
 * is how a later call tells finished work from an edit.
 */
import { cp, realpath, rename } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { standingAt } from '../../base/files/index.ts';
import { isInside, sourceFingerprint } from '../../repositories/website-source/index.ts';
import { LocalPreparationError, type LocalPreparationResult } from '../app/index.ts';
import { checkLeave, type Leave } from './leave.ts';
import {
  type PlacementJournal,
  type PlacementPlaces,
  retireJournal,
  savedJournal,
  saveJournal,
  startJournal,
  themesIn,
} from './placement-journal.ts';
import { openPlain } from './plain-file.ts';
import { ownFolder } from './step.ts';

const MOST_STYLE_BYTES = 1024 * 1024;
const HEADER_CHARACTERS = 8192;

export interface ThemePlacement extends Leave {
  /** The folder of its records. */
  directory: string;
  /** The prepared WordPress folder. */
  wordpress: string;
  source: string;
  theme: string;
}

type PlacedSource = NonNullable<LocalPreparationResult['source']>;

/** Themes that are being placed now. */
const placing = new Set<string>();

const refusal = (sentence: string) => new LocalPreparationError(sentence);

/**
 * Puts a copy of the theme's source into the prepared website. The source stays as it is, the theme that stood there is
 * kept, and nothing is ever removed. Called again, it goes on where it stopped; a source that has changed since is
 * placed anew.
 */
export async function placeLocalThemeSource(placement: ThemePlacement): Promise<PlacedSource> {
  const { directory, wordpress, theme } = placement;
  // Many have a version or a space in it, as their makers have packed them.
  if (!/^[\w-][\w. -]{0,99}$/.test(theme)) throw refusal('Choose an exact theme folder name.');
  const source = resolve(placement.source);
  const destination = join(themesIn(wordpress), theme);
  // With one inside the other, moving the old theme away would take the source along, or the copy
  // would land in the source itself.
  const areNested = isInside(source, destination) || isInside(destination, source);
  if (areNested && source !== destination)
    throw refusal('Source and destination must be separate folders.');
  if (placing.has(destination)) throw refusal('This theme source is already being placed.');
  // Nothing is awaited between the check and this line, so two calls can't both pass. The
  // `finally` below frees the destination after a failure too, so that it can be tried again.
  placing.add(destination);
  try {
    return await place({ directory, wordpress, source, theme, destination }, placement);
  } finally {
    placing.delete(destination);
  }
}

/** Places the last theme once more if it is gone from the website since. */
export async function placeMissingTheme({
  directory,
  wordpress,
  ...leave
}: Omit<ThemePlacement, 'source' | 'theme'>): Promise<void> {
  // Does nothing without a journal, while the theme still stands, or when the source is gone too.
  // A placement that stopped halfway is left to the next `placeLocalThemeSource`.
  const journal = await savedJournal({ directory, wordpress });
  if (journal?.phase !== 'placed' || (await standingAt(journal.destination))) return;
  const { source, destination } = journal;
  if (await standingAt(source))
    await placeLocalThemeSource({
      directory,
      wordpress,
      source,
      theme: basename(destination),
      ...leave,
    });
}

async function place(places: PlacementPlaces, leave: Leave): Promise<PlacedSource> {
  const { directory, wordpress, source, destination } = places;
  await checkLeave(leave);
  // The destination itself may not exist yet, so its parent is looked at. `realpath` fails for a
  // missing folder, so the themes folder must be there already.
  for (const folder of [wordpress, dirname(destination), source])
    if ((await realpath(folder)) !== folder)
      throw refusal('Source and runtime folders must not be linked.');
  await checkTheme(source);
  if (source !== destination) await ownFolder(directory, 'The placement journal is linked.');
  const fingerprint = await sourceFingerprint(source, leave.signal);
  const placed = { path: destination, preserved: source };
  // A theme that is worked on in place needs no copy and no journal.
  if (source === destination) {
    await checkLeave(leave);
    return placed;
  }

  let journal = await savedJournal(places);
  if (journal && (await isOutdated(journal, places, fingerprint, leave))) {
    await checkLeave(leave);
    // The former theme must go back while the journal with its path is still at hand.
    await giveBackFormer(journal);
    await retireJournal(places);
    journal = undefined;
  }
  journal ??= await startJournal(places, fingerprint);
  // The journal is saved after a phase's work, so after a crash it can be one phase behind the
  // folders, but not ahead of them. That is why each function in `NEXT` has to accept work that is
  // already done.
  while (journal.phase !== 'placed') {
    await checkLeave(leave);
    journal = { ...journal, phase: await NEXT[journal.phase](journal, leave) };
    await saveJournal(places, journal);
  }
  // The source may have changed since it was copied. The placed theme is then still the complete
  // version of the journal, and the result says that the source has moved on.
  await checkLeave(leave);
  return (await holds(source, journal, leave))
    ? placed
    : { ...placed, sourceChangedAfterCopy: true };
}

async function checkTheme(source: string) {
  const isWordPress =
    (await standingAt(join(source, 'wp-config.php'))) ||
    (await standingAt(join(source, 'wp-includes')));
  if (isWordPress || !/Theme Name\s*:/i.test(await styleHeader(join(source, 'style.css'))))
    throw refusal(
      'This source is not a theme repository. Preserve its root and inspect the repository layout.',
    );
}

/**
 * A missing, oversized or irregular `style.css` gives an empty text, in which `checkTheme` finds
 * no theme name.
 */
async function styleHeader(path: string): Promise<string> {
  const found = await standingAt(path);
  if (!found?.isFile() || found.size > MOST_STYLE_BYTES) return '';
  const file = await openPlain(path);
  try {
    return (await file.readFile('utf8')).slice(0, HEADER_CHARACTERS);
  } finally {
    await file.close();
  }
}

/** Whether a folder is exactly what the journal was made for. One that can't be read through is not. */
async function holds(folder: string, { fingerprint }: PlacementJournal, { signal }: Leave) {
  const found = await sourceFingerprint(folder, signal).catch(() => undefined);
  // The `catch` above swallows an abort as well. Without this line, a cancelled run would look
  // like a changed folder.
  signal.throwIfAborted();
  return found === fingerprint;
}

/**
 * True means that a new journal is needed; a placed theme that was edited throws instead, so that
 * it isn't replaced.
 */
async function isOutdated(
  journal: PlacementJournal,
  places: PlacementPlaces,
  fingerprint: string,
  leave: Leave,
) {
  const { phase, candidate, destination } = journal;
  // A theme's name may have been typed wrong.
  if (destination !== places.destination) return true;
  const isOther = journal.source !== places.source;
  const hasChanged = isOther || journal.fingerprint !== fingerprint;
  switch (phase) {
    // A partial candidate can't be continued, as the copy runs only where none stands. A complete
    // one is kept.
    case 'copying':
      return (
        hasChanged || ((await standingAt(candidate)) && !(await holds(candidate, journal, leave)))
      );
    // The candidate is complete by now, so a later change in the same source doesn't matter: the
    // old version is placed first, and `place` reports the change.
    case 'copied':
    case 'preserved':
      return isOther;
    case 'placed':
      // Asked first, because a missing theme would otherwise be taken for an edited one.
      if (!(await standingAt(destination))) return true;
      if (!(await holds(destination, journal, leave)))
        throw refusal('The placed source was edited; it was preserved.');
      return hasChanged;
  }
}

/** An interrupted placement may have taken a theme away and put none in its place. */
async function giveBackFormer({ phase, destination, previous }: PlacementJournal) {
  // After 'placed', a missing theme was taken away later, so the former one isn't brought back for
  // it.
  const isMissing = phase !== 'placed' && !(await standingAt(destination));
  if (isMissing && (await standingAt(previous))) await rename(previous, destination);
}

type Phase = PlacementJournal['phase'];

/** What each phase is left by, and for which. */
const NEXT: Record<
  Exclude<Phase, 'placed'>,
  (journal: PlacementJournal, leave: Leave) => Promise<Phase>
> = {
  async copying(journal, leave) {
    const { source, candidate } = journal;
    if (!(await standingAt(candidate)))
      await cp(source, candidate, {
        recursive: true,
        force: false,
        errorOnExist: true,
        verbatimSymlinks: true,
      });
    // The candidate shows whether the copy is complete, the source whether it changed meanwhile.
    // `verbatimSymlinks` above keeps relative links as written instead of pointing them back into
    // the source.
    if (!(await holds(candidate, journal, leave)) || !(await holds(source, journal, leave)))
      throw refusal('Source changed while copying; originals were preserved.');
    return 'copied';
  },

  async copied(journal, leave) {
    const { candidate, destination, previous } = journal;
    if (!(await holds(candidate, journal, leave)))
      throw refusal('The prepared source changed. Its files and original theme were preserved.');
    // If only `destination` stands, it is moved away. If only `previous` stands, a crash came
    // after that move; if neither does, the theme is new to this website. Both together are
    // refused.
    const former = await standingAt(destination);
    if (former && (await standingAt(previous)))
      throw refusal('Both theme destinations exist; inspect before retrying.');
    if (former && !former.isDirectory())
      throw refusal('The destination theme is linked or replaced.');
    if (former) await rename(destination, previous);
    return 'preserved';
  },

  async preserved(journal, leave) {
    const { candidate, destination } = journal;
    if (await standingAt(destination)) {
      // A crash came between the move and the journal.
      if ((await standingAt(candidate)) || !(await holds(destination, journal, leave)))
        throw refusal('The theme destination changed; all folders were preserved.');
      return 'placed';
    }
    if (!(await holds(candidate, journal, leave)))
      throw refusal('Prepared source changed before placement.');
    // A rename brings the theme in whole, so the website never has half of it. If the check after
    // it fails, the phase stays 'preserved' and the next call refuses the folder again.
    await rename(candidate, destination);
    if (!(await holds(destination, journal, leave)))
      throw refusal('Source changed before binding. All folders were preserved.');
    return 'placed';
  },
};
