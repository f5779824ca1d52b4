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
  /** The person's backups from before Actions that are still open. */
  waysBack(): Promise<readonly { folder: string; action: string }[]>;
}

/** Fails with the refusal unless a copy of so many bytes fits beside its backup and the checks of both. */
export async function demandRoom(room: Room, bytes: number, refusal: string) {
  const wanted = 4 * bytes + GIB;
  if (Number.isSafeInteger(wanted) && (await makeRoom(room, wanted, 2 * bytes)) >= wanted) return;
  const here = new Set((await ownCopies(room)).map(({ backupDirectory }) => backupDirectory));
  const names = (await room.waysBack())
    .filter(({ folder }) => here.has(folder))
    .map(({ action }) => `“${action}”`);
  throw new Error(names.length ? `${refusal} ${keptFor(names)}` : refusal);
}

const keptFor = (names: readonly string[]) =>
  `The backups from before these unfinished Actions are kept: ${names.join(', ')}. Finish or decline them to make room.`;

/**
 * Answers what is free, if need be after removing old copies: until so much is, and a tenth of the disk stays when `kept`
 * of it is taken. Copies are kept for as long as that is so, and the oldest ones of ended Actions go first.
 */
export async function makeRoom(room: Room, wanted: number, kept: number): Promise<number> {
  const suffices = ({ free, disk }: DiskSpace) => free >= wanted && free - kept >= disk / 10;
  let space = await room.space();
  if (suffices(space)) return space.free;
  const { old, replaceable } = await removable(room);
  for (const { scope } of old) {
    await remove(room, scope);
    space = await room.space();
    if (suffices(space)) return space.free;
  }
  if (space.free + sizeOf(replaceable) < wanted) return space.free;
  for (const { scope } of replaceable) {
    if (space.free >= wanted) break;
    await remove(room, scope);
    space = await room.space();
  }
  return space.free;
}

/** Removes what was stopped, refused or cut off, and is no beginning of anything: each Action has a copy of its own. */
export async function removeUnfinished(room: Room) {
  const unfinished = (await ownCopies(room)).filter(({ capturedAt }) => !capturedAt);
  for (const { scope } of await unneeded(room, unfinished)) await remove(room, scope);
}

/** One that can't be removed must not keep the others, or the new copy. */
async function remove({ jobs, removed }: Room, scope: CopyScope) {
  if (await jobs.remove(scope).catch(() => false)) await removed(scope);
}

/** What could be free for a new copy. */
export async function possibleRoom(room: Room): Promise<number> {
  const { free } = await room.space();
  const { old, replaceable } = await removable(room);
  return free + sizeOf(old) + sizeOf(replaceable);
}

/** A whole copy has its backup beside it. */
const sizeOf = (copies: readonly KnownCopy[]) =>
  copies.reduce(
    (sum, { status, capturedAt }) => sum + status.bytesCopied * (capturedAt ? 2 : 1),
    0,
  );

export async function spaceOf(folder: string): Promise<DiskSpace> {
  const { bavail, blocks, bsize } = await statfs(folder);
  return { free: bavail * bsize, disk: blocks * bsize };
}

/**
 * Of each website the newest copy stays, and the way back from each open Action. Where there is such a way back, a new
 * copy may replace the newest one if nothing else makes room for it.
 */
async function removable(room: Room) {
  const own = await ownCopies(room);
  const folders = new Set((await room.waysBack()).map(({ folder }) => folder));
  const isWayBack = ({ backupDirectory = '' }: KnownCopy) => folders.has(backupDirectory);
  // The later ones take the earlier ones' places.
  const newest = new Map(
    own.filter(({ capturedAt }) => capturedAt).map((copy) => [copy.scope.siteId, copy]),
  );
  const isNewest = (copy: KnownCopy) => newest.get(copy.scope.siteId) === copy;
  const withWayBack = new Set(own.filter(isWayBack).map(({ scope }) => scope.siteId));
  const others = own.filter((copy) => !isWayBack(copy));
  return {
    old: await unneeded(
      room,
      others.filter((copy) => !isNewest(copy)),
    ),
    replaceable: await unneeded(
      room,
      others.filter((copy) => isNewest(copy) && withWayBack.has(copy.scope.siteId)),
    ),
  };
}

const ownCopies = async ({ jobs, actor }: Room): Promise<KnownCopy[]> =>
  (await jobs.ended()).filter(({ scope }) => scope.accountId === actor);

async function unneeded({ isNeeded }: Room, copies: readonly KnownCopy[]): Promise<KnownCopy[]> {
  const found: KnownCopy[] = [];
  for (const copy of copies)
    if (!copy.scope.sourceRevision.startsWith('clone:') && !(await isNeeded(copy.scope)))
      found.push(copy);
  return found;
}
