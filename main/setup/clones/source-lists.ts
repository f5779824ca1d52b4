import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CopyLink, CopyNotes } from '../../../shared/cloud/index.ts';
import { folderIn, leftBeside, linksIn, placesIn, tablesIn } from '../../../shared/server-lists.ts';
import { standingAt } from '../../base/files/index.ts';
import type { StagedTree } from './folders.ts';

// What the agent has had the server list beside its files.

const LINKS = 'source-links.tsv';
/** In what WordPress has elsewhere. */
const PART_LINKS = 'source-part-links.tsv';
const TABLES = 'source-tables.txt';
const OTHER_TABLES = 'source-other-tables.txt';
const PLACES = 'source-places.tsv';
const DATABASE_SUM = 'source-database.sha256';
const MOST_BYTES = 16 * 1024 * 1024;

async function listAt(staging: string, name: string): Promise<string> {
  const file = join(staging, name);
  const found = await standingAt(file);
  return found?.isFile() && found.size <= MOST_BYTES ? readFile(file, 'utf8') : '';
}

/** Without both lists nobody would miss the pictures behind a link, or a table. */
export async function missingList(staging: string) {
  if (!(await standingAt(join(staging, LINKS)))) return 'links-missing';
  return (await listedTables(staging)) ? undefined : 'tables-missing';
}

/** The tables of the website, where they are known. */
export async function listedTables(staging: string): Promise<string[] | undefined> {
  const others = (await listAt(staging, OTHER_TABLES)).trim().split(',');
  const names = tablesIn(await listAt(staging, TABLES)).filter((name) => !others.includes(name));
  return names.length ? names : undefined;
}

/** What the server has sent as its database; nothing where it could not make a checksum. */
export async function listedDatabaseSum(staging: string): Promise<string | undefined> {
  return /^[0-9a-f]{64}$/.exec((await listAt(staging, DATABASE_SUM)).trim())?.[0];
}

interface ListedLinks {
  leftOut: CopyLink[];
  /** Should be here, though it lies elsewhere in the website's account. */
  missing: string[];
  /** Null where WordPress could not say. */
  places: NonNullable<CopyNotes['places']> | null;
  folder: string | undefined;
}

/** The links of the website, compared with what has arrived; nothing where their list can't be read. */
export async function listedLinks(
  staging: string,
  tree: StagedTree,
): Promise<ListedLinks | undefined> {
  const listed = linksIn(await listAt(staging, LINKS));
  const within = linksIn(await listAt(staging, PART_LINKS));
  if (!listed || !within) return;
  const said = await listAt(staging, PLACES);
  const places = placesIn(said);
  const { elsewhere = [], missing = [] } = places ?? {};
  // What a link leads to that lies in the way of WordPress's own is not wanted.
  const isWanted = (path: string) =>
    !elsewhere.some((place) => path === place.path || path.startsWith(`${place.path}/`));
  const linked = [...listed.linked.filter(({ path }) => isWanted(path)), ...within.linked];
  const others = [...listed.others, ...within.others];
  const leftOut = [
    ...listed.leftOut.filter(({ path }) => isWanted(path)),
    ...within.leftOut,
    ...missing.map((link) => ({ ...link, isInside: false })),
  ];
  const here = new Set([...tree.directories, ...tree.files].map(({ path }) => path));
  const known = new Set(leftOut.map(({ path }) => path));
  const unlisted = tree.links.filter((path) => !known.has(path));
  return {
    leftOut: [...leftOut, ...unlisted.map((path) => ({ path, place: '', isInside: false }))],
    missing: linked.flatMap(({ path }) => (here.has(path) ? [] : path)),
    places: places
      ? { folder: places.folder, elsewhere, linked, others, beside: leftBeside(places, linked) }
      : null,
    folder: folderIn(said),
  };
}
