import type { ActionReport } from '../../shared/action-report.ts';
import { CLOSED } from '../../shared/cloud/index.ts';
import { thingOf } from './earlier.ts';
import {
  isNewer,
  isSameByName,
  isWithin,
  leadsToVersion,
  namesAsMany,
  sharesPart,
  subjectOf,
} from './same-thing.ts';
import type { Task } from './tasks.ts';

/** In `repeats` its agent names the earlier Action about the same thing, or none. */
type Finding = Pick<ActionReport['findings'][number], 'title' | 'priority' | 'repeats'>;

type Named = Pick<Task, 'id' | 'about' | 'title' | 'created_at'> & Partial<Pick<Task, 'returned'>>;

/** What is on the website's list, and what people have declined. */
export interface Earlier extends Named, Pick<Task, 'status' | 'priority'> {
  declined_at: Date | null;
  /** A computer has taken it up. */
  is_begun: boolean;
  /** People have approved something since that was like it. */
  is_outweighed: boolean;
}

/** What was done on the live website before the look began. */
export interface Repair extends Named {
  at: Date;
}

type Judgement<Action> =
  /** These are about it: they are open, or people have declined one, and that settles it. */
  | { known: readonly Action[] }
  | {
      known: null;
      about: string | null;
      /** What was done for it before, the first repair first. */
      mended: readonly Repair[];
      /** Of those the ones that still wait for a person's look. */
      outlived: readonly Action[];
      /** What nobody has begun, and leads to an older version. */
      outdated: readonly Action[];
      /** What people have declined or put off, and may mean this as well. */
      like: Action | undefined;
    };

/**
 * What earlier Actions say about a finding. A "no" and an open Action count for what they are about, as its agent says that.
 * Titles tell it of updates, and of what the agent could not name.
 */
export function judge<Action extends Earlier>(
  { title, priority, repeats }: Finding,
  {
    earlier,
    repairs,
    look,
  }: { earlier: readonly Action[]; repairs: readonly Repair[]; look: Date | null },
): Judgement<Action> {
  const named = [...earlier, ...repairs].find(({ id }) => id === repeats);
  /** Older apps ask for no name, and what was proposed since the look began is in no agent's list. */
  const isUnread = ({ created_at }: Named) =>
    repeats === undefined || look === null || created_at > look;
  /** Its agent may as well name the one that both are like, and neither repeats. */
  const isAsLike = ({ title: other, returned }: Named) =>
    named !== undefined &&
    !namesAsMany(title, named.title) &&
    returned?.like?.id === named.id &&
    isWithin(title, other);
  const isSame = (other: Named) =>
    namesAsMany(title, other.title) &&
    ((named !== undefined && thingOf(other) === thingOf(named)) ||
      isAsLike(other) ||
      ((leadsToVersion(title) || isUnread(other)) && isSameByName(title, other.title)));
  const isRepeated = (other: Named) => isSame(other) && !isNewer(title, other.title);
  const isOutdated = (other: Named) => isSame(other) && isNewer(title, other.title);
  const isCalledSame = (other: Named) => subjectOf(title) === subjectOf(other.title);

  const isOutlived = ({ id, status }: Earlier) =>
    status === 'ready_for_review' && repairs.some((repair) => repair.id === id);
  const isCovering = (other: Earlier) =>
    isRepeated(other) ||
    (other.id === repeats && isWithin(title, other.title)) ||
    // Two intruders may be told of in the same words, and nobody waits long for the second one.
    (priority !== 'urgent' && isCalledSame(other));
  const open = earlier.filter((one) => isOpen(one) && !isOutlived(one) && isCovering(one));
  if (open.length) return { known: open };

  const mended = repairs.filter(isRepeated);
  const isMendedSince = ({ declined_at }: Earlier) =>
    mended.some(({ at }) => declined_at && at > declined_at);
  const declined = earlier
    .filter((one) => one.declined_at && isRepeated(one) && !isMendedSince(one))
    .sort((one, other) => Number(other.declined_at) - Number(one.declined_at))[0];
  if (declined) return { known: [declined] };

  const older = earlier.filter(isOutdated);
  const isLike = (other: Earlier) =>
    (other.id === repeats && !namesAsMany(title, other.title)) ||
    sharesPart(title, other.title) ||
    isCalledSame(other) ||
    older.some(({ returned }) => returned?.like?.id === other.id);
  const first = [named, ...mended, ...older, ...repairs.filter(isOutdated)].find(
    (one) => one && isSame(one),
  );
  return {
    known: null,
    about: first ? thingOf(first) : null,
    mended,
    outlived: earlier.filter((one) => isOutlived(one) && isRepeated(one)),
    outdated: older.filter(
      ({ status, is_begun }) =>
        !is_begun && ['needs_approval', 'backlog', 'queued'].includes(status),
    ),
    like: earlier.find(
      (one) =>
        (one.declined_at || one.status === 'backlog') &&
        !one.is_outweighed &&
        !isMendedSince(one) &&
        isLike(one),
    ),
  };
}

const isOpen = ({ status }: Earlier) => !CLOSED.some((closed) => closed === status);
