import { statfs } from 'node:fs/promises';
import type { CopyScope, SiteCopyJobs } from '../website-copies/index.ts';

const GIB = 1024 ** 3;

/** Of the disk that the copies lie on, in bytes. */
export interface DiskSpace {
  free: number;
  disk: number;
}

interface Room {
  space(): Promise<DiskSpace>;
  jobs: Pick<SiteCopyJobs, 'ended' | 'remove'>;
  actor: string;
  /** The copy is still needed: by its Action, or by the website's setup. */
  isNeeded(scope: CopyScope): Promise<boolean>;
  removed(scope: CopyScope): Promise<void>;
}

/**
 * Looks whether a copy of so many bytes fits beside its backup and the checks of both. Copies are kept for as long as
 * there is room for a new one, and the oldest ones of ended Actions go first. Of each website the newest stays.
 */
export async function hasRoom(room: Room, bytes: number): Promise<boolean> {
  const wanted = 4 * bytes + GIB;
  if (!Number.isSafeInteger(wanted)) return false;
  const suffices = ({ free, disk }: DiskSpace) => free >= wanted && free - 2 * bytes >= disk / 10;
  let space = await room.space();
  if (!suffices(space))
    for (const scope of await removable(room)) {
      // One that can't be removed must not keep the others, or the new copy.
      if (await room.jobs.remove(scope).catch(() => false)) await room.removed(scope);
      space = await room.space();
      if (suffices(space)) break;
    }
  return space.free >= wanted;
}

export async function spaceOf(folder: string): Promise<DiskSpace> {
  const { bavail, blocks, bsize } = await statfs(folder);
  return { free: bavail * bsize, disk: blocks * bsize };
}

async function removable({ jobs, actor, isNeeded }: Room): Promise<CopyScope[]> {
  const own = (await jobs.ended()).filter(({ scope }) => scope.accountId === actor);
  // The later ones take the earlier ones' places.
  const newest = new Map(
    own.filter(({ capturedAt }) => capturedAt).map(({ scope }) => [scope.siteId, scope]),
  );
  const found: CopyScope[] = [];
  for (const { scope } of own)
    if (
      !scope.sourceRevision.startsWith('clone:') &&
      newest.get(scope.siteId) !== scope &&
      !(await isNeeded(scope))
    )
      found.push(scope);
  return found;
}
