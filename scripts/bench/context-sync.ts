/*
 * Compares the sync of a context with the least work that could do the same. A repository is
 * filled over the API; then a first sync is set against its own requests plus a checkout by Git,
 * and a sync without news against one request and a Git status. The second comparison reuses the
 * first copy of the first one, so their order matters.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { EXAMPLE_ACCOUNT } from '../../cloud/seed/index.ts';
import { signInCookie } from '../../cloud/test-cloud.ts';
import { createCloudCall } from '../../main/cloud/call/index.ts';
import {
  type RepositoryApi,
  syncContextRepository,
} from '../../main/repositories/context/index.ts';
import { savedHead } from '../../shared/cloud/index.ts';
import { startCloudProgram } from '../../tests/support/cloud-program.ts';
import { ratioOf, timed } from '../measuring.ts';

const FILES = 1000;
const COMMITS = 200;
const FILES_PER_SAVE = 100;
const FIRST_RUNS = 5;
const NEXT_RUNS = 15;

/** Bringing a context to a computer costs little more than its download, and looking for news next to nothing. */
export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'context-sync-'));
  const cloud = await startCloudProgram(join(folder, 'cloud'));
  const cookie = await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
  const call = createCloudCall({
    apiOrigin: cloud.origin,
    cookie: () => cookie,
    startBrowserBridge: async () => ({ ready: false }),
  });
  const created = await call('/api/workspaces', 'POST', { name: 'Notes' });
  const endpoint = `/api/workspaces/${(created as { id: string }).id}/repositories/context`;
  await fillRepository(call, endpoint);

  const copy = (run: number) => join(folder, `copy-${run}`);
  // Holds the requests of the latest first sync, for the other side of the comparison to send
  // again.
  let requests: Parameters<RepositoryApi>[] = [];
  const noted: RepositoryApi = (...request) => {
    requests.push(request);
    return call(...request);
  };
  const first = await ratioOf(
    (run) => {
      // Emptied for each run, or the replay would also send the requests of earlier syncs.
      requests = [];
      return timed(() => sync(copy(run), endpoint, noted));
    },
    (run) =>
      timed(async () => {
        // The same requests in the same order, with nothing done to the replies. They and the copy
        // come from the sync of this run, which therefore has to go first.
        for (const request of requests) await call(...request);
        checkOut(copy(run), join(folder, `bare-${run}`));
      }),
    FIRST_RUNS,
  );
  // Copy 0 is up to date already, and nobody saves in between, so each run finds no news.
  const next = await ratioOf(
    () => timed(() => sync(copy(0), endpoint, call)),
    () =>
      timed(async () => {
        await call(endpoint);
        execFileSync('git', ['status', '--porcelain'], { cwd: copy(0) });
      }),
    NEXT_RUNS,
  );
  await cloud.stop();
  rmSync(folder, { recursive: true });
  return [
    {
      name: `a first sync of ${FILES} files and ${COMMITS} commits, to its bare requests and a checkout`,
      ratio: first,
      limit: 1.5,
    },
    {
      name: 'a sync without news, to one request and a Git status',
      ratio: next,
      limit: 3,
    },
  ];
}

const sync = (copy: string, endpoint: string, api: RepositoryApi) =>
  syncContextRepository(copy, endpoint, api);

/** Git's own checkout of a copy's newest commit into an empty folder. */
function checkOut(copy: string, target: string) {
  mkdirSync(target);
  // An index of its own, beside the target, leaves that of the copy as it was. The checkout also
  // starts from an empty one, so it has to write every file.
  execFileSync('git', ['--work-tree', target, 'checkout', '-q', '-f', 'HEAD', '--', '.'], {
    cwd: copy,
    env: { ...process.env, GIT_INDEX_FILE: `${target}.index` },
  });
}

/** The first saves bring the files, the others change one each. */
async function fillRepository(api: RepositoryApi, endpoint: string) {
  let expectedHead: string | null = null;
  // The 1,000 files lie in 40 folders, 25 in each, with about 1,400 characters per file.
  const file = (number: number, version: number) => ({
    path: `notes/topic-${number % 40}/note-${number}.md`,
    executable: false,
    data: Buffer.from(`# Note ${number}\n\n${`Version ${version} of it. `.repeat(80)}\n`).toString(
      'base64',
    ),
  });
  for (let commit = 0; commit < COMMITS; commit++) {
    const start = commit * FILES_PER_SAVE;
    // Commits 0 to 9 bring 100 files each. From 10 on, one file changes: commit 10 takes note 70,
    // commit 199 note 393. As 7 and 1,000 share no divisor, no note is changed twice, and its
    // version differs from the 0 it began with.
    const files =
      start < FILES
        ? Array.from({ length: FILES_PER_SAVE }, (_, number) => file(start + number, 0))
        : [file((commit * 7) % FILES, commit)];
    const saved = await api(`${endpoint}/files`, 'POST', {
      expectedHead,
      operationId: randomUUID(),
      message: `Save ${commit}`,
      files,
    });
    // Each save names the head that the last one made, and the first names none, so they cannot
    // run side by side.
    expectedHead = savedHead.parse(saved).head;
  }
}
