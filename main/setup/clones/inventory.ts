import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isFinderFile, standingAt } from '../../base/files/index.ts';
import { forAll } from '../../copies/jobs/index.ts';
import type { StagedTree } from './folders.ts';

/** A file as the server has it. */
export interface Listed {
  bytes: number;
  /** Where the server could make one. */
  sha256?: string;
}

type Differences = Record<'missing' | 'different' | 'extra', string[]>;

export interface Comparison {
  /** The server's own list, by path. */
  listed: Map<string, Listed>;
  /** Every file of it was compared by content. */
  hashed: boolean;
  totals: Record<keyof Differences, number>;
  /** A few of each. */
  examples: Differences;
}

const MOST_BYTES = 512 * 1024 * 1024;
const MOST_EXAMPLES = 5;
/** No system has longer paths; a list without line ends would be one. */
const LONGEST_PATH = 4096;
const LONGEST_EXAMPLE = 300;

/** A few of many paths. They are kept in the clone's record, which has to stay small. */
export const examplesOf = (paths: readonly string[]): string[] =>
  paths
    .slice(0, MOST_EXAMPLES)
    .map((path) => (path.length > LONGEST_EXAMPLE ? `…${path.slice(1 - LONGEST_EXAMPLE)}` : path));

/** A size, the SHA-256 where there is one, and the path: all after the last tab that these need. */
const LINE = /^(\d{1,16})\t(?:([0-9a-fA-F]{64})\t)?(.*)$/s;

/** Reads the list of files that the agent had the server make. */
async function readInventory(file: string): Promise<Map<string, Listed>> {
  const found = await standingAt(file);
  if (!found?.isFile() || found.size > MOST_BYTES) throw invalid();
  const listed = new Map<string, Listed>();
  for (const text of (await readFile(file, 'utf8')).split('\n')) {
    const line = text.replace(/\r$/, '');
    if (!line) continue;
    const [, size = '', sha256, name = ''] = LINE.exec(line) ?? [];
    const path = name.replace(/^(?:\.\/)+/, '');
    const bytes = Number(size);
    const isSafe = !path.includes('\0') && !path.split('/').some((step) => /^\.{0,2}$/.test(step));
    if (isFinderFile(path)) continue;
    const isPath = isSafe && Buffer.byteLength(path) <= LONGEST_PATH && !listed.has(path);
    if (!size || !Number.isSafeInteger(bytes) || !isPath) throw invalid();
    listed.set(path, { bytes, ...(sha256 && { sha256: sha256.toLowerCase() }) });
  }
  if (!listed.size) throw invalid();
  return listed;
}

const invalid = () => new Error('inventory-invalid');

/** Compares what has arrived with what the server has. */
export async function compareInventory(
  inventory: string,
  website: string,
  tree: StagedTree,
  signal: AbortSignal,
): Promise<Comparison> {
  const listed = await readInventory(inventory);
  const here = new Map(tree.files.map(({ path, bytes }) => [path, bytes]));
  const paths = [...listed.keys()];
  const outcomes = await forAll([...listed], async ([path, { bytes, sha256 }]) => {
    signal.throwIfAborted();
    const received = here.get(path);
    if (received === undefined) return 'missing';
    const isSame =
      received === bytes && (!sha256 || (await digestOf(join(website, path), signal)) === sha256);
    return isSame ? 'same' : 'different';
  });
  const found: Differences = {
    missing: paths.filter((_, index) => outcomes[index] === 'missing'),
    different: paths.filter((_, index) => outcomes[index] === 'different'),
    extra: [...here.keys()].filter((path) => !listed.has(path)),
  };
  return {
    listed,
    hashed: [...listed.values()].every(({ sha256 }) => sha256),
    totals: each(found, (paths) => paths.length),
    examples: each(found, examplesOf),
  };
}

const each = <Value>(found: Differences, of: (paths: string[]) => Value) => ({
  missing: of(found.missing),
  different: of(found.different),
  extra: of(found.extra),
});

export async function digestOf(file: string, signal: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash, { signal });
  return hash.digest('hex');
}
