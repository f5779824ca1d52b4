/*
 * Makes the surroundings that tests of a preparation work in: a website's copy, a folder for the
 * site in the Local app, and the step that ties both together. The files come from memory and pass
 * through the real `copySiteSnapshot`, so the receipt in `request.copy` is a genuine one.
 * `filesIn` reads a folder back as an object that a test can compare with what went in.
 */
import { mkdir, mkdtemp, readdir, readFile, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { copySiteSnapshot } from '../../copies/jobs/index.ts';
import type { LocalPreparationRequest } from '../app/index.ts';
import type { PreparationStep } from './step.ts';

export const WORDPRESS = {
  'index.php': '<?php // hello',
  'wp-settings.php': '<?php',
  'wp-includes/version.php': "<?php $wp_version = '6.8';",
};

/**
 * A missing `directories` reaches the snapshot as `undefined`, while an empty list reaches it as a
 * listing without entries.
 */
interface Website {
  files?: Record<string, string>;
  directories?: string[];
  database?: string;
  address?: string;
}

/** A website's verified copy, and a website in the Local app that nothing was prepared in. */
export async function preparation({
  files = WORDPRESS,
  directories,
  database = 'dump',
  address,
}: Website = {}) {
  // Short, for the sockets that lie in it.
  const folder = await realpath(await mkdtemp('/tmp/lc-'));
  const copies = join(folder, 'copies');
  await mkdir(copies, { mode: 0o700 });
  // These ids equal `userId`, `orgId` and `website.id` in the request below. `verifiedCopy`
  // compares them and refuses the copy if one differs.
  const scope = {
    accountId: 'ann',
    orgId: 'org',
    siteId: 'bakery',
    environment: 'production',
    sourceId: 'source',
    sourceRevision: '1',
  };
  // A generator can be run through once only, so `openSnapshot` makes new ones at each call.
  async function* listed<Item>(items: Item[]) {
    yield* items;
  }
  const copy = await copySiteSnapshot({
    root: copies,
    scope,
    openSnapshot: async () => ({
      snapshotId: 'snapshot',
      revision: '1',
      capturedAt: new Date().toISOString(),
      notes: { address },
      directories: directories && listed(directories),
      files: listed(
        Object.entries(files).map(([path, text]) => ({
          path,
          bytes: Buffer.from(text),
        })),
      ),
      database: () => Buffer.from(database),
      // The same as `revision` and `sourceRevision`: this source never changes while it is copied.
      currentRevision: async () => '1',
      close() {},
    }),
    preflight: async () => {},
    // The dump is not loaded anywhere, so a text such as 'dump' will do.
    verifyDatabase: async () => 'restored',
  });
  const site = {
    id: 'a1',
    path: join(folder, 'Local Sites/bakery'),
    url: 'http://bakery.local/',
  };
  await mkdir(join(site.path, 'app/public'), { recursive: true });
  const request: LocalPreparationRequest = {
    root: join(folder, 'records'),
    userId: 'ann',
    orgId: 'org',
    setupId: 'setup',
    website: { id: 'bakery', url: 'https://bakery.example' },
    action: 'prepare-files',
    copy,
  };
  // The folder `records/one` is only named here, not made.
  const step: PreparationStep = {
    request,
    records: join(folder, 'records/one'),
    site,
    signal: new AbortController().signal,
    admit: async () => {},
  };
  return { folder, copy, step };
}

/** Every file below a folder, with its text. */
export async function filesIn(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const read = files.map(async ({ parentPath, name }) => {
    const file = join(parentPath, name);
    return [file.slice(folder.length + 1), await readFile(file, 'utf8')] as const;
  });
  // The folder and its slash are cut off, so `/tmp/lc-x/wp-includes/version.php` becomes
  // `wp-includes/version.php`; `folder` must have no slash at its end. Sorting makes the result
  // independent of the order in which the folder was listed.
  return Object.fromEntries((await Promise.all(read)).sort());
}
