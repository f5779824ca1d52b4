/*
 * Backs up a website of 20,000 small files twice and compares the two times. The files are written
 * before the backups start, and both calls of `verifyForTask` share the same `backups`, so the
 * second can build on what the first has left.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { verifyForTask } from '../../main/copies/backups/index.ts';
import { startBackups } from '../../tests/support/website-backups.ts';
import { startServedWebsites } from '../../tests/support/website-server.ts';
import { timed } from '../measuring.ts';

const FILES = 20_000;

/** Every Action begins with a backup, and most find the website as the last one has left it. */
export async function measure() {
  const website = await startServedWebsites();
  for (let number = 0; number < FILES; number++) {
    // Each folder comes up 100 times; `recursive` lets the call pass when it is already there.
    const file = join(website.siteFolder, `wp-content/uploads/${number % 200}/${number}.php`);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `<?php // ${number}\n`.repeat(60));
  }
  const { backups, root } = startBackups(website, {
    // Answers at once: a real check would add about the same time to both backups and draw the
    // ratio towards 1.
    verifyDatabase: async () => 'Not looked at here.',
  });
  const backUp = (attempt: string) =>
    timed(() =>
      verifyForTask(backups, {
        orgId: website.site.workspace_id,
        siteId: website.site.id,
        attempt,
        signal: new AbortController().signal,
        onProgress: async () => {},
      }),
    );
  const first = await backUp('first');
  const second = await backUp('second');
  await backups.stop();
  await website.close();
  rmSync(root, { recursive: true, force: true });
  return [
    {
      name: `a second backup of an unchanged website of ${FILES} files, to the first, without the restores of its database`,
      ratio: second / first,
      limit: 0.3,
    },
  ];
}
