import { posix } from 'node:path';
import type { CopyNotes } from '../../shared/cloud/index.ts';
import { folderIn, leftBeside, PLACE_COMMANDS, placesIn } from '../../shared/server-lists.ts';
import { answerOf, BELONGS_HERE, quoted } from '../website-server/index.ts';
import { ExportFault } from './fault.ts';
import { readLinks } from './links.ts';
import type { StoredContent } from './stored-export.ts';
import {
  type Content,
  dropPart,
  emptyTree,
  measureFiles,
  type Run,
  readFiles,
  type WebsitePart,
  type WebsiteTree,
} from './website-files.ts';

type Places = ReturnType<typeof placesIn>;

interface Taking {
  onMeasured(size: { expectedFiles: number; fileBytes: number }): void;
  store(content: Content): Promise<StoredContent>;
  onSecondName(content: StoredContent): void;
}

const PATIENCE = 60_000;
/** For what needs none of the website's code. */
const SHORT_PATIENCE = 10_000;
const SILENT =
  'WordPress did not answer on the website’s server within a minute. Look there for what holds it up, then try again.';

/** The website's folder, and where WordPress has what belongs to it; nothing of that where it can't say. */
export async function readPlaces(run: Run) {
  const ask = async (command: string, limit: number) => {
    const { answer, exitCode } = await answerOf(run({ command, limit }));
    return { answer, isLate: exitCode === null };
  };
  const { answer, isLate } = await ask(PLACE_COMMANDS, PATIENCE);
  // Its code may hang where its settings can still be read, which is all that a backup needs.
  if (isLate && (await ask('wp config get table_prefix', SHORT_PATIENCE)).isLate)
    throw new ExportFault(SILENT);
  return { folder: folderIn(answer), places: placesIn(answer) };
}

const SETTINGS = 'wp-config.php';

/** The website's folder, and what WordPress has elsewhere. */
async function partsOf(run: Run, places: Places): Promise<WebsitePart[]> {
  const content = { links: await readLinks(run) };
  const parts: WebsitePart[] = [{ path: '', run, content }];
  const held = places ? [places.folder] : [];
  for (const { path, place } of places?.elsewhere ?? []) {
    const isFile = path === SETTINGS;
    const folder = isFile ? posix.dirname(place) : place;
    const there: Run = ({ command, ...more }) =>
      run({ command: `cd ${quoted(folder)} || exit\n${BELONGS_HERE}\n${command}`, ...more });
    const content = isFile
      ? { file: posix.basename(place) }
      : { links: await readLinks(there, held) };
    parts.push({ path, run: there, content });
    held.push(place);
  }
  return parts;
}

/** Takes over the website's folder, and to its usual path there whatever WordPress has elsewhere. */
export async function readWebsite(
  run: Run,
  places: Places,
  { onMeasured, store, onSecondName }: Taking,
): Promise<WebsiteTree & Pick<CopyNotes, 'places'>> {
  const parts = await partsOf(run, places);
  const measured = await Promise.all(parts.map(measureFiles));
  if (measured.every((size) => size !== undefined))
    onMeasured({
      expectedFiles: measured.reduce((sum, { expectedFiles }) => sum + expectedFiles, 0),
      fileBytes: measured.reduce((sum, { fileBytes }) => sum + fileBytes, 0),
    });
  const tree = emptyTree();
  for (const part of parts) {
    // What lies there instead is not what WordPress works with.
    if (part.path) dropPart(tree, part.path);
    await readFiles(tree, part, store, onSecondName);
  }
  if (!tree.files.size) throw new ExportFault('The website’s folder holds no files.');
  if (!places) return { ...tree, places: null };
  const { folder, elsewhere, missing } = places;
  tree.links.push(...missing.map((link) => ({ ...link, isInside: false })));
  const read = parts.flatMap(({ path, content }) =>
    'links' in content ? { own: path, ...content.links } : [],
  );
  // A link that lies in the way of what WordPress has elsewhere is none of the website's.
  const isInTheWay = (path: string, own: string) =>
    elsewhere.some(
      (part) => part.path.length > own.length && `${path}/`.startsWith(`${part.path}/`),
    );
  const linked = read.flatMap(({ own, linked }) =>
    linked
      .map(({ path, place }) => ({ path: posix.join(own, path), place }))
      .filter(({ path }) => !isInTheWay(path, own) && !tree.unread.has(path)),
  );
  const others = read.flatMap(({ own, others }) => others.map((path) => posix.join(own, path)));
  const beside = leftBeside(places, linked);
  return { ...tree, places: { folder, elsewhere, linked, others, beside } };
}
