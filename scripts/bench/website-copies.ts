/*
 * Compares `copySiteSnapshot` on 20,000 small files with three rounds of `cp` and `sha256sum` on
 * the same files. `orderOf` describes the website as a snapshot with fixed answers about its
 * revision and database, and `filesIn` streams the files from the disk. Each run writes into a
 * folder of its own, so that it finds nothing of an earlier one.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type CopySnapshotSource, copySiteSnapshot } from '../../main/copies/jobs/index.ts';
import { ratioOf, timed } from '../measuring.ts';

const FILES = 20_000;
const RUNS = 3;

/** A copy is made and proven before every Action, and its person waits for it. */
export async function measure() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'website-copies-')));
  const website = join(root, 'website');
  const paths = Array.from({ length: FILES }, (_, number) => `part-${number % 200}/${number}.php`);
  for (let part = 0; part < 200; part++)
    mkdirSync(join(website, `part-${part}`), { recursive: true });
  for (const path of paths) writeFileSync(join(website, path), `<?php // ${path}\n`.repeat(60));

  const copyPlainly = async (run: number) => {
    for (let round = 0; round < 3; round++) {
      // Run 0 makes `plain-0-0` to `plain-0-2`. Into a folder that already exists, `cp` would put
      // the website one level deeper.
      const copy = join(root, `plain-${run}-${round}`);
      execFileSync('cp', ['-a', website, copy]);
      // With `+`, `find` hands many paths to one `sha256sum`; a program started for each file
      // would make the yardstick far slower.
      execFileSync('sh', ['-c', 'find . -type f -exec sha256sum {} + > /dev/null'], { cwd: copy });
    }
  };
  const order = orderOf(website, paths);
  const ratio = await ratioOf(
    (run) => timed(() => copySiteSnapshot({ ...order, root: join(root, `copy-${run}`) })),
    (run) => timed(() => copyPlainly(run)),
    RUNS,
  );
  rmSync(root, { recursive: true });
  return [
    {
      name: `a proven copy of ${FILES} small files, without its database, to copying and hashing them three times`,
      ratio,
      limit: 2.5,
    },
  ];
}

function orderOf(website: string, paths: string[]) {
  // Each opening makes a new `filesIn`, because a generator can be read through only once.
  const source = async (): Promise<CopySnapshotSource> => ({
    snapshotId: 'snapshot',
    revision: 'revision',
    capturedAt: new Date().toISOString(),
    files: filesIn(website, paths),
    database: () => Buffer.from('dump'),
    // The same as `revision` above, as for a website that nobody changes during the copy.
    currentRevision: async () => 'revision',
    close() {},
  });
  return {
    scope: {
      accountId: 'account',
      orgId: 'workspace',
      siteId: 'website',
      environment: 'production',
      sourceId: 'source',
      sourceRevision: 'revision',
    },
    openSnapshot: source,
    preflight: async () => {},
    verifyDatabase: async () => 'Not looked at here.',
  };
}

/** By the hundred, as the cloud service sends them. */
async function* filesIn(website: string, paths: string[]) {
  // The next hundred is read when the last file of this one has been taken, so a slow consumer
  // does not pile up the website in memory. `Promise.all` keeps the order of `paths`.
  for (let next = 0; next < paths.length; next += 100)
    yield* await Promise.all(
      paths
        .slice(next, next + 100)
        .map(async (path) => ({ path, bytes: await readFile(join(website, path)) })),
    );
}
