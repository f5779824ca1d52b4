/*
 * Compares saving one changed note in a context with a long history to the same save in contexts
 * with a short one. All go through the real save code, a cloud in a process of its own, and copies
 * in a temporary folder. The old context gets its history first, outside the time.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { EXAMPLE_ACCOUNT } from '../../cloud/seed/index.ts';
import { signInCookie } from '../../cloud/test-cloud.ts';
import { ask, createCloudCall } from '../../main/cloud/call/index.ts';
import {
  saveContextRepository,
  syncContextRepository,
} from '../../main/repositories/context/index.ts';
import { repositoryAddress, workspaceRequests } from '../../shared/cloud/index.ts';
import { startCloudProgram } from '../../tests/support/cloud-program.ts';
import { ratioOf, timed } from '../measuring.ts';

const SAVES = 400;
const FIRST = 20;
/** So many contexts make their first saves, as one save differs from the next by more than a tenth. */
const FRESH = 5;

/** What an agent writes arrives as quickly after hundreds of saves as at the beginning. */
export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'context-saves-'));
  const cloud = await startCloudProgram(join(folder, 'cloud'));
  const cookie = await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
  const call = createCloudCall({
    apiOrigin: cloud.origin,
    cookie: () => cookie,
    startBrowserBridge: async () => ({ ready: false }),
  });
  const { workspaces } = await ask(call, workspaceRequests.list, {});
  const org = workspaces[0]?.id ?? '';
  const { sites } = await ask(call, workspaceRequests.snapshot, { org });

  const contextOf = async (site: string) => {
    const endpoint = repositoryAddress({ org, site, kind: 'context' });
    const copy = join(folder, site);
    await syncContextRepository(copy, endpoint, call);
    const write = (note: number, version: number) =>
      writeFileSync(join(copy, `note-${note}.md`), `# Note\n\nVersion ${version}\n`);
    const save = () => saveContextRepository(copy, endpoint, call, []);
    // Both have all notes from the beginning, and differ in their history alone.
    for (let note = 0; note < FIRST; note++) write(note, -1);
    // This save brings all the notes, so that a timed one carries a single change.
    await save();
    // Version 45 rewrites note 5. The notes began at version -1, so even version 0 changes
    // something. Writing the file stays outside the time.
    return (version: number) => {
      write(version % FIRST, version);
      return timed(save);
    };
  };
  const [old, ...fresh] = await Promise.all(
    sites.slice(0, 1 + FRESH).map(({ id }) => contextOf(id)),
  );
  if (!old || fresh.length < FRESH) throw new Error('The example has too few websites.');
  // One after another, as each save builds on the one before in the same copy.
  for (let save = 0; save < SAVES; save++) await old(save);
  // Save 37 is version 437 of the old context, and version 7 of fresh context 2. Over 100 saves
  // each fresh context gets just 20, so its history stays short.
  const ratio = await ratioOf(
    (save) => old(SAVES + save),
    (save) => fresh[save % FRESH]?.(Math.floor(save / FRESH)) ?? Number.NaN,
    FRESH * FIRST,
  );
  await cloud.stop();
  rmSync(folder, { recursive: true });
  return [
    {
      name: `a save after ${SAVES} others, to one of the first ${FIRST}`,
      ratio,
      limit: 1.2,
    },
  ];
}
