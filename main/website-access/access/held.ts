import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { websiteAccessRequests } from '../../../shared/cloud/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import type { Session } from '../../account/session/index.ts';
import { isFinalRefusal } from '../../base/errors/index.ts';
import { atomicFile, numberOnDisk } from '../../base/files/index.ts';
import { createRepetition } from '../../base/repetition/index.ts';
import { ask, tell } from '../../cloud/call/index.ts';

/** How the cloud finds an access again. */
interface HeldAccess {
  org: string;
  run: string;
}
const notedAccess = z.object({
  org: z.string(),
  run: z.string(),
  /** The one that it was noted in. A copy of the profile has accesses of another computer, which may be at work. */
  folder: z.string(),
});

const LONGEST_RETURN = 5000;
const PAUSES = { first: 5000, longest: 60_000 };

/** Remembers the accesses that this computer has, also over a sudden end of the app, until the cloud has them back. */
export function createHeldAccesses({
  session,
  personalFolder,
}: {
  session: () => Session | undefined;
  /** A private folder of this person. */
  personalFolder: (userId: string) => string;
}) {
  const folderOf = (userId: string) => join(personalFolder(userId), 'accesses');
  const fileOf = (userId: string, { run }: HeldAccess) => join(folderOf(userId), `${run}.json`);
  /** Those of this start, until the cloud has them back. */
  const own = new Map<string, { isOver: boolean; noted: Promise<unknown> }>();
  const returning = createRepetition(PAUSES, () => void returnAll());
  let served: Session | undefined;

  async function giveBack({ lastingApi, userId }: Session, access: HeldAccess): Promise<boolean> {
    const known = own.get(access.run);
    const isReturned = known
      ? tell(lastingApi, websiteAccessRequests.end, access, { timeout: LONGEST_RETURN }).then(
          () => true,
        )
      : ask(lastingApi, websiteAccessRequests.leave, access).then(({ ended }) => ended);
    if (!(await isReturned.catch(isFinalRefusal))) return false;
    await known?.noted;
    own.delete(access.run);
    await rm(fileOf(userId, access), { force: true }).catch(() => {});
    return true;
  }

  async function returnAll() {
    const person = session();
    if (!person) return;
    await Promise.all([...own.values()].map(({ noted }) => noted));
    const known = await readAll(folderOf(person.userId));
    const left = known.filter(({ run }) => own.get(run)?.isOver !== false);
    const returned = await Promise.all(left.map((access) => giveBack(person, access)));
    if (returned.includes(false)) returning.again();
    else returning.ended();
  }

  return {
    /** Answers how to give the access back. That has happened once it answers, or is tried again by itself. */
    hold(person: Session, access: HeldAccess): () => Promise<void> {
      const folder = folderOf(person.userId);
      const noted = mkdir(folder, { recursive: true, mode: 0o700 })
        .then(() => ({ ...access, folder: numberOnDisk(folder) }))
        .then((held) => atomicFile(fileOf(person.userId, access), JSON.stringify(held)))
        .catch(() => {});
      const held = { isOver: false, noted };
      own.set(access.run, held);
      return async () => {
        held.isOver = true;
        if (!(await giveBack(person, access))) returning.again();
      };
    },

    /** The person is confirmed: what an earlier start has left goes back. Called again, it does nothing. */
    returnLeft() {
      const person = session();
      if (person === served) return;
      served = person;
      void returnAll();
    },
  };
}

async function readAll(folder: string): Promise<HeldAccess[]> {
  const names = await readdir(folder).catch(() => []);
  const texts = names.map((name) => readFile(join(folder, name), 'utf8').catch(() => ''));
  return (await Promise.all(texts)).flatMap((text) => {
    const access = notedAccess.safeParse(parsedJson(text)).data;
    return access && access.folder === numberOnDisk(folder) ? access : [];
  });
}
