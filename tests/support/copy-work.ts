// A copy of a website as a process of its own, which the test can kill: copy-work.mjs PLACE [LOCAL APP]
import { resolve } from 'node:path';
import { createRestoreCheck } from '../../main/copies/database/index.ts';
import { copySiteSnapshot } from '../../main/copies/jobs/index.ts';
import { localPrograms } from '../../main/local/app/index.ts';

const [, , root = '', localApp] = process.argv;
const restore = createRestoreCheck(resolve('stand-ins/sandbox/launcher.pl'));
let entered = '';
const runtime = localApp ? await localPrograms(localApp).database() : null;

async function* files() {
  for (let number = 0; number < 500; number++)
    yield { path: `part-${number % 20}/${number}`, bytes: Buffer.alloc(2000, String(number)) };
}

try {
  const { files: copied } = await copySiteSnapshot({
    root,
    jobId: '0a000000-0000-4000-8000-000000000001',
    scope: {
      accountId: 'ann',
      orgId: 'org',
      siteId: 'bakery',
      environment: 'production',
      sourceId: 'source',
      sourceRevision: '1',
    },
    openSnapshot: async () => ({
      snapshotId: 'snapshot',
      revision: '1',
      capturedAt: new Date().toISOString(),
      files: files(),
      database: () => Buffer.from('CREATE TABLE wp_options (name TEXT);'),
      currentRevision: async () => '1',
      close() {},
    }),
    preflight: async () => {},
    verifyDatabase: async (path, signal) =>
      runtime ? restore(path, runtime, signal) : 'Not looked at.',
    onProgress({ phase }) {
      if (phase !== entered) process.send?.(phase);
      entered = phase;
    },
  });
  console.log(copied.length);
} catch (error) {
  console.log(error instanceof Error ? error.message : error);
}
process.disconnect?.();
