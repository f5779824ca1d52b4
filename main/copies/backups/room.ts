import { statfs } from 'node:fs/promises';
import type { CopyScope, KnownCopy, SiteCopyJobs } from '../jobs/index.ts';

const GIB = 1024 ** 3;

/** Of the disk that the copies lie on, in bytes. */
export interface DiskSpace {
  free: number;
  disk: number;
}

/** The disk for those who copy websites in another way. */
export interface CopySpace {
  /** Counts what old copies would leave. */
  possible(): Promise<number>;
  /** Removes old copies as `makeRoom` does. */
  make(wanted: number, kept: number): Promise<number>;
}

export interface Room {
  space(): Promise<DiskSpace>;
  jobs: Pick<SiteCopyJobs, 'ended' | 'remove'>;
  actor: string;
  /** The copy is still needed: by its Action, or by the website's setup. */
  isNeeded(scope: CopyScope): Promise<boolean>;
  removed(scope: CopyScope): Promise<void>;
}

/** Looks whether a copy of so many bytes fits beside its backup and the checks of both. */
export async function hasRoom(room: Room, bytes: number): Promise<boolean> {
  const wanted = 4 * bytes + GIB;
  return Number.isSafeInteger(wanted) && (await makeRoom(room, wanted, 2 * bytes)) >= wanted;
}

/**
 * Answers what is free, if need be after removing old copies: until so much is, and a tenth of the disk stays when `kept`
 * of it is taken. Copies are kept for as long as that is so, and the oldest ones of ended Actions go first.
 */
export async function makeRoom(room: Room, wanted: number, kept: number): Promise<number> {
  const suffices = ({ free, disk }: DiskSpace) => free >= wanted && free - kept >= disk / 10;
  let space = await room.space();
  if (!suffices(space))
    for (const { scope } of await removable(room)) {
      await remove(room, scope);
      space = await room.space();
      if (suffices(space)) break;
    }
  return space.free;
}

/** Removes what was stopped, refused or cut off, and is no beginning of anything: each Action has a copy of its own. */
export async function removeUnfinished(room: Room) {
  for (const { scope, capturedAt } of await removable(room))
    if (!capturedAt) await remove(room, scope);
}

/** One that can't be removed must not keep the others, or the new copy. */
async function remove({ jobs, removed }: Room, scope: CopyScope) {
  if (await jobs.remove(scope).catch(() => false)) await removed(scope);
}

/** What could be free for a new copy. */
export async function possibleRoom(room: Room): Promise<number> {
  const { free } = await room.space();
  const sizes = (await removable(room)).map(
    ({ status, capturedAt }) => status.bytesCopied * (capturedAt ? 2 : 1),
  );
  return sizes.reduce((sum, bytes) => sum + bytes, free);
}

export async function spaceOf(folder: string): Promise<DiskSpace> {
  const { bavail, blocks, bsize } = await statfs(folder);
  return { free: bavail * bsize, disk: blocks * bsize };
}

/** Of each website the newest stays. */
async function removable({ jobs, actor, isNeeded }: Room): Promise<KnownCopy[]> {
  const own = (await jobs.ended()).filter(({ scope }) => scope.accountId === actor);
  // The later ones take the earlier ones' places.
  const newest = new Map(
    own.filter(({ capturedAt }) => capturedAt).map(({ scope }) => [scope.siteId, scope]),
  );
  const found: KnownCopy[] = [];
  for (const copy of own) {
    const { scope } = copy;
    if (
      !scope.sourceRevision.startsWith('clone:') &&
      newest.get(scope.siteId) !== scope &&
      !(await isNeeded(scope))
    )
      found.push(copy);
  }
  return found;
}
