import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attemptRequests } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WorkingFolders } from '../../context/working-folder/index.ts';
import { takeOutUnwanted } from '../source/index.ts';
import { deliveredIn, recordsIn, shownIn } from './shown-change.ts';

interface Place {
  org: string;
  /** They tell the person in the Action's conversation what is left of it on this computer. */
  workingFolders: Pick<WorkingFolders, 'keepSetAside'>;
}

/**
 * Takes out of the person's working copies what Actions have changed that were declined since, wherever that was. What is
 * published stays there, as does all that still waits for somebody.
 */
export async function takeOutDeclined(
  root: string,
  { userId, api }: Session,
  { org, workingFolders }: Place,
): Promise<void> {
  const delivered = await recordsIn(deliveredIn(root));
  const own = delivered.filter((one) => one.userId === userId && one.org === org);
  if (!own.length) return;
  const attempts = own.map(({ attempt }) => attempt);
  const { decided } = await ask(api, attemptRequests.decidedChanges, { org, body: { attempts } });
  const decisions = new Map(decided.map((decision) => [decision.attempt, decision]));
  const underWay = await recordsIn(shownIn(root));
  const open = [...delivered.filter(({ attempt }) => !decisions.has(attempt)), ...underWay];

  // Later changes stand on earlier ones.
  for (const record of own.toSorted((one, other) => other.at - one.at)) {
    const { attempt, source, shown } = record;
    const decision = decisions.get(attempt);
    if (!decision) continue;
    const above = open.filter((other) => other.source === source).map((other) => other.shown);
    // The disk of the working copy may come back.
    const left = decision.stays
      ? NOTHING
      : (await standingAt(source)) &&
        (await takeOutUnwanted(source, shown, above).catch(() => undefined));
    if (!left) continue;
    if (left.places.length) {
      const { chatId } = decision;
      const paths = [...new Set(left.places.map(({ path }) => path))];
      const refusal = stillThere(source, left.places.map(({ name }) => name).join(', '));
      const edits = { repository: source, folder: source, paths, refusal };
      workingFolders.keepSetAside({ userId, ...(chatId && { chatId }) }, edits);
    }
    const file = join(deliveredIn(root), `${attempt}.json`);
    if (Object.keys(left.below).length)
      await atomicFile(file, JSON.stringify({ ...record, shown: left.below }));
    else await rm(file, { force: true });
  }
}

const NOTHING = { places: [], below: {} };

const stillThere = (folder: string, places: string) =>
  `What this Action had changed was taken back, also in ${folder}. Where you have changed the same lines, or committed them, they are still there: ${places}. Take them out before you push, unless you want them.`;
