import { type RepositorySnapshot, repositoryRequestsAt } from '../../../shared/cloud/index.ts';
import { safeName } from '../../../shared/git/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { absentFiles, checkOut } from './checkout.ts';
import { downloadHistory, type RepositoryApi } from './download.ts';
import { leadsAway, linksOf } from './plain-tree.ts';
import { finishInterruptedRecovery, type Recovery, recoverContextCheckout } from './recovery.ts';
import { cloudCommitOf, headOf, listCommit, openRepository, pointTo } from './repository.ts';
import { type OnSetAside, tellParked } from './set-aside.ts';

type SyncResult = RepositorySnapshot & { recovery?: Recovery };

interface SyncOptions {
  /** What the cloud has, where the caller has just asked. */
  newest?: RepositorySnapshot;
  /** Hears how many objects have come. */
  onProgress?: (count: number) => void;
  onSetAside?: OnSetAside;
}

/**
 * Brings a working copy to the cloud's newest commit. Local edits are never overwritten: where they cannot be
 * joined with it, the copy is rebuilt and the old one parked.
 */
export async function syncContextRepository(
  dir: string,
  endpoint: string,
  api: RepositoryApi,
  { newest, onProgress, onSetAside }: SyncOptions = {},
): Promise<SyncResult> {
  const snapshot =
    newest ?? (await ask(api, repositoryRequestsAt(endpoint).snapshot, { query: {} }));
  if (!snapshot.files.every(({ path }) => path.split('/').every(safeName)))
    throw new Error('Unsafe context file path.');
  await finishRecovery(dir, endpoint, onSetAside);
  const links = await linksOf(dir);
  await openRepository(dir);
  const { head } = snapshot;
  if (!head) return snapshot;

  const localHead = await headOf(dir);
  let missesFiles = false;
  if (localHead === head) {
    const tracked = snapshot.files.map(({ path }) => path);
    missesFiles =
      absentFiles(dir, tracked).length > 0 || tracked.some((path) => leadsAway(links, path));
    if (!missesFiles) {
      if ((await cloudCommitOf(dir)) !== head) await pointTo(dir, head);
      return snapshot;
    }
  }

  const history = await downloadHistory(dir, { head, localHead }, endpoint, api, onProgress);
  const rebuilt = async () => {
    const recovery = await recoverContextCheckout(dir, head);
    tellParked(endpoint, recovery, onSetAside);
    return { ...snapshot, recovery };
  };
  if (missesFiles || (localHead && !history.has(localHead))) return rebuilt();
  const from = await listCommit(dir, localHead);
  const to = await listCommit(dir, head);
  const isOpen = ![...from.files.keys(), ...to.files.keys()].some((path) => leadsAway(links, path));
  if (isOpen && !(await checkOut(dir, from.files, to.files, head)).length) return snapshot;
  return rebuilt();
}

/** Must come before everything else that is done in a working copy: without its folder, all of it would count as deleted. */
export async function finishRecovery(
  dir: string,
  endpoint: string,
  onSetAside: OnSetAside | undefined,
) {
  const record = await finishInterruptedRecovery(dir);
  if (record) tellParked(endpoint, { ...record, folder: record.recovery }, onSetAside);
}
