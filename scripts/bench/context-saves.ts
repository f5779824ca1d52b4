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
import { median, timed } from '../measuring.ts';

const SAVES = 400;
const COMPARED = 20;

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
    return (save: number) => {
      writeFileSync(join(copy, `note-${save % COMPARED}.md`), `# Note\n\nVersion ${save}\n`);
      return timed(() => saveContextRepository(copy, endpoint, call, []));
    };
  };
  const [old, fresh] = await Promise.all(sites.slice(0, 2).map(({ id }) => contextOf(id)));
  if (!old || !fresh) throw new Error('The example has too few websites.');
  for (let save = 0; save < SAVES - COMPARED; save++) await old(save);
  const first: number[] = [];
  const last: number[] = [];
  // In turn, so that whatever else the computer does slows both.
  for (let save = 0; save < COMPARED; save++) {
    first.push(await fresh(save));
    last.push(await old(SAVES + save));
  }
  await cloud.stop();
  rmSync(folder, { recursive: true });
  return [
    {
      name: `of ${SAVES} saves in a row the last ${COMPARED}, to the first ${COMPARED}`,
      ratio: median(last) / median(first),
      limit: 1.2,
    },
  ];
}
