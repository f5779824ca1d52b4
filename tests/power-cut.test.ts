/*
 * Starts the cloud program again and again on one data folder and has it cut off at chosen steps
 * while it saves a context document. Each round of the loop first looks at what the round before
 * has left behind and then makes the next save. What counts is that database and Git repository
 * agree, and that a save which was answered is there after the restart.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { freshDataFolder, signInCookie } from '../cloud/test-cloud.ts';
import { ask, createCloudCall } from '../main/cloud/call/index.ts';
import {
  documentRequests,
  websiteRepositoryRequests as repository,
  workspaceRequests,
} from '../shared/cloud/index.ts';
import { startCloudProgram } from './support/cloud-program.ts';

/** The first two come before the database knows of the save, the last one after. */
const STEPS = [4, 9, 14];
const PATH = 'notes/cut.md';

test('a power cut while a context is saved leaves the former version or the new one, whole', async () => {
  const data = await freshDataFolder();
  let cookie = '';
  const start = async (cutAt?: number) => {
    const cloud = await startCloudProgram(
      data,
      cutAt
        ? {
            NODE_OPTIONS: '--import=./tests/support/power-cut.mjs',
            POWER_CUT_AT: `${cutAt}`,
          }
        : {},
    );
    // Signed in once; the same cookie has to hold after every restart.
    cookie ||= await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
    const call = createCloudCall({
      apiOrigin: cloud.origin,
      cookie: () => cookie,
      startBrowserBridge: async () => ({ ready: false }),
    });
    return { ...cloud, call };
  };
  const first = await start();
  const { workspaces } = await ask(first.call, workspaceRequests.list, {});
  const org = workspaces[0]?.id ?? '';
  const { sites } = await ask(first.call, workspaceRequests.snapshot, { org });
  const place = { org, site: sites[0]?.id ?? '', kind: 'context' };

  /** What the service has now; database and Git folder agree on it. */
  async function version(call: typeof first.call) {
    const { head, repositoryId } = await ask(call, repository.snapshot, { ...place, query: {} });
    const folder = join(data, 'repositories', `${repositoryId}.git`);
    const git = (...args: string[]) =>
      execFileSync('git', ['--git-dir', folder, ...args], { encoding: 'utf8' }).trim();
    // fsck prints nothing for an intact repository. Dangling objects are allowed, since an
    // interrupted save may leave some that no branch refers to.
    expect(git('fsck', '--strict', '--no-dangling')).toBe('');
    expect(git('rev-parse', 'main')).toBe(head);
    const documents = await ask(call, documentRequests.list, place);
    const text = documents.find(({ path }) => path === PATH)?.content;
    // ls-tree prints nothing while the file is not on main, so git show, which would fail, is not
    // run and the empty text matches a missing document.
    expect(git('ls-tree', '-r', 'main', PATH) && git('show', `main:${PATH}`)).toBe(text ?? '');
    return { head, text };
  }

  let former = await version(first.call);
  await first.stop();
  const found: string[] = [];
  let saving: { text: string; answered: boolean } | undefined;
  // The last round has no cut: it judges the save of step 14 and makes one that has to be
  // answered.
  for (const step of [...STEPS, undefined]) {
    const cloud = await start(step);
    const now = await version(cloud.call);
    if (saving) {
      const isNew = now.text === saving.text;
      // The new text is accepted with or without an answer. The former version must be unchanged,
      // head included, and the save must not have been answered.
      if (!isNew) expect([now, saving.answered]).toEqual([former, false]);
      found.push(isNew ? 'new' : 'former');
    }
    former = now;
    const text = `Written before step ${step}`;
    const body = {
      expectedHead: former.head,
      operationId: randomUUID(),
      message: 'Save',
      files: [{ path: PATH, executable: false, data: Buffer.from(text).toString('base64') }],
    };
    // A cut ends the connection, so a failed request is an outcome here and not an error.
    const answered = await ask(cloud.call, repository.save, { ...place, body }).then(
      () => true,
      () => false,
    );
    saving = { text, answered };
    await cloud.stop();
  }
  expect(found).toEqual(['former', 'former', 'new']);
  expect(saving).toMatchObject({ answered: true });
});
