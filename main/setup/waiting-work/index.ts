import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import type { WorkStanding } from '../../ai/agent-tools/index.ts';
import { safeToolMessage } from '../../base/errors/index.ts';
import type { Outcome } from '../launched-work/index.ts';
import { type AnyWork, type Conversation, type WaitingWork, waitingList } from './record.ts';
import { goingOn, type Road, type RoadOptions, roadsOf, type Website } from './roads.ts';
import { goOnIn, type TellingOptions } from './telling.ts';

export { newsOfWork } from './telling.ts';

interface WaitingWorksOptions extends RoadOptions, TellingOptions {
  session: () => Session | undefined;
  /** A private folder of this person. */
  personalFolder: (userId: string) => string;
  /** Whether this reply has not ended. */
  isRunning: (runId: string) => boolean;
  isAnswering: (orgId: string, chatId: string) => boolean;
  /** Whether the app has begun AI work on the website that goes on, whoever asked for it. */
  isWorkedOn: (website: Website) => Promise<boolean>;
  /** Whether this AI can't work before some limit of its account has ended. */
  isAtLimit: (selection: AiSelection) => boolean;
  /** How the last reply of this work ended, also where the app ended with it. */
  outcomeOf: (conversation: Conversation) => Promise<Outcome | undefined>;
}

interface Asked {
  /** The reply that asks for it. */
  runId: string;
  selection: AiSelection;
  /** Its conversation, where that is to go on once the work is done. */
  tells?: Conversation;
}

export type WaitingWorks = ReturnType<typeof createWaitingWorks>;

/** An AI's weekly limit lies within. What has waited longer nobody expects any more. */
const LONGEST = 8 * 24 * 60 * 60_000;
const PAUSE = { first: 5_000, longest: 60_000 };
const MOST_TRIES = 8;

/**
 * What needs a website to itself begins once the website is free: after the reply that asked for it, one piece of work
 * after the other. Neither the failure of that reply nor the end of the app loses it, nor a limit of its AI, also in its
 * middle.
 */
export function createWaitingWorks(options: WaitingWorksOptions) {
  const { session, isRunning, isAnswering } = options;
  const roads = roadsOf(options);
  const roadOf = ({ kind }: AnyWork) => roads[kind] as Road<AnyWork['kind']>;
  const listOf = (userId: string) => waitingList(options.personalFolder(userId));
  /** What could not begin, or waits for its person, is looked at again after a while. */
  const pauses = new Map<string, { siteId: string; until: number; tries: number }>();
  const isPaused = ({ id }: WaitingWork) => (pauses.get(id)?.until ?? 0) > Date.now();
  /** How often each piece of work has been cut off since the app has started. */
  const cutOff = new Map<string, number>();
  let isLooking = false;

  function pause({ id, siteId }: WaitingWork): number {
    const tries = (pauses.get(id)?.tries ?? 0) + 1;
    const length = Math.min(PAUSE.first * 2 ** (tries - 1), PAUSE.longest);
    pauses.set(id, { siteId, until: Date.now() + length, tries });
    return tries;
  }

  /** What has ended may have been the last part of other work on its website. */
  function endPauses({ siteId }: WaitingWork) {
    for (const one of pauses.values()) if (one.siteId === siteId) one.until = 0;
  }

  /** Begins it. Answers what is known of it then; nothing while it has to wait. */
  async function begin(
    person: Session,
    one: WaitingWork,
  ): Promise<Pick<WaitingWork, 'chatId' | 'ended'> | undefined> {
    const { work, selection, orgId, siteId } = one;
    try {
      const begun = await roadOf(work).begin({ orgId, siteId }, work, selection);
      if (begun) return begun.chatId ? { chatId: begun.chatId } : { ended: { how: 'done' } };
      pause(one);
    } catch (error) {
      const isFinal = safeToolMessage(error) !== undefined;
      if (person.signal.aborted || (!isFinal && pause(one) < MOST_TRIES)) throw error;
      return { ended: { how: 'refused', reason: cloudErrorMessage(error, NOT_BEGUN) } };
    }
  }

  /** What ends in its middle without its person's will goes on. One that does so again and again waits for them. */
  async function isCutOff(one: WaitingWork, conversation: Conversation): Promise<boolean> {
    await options.conversationWhole(conversation.orgId, conversation.chatId);
    const outcome = await options.outcomeOf(conversation);
    if (outcome === 'failed') return options.isAtLimit(one.selection);
    if (outcome !== 'interrupted') return false;
    const times = (cutOff.get(one.id) ?? 0) + 1;
    cutOff.set(one.id, times);
    return times < MOST_TRIES;
  }

  /** Follows one piece of work a step further. Answers whether its website belongs to it. */
  async function follow(person: Session, one: WaitingWork): Promise<boolean> {
    const { id, work, orgId, siteId, chatId } = one;
    const change = (changes?: Partial<WaitingWork>) => {
      if (changes?.ended) endPauses(one);
      // What was asked for several times, or goes on in several parts, begins once.
      const isMeant = (other: WaitingWork) =>
        other.id === id || (changes?.chatId !== undefined && isSameWork(one, other));
      return listOf(person.userId).change((list) =>
        list.flatMap((other) => {
          if (!isMeant(other)) return other;
          const isForgotten = !changes || (changes.ended && !other.tells);
          return isForgotten ? [] : { ...other, ...changes };
        }),
      );
    };
    if (one.ended || isPaused(one) || isRunning(one.askedIn)) return false;
    if (Date.parse(one.askedAt) < Date.now() - LONGEST) {
      await change();
      return false;
    }
    const isBegun = chatId !== undefined;
    if (!isBegun && options.isAtLimit(one.selection)) return false;
    if (!isBegun && (await options.isWorkedOn({ orgId, siteId }))) return true;
    const standing = await roadOf(work).stands({ orgId, siteId }, work, person);
    if (standing === 'at work') return true;
    if (standing === 'done') await change({ ended: { how: 'done' } });
    else if (standing === 'over' || (isBegun && standing === 'not begun')) await change();
    else if (isBegun && (await isCutOff(one, { orgId, chatId }))) {
      await change({ work: goingOn(work), chatId: undefined });
      return true;
    } else if (isBegun) pause(one);
    else {
      const begun = await begin(person, one);
      if (begun) await change(begun);
      return begun?.chatId !== undefined;
    }
    return false;
  }

  /** Lets each conversation go on whose work has ended, once for all that it had asked for. */
  async function tellConversations(person: Session) {
    const list = listOf(person.userId);
    const all = await list.read();
    for (const chatId of new Set(all.map(({ tells }) => tells?.chatId))) {
      const works = all.filter(({ tells }) => tells && tells.chatId === chatId);
      const ended = works.flatMap((one) => (one.ended ? { ...one, ended: one.ended } : []));
      const [first] = ended;
      // A Study goes on in several parts. What waits for its person may take days.
      const isOver = all
        .filter(({ siteId }) => works.some((one) => one.siteId === siteId))
        .every((one) => one.ended || (one.chatId && isPaused(one)));
      if (!first?.tells || !isOver || isAnswering(first.tells.orgId, first.tells.chatId)) continue;
      if (options.isAtLimit(first.selection)) continue;
      const told = new Set(ended.map(({ id }) => id));
      await goOnIn(options, person, ended, () =>
        list.change((current) => current.filter(({ id }) => !told.has(id))),
      );
    }
  }

  return {
    /** Answers how it stands. What is done or over already begins no more. */
    async add({ orgId, siteId }: Website, work: AnyWork, asked: Asked): Promise<WorkStanding> {
      const person = session();
      if (!person) throw new Error('Sign in before starting this work.');
      const standing = await roadOf(work).stands({ orgId, siteId }, work, person);
      if (standing === 'done' || standing === 'over') return standing;
      const { runId, selection, tells } = asked;
      const one: WaitingWork = {
        id: randomUUID(),
        orgId,
        siteId,
        work,
        selection,
        askedAt: new Date().toISOString(),
        askedIn: runId,
        ...(tells && { tells }),
      };
      // Asked for once more, it waits for the later reply.
      await listOf(person.userId).change((list) => [
        ...list.filter((other) => !isSameWork(one, other) || other.tells?.chatId !== tells?.chatId),
        one,
      ]);
      return standing;
    },

    /** The person has stopped this reply, or its conversation is no more: with it goes what it has asked for, and what would come after it. */
    async withdraw({ runId, orgId, chatId }: { runId: string } & Conversation): Promise<void> {
      const person = session();
      if (!person) return;
      await listOf(person.userId).change((list) => {
        const stopped = list.filter((one) => one.orgId === orgId && one.chatId === chatId);
        const asked = [runId, ...stopped.map(({ askedIn }) => askedIn)];
        const isBegun = (one: WaitingWork) => one.chatId !== undefined || one.ended !== undefined;
        return list.filter(
          (one) => !stopped.includes(one) && (isBegun(one) || !asked.includes(one.askedIn)),
        );
      });
    },

    /** They have signed out. */
    withdrawAll: (userId: string) => listOf(userId).change(() => []),

    /** Begins what can begin now. Does nothing while it is still at that. */
    async look(): Promise<void> {
      const person = session();
      if (isLooking || !person) return;
      isLooking = true;
      const taken = new Set<string>();
      try {
        for (const one of await listOf(person.userId).read())
          if (
            !taken.has(one.siteId) &&
            (await follow(person, one).catch((error) => noted(error, `website ${one.siteId}`)))
          )
            taken.add(one.siteId);
        await tellConversations(person);
      } catch (error) {
        noted(error);
      } finally {
        isLooking = false;
      }

      /** The next look tries it again. */
      function noted(error: unknown, where = 'websites'): boolean {
        if (!person?.signal.aborted) console.error(`Work on ${where} still waits.`, error);
        return false;
      }
    },
  };
}

/** Neither has begun. */
const isSameWork = (one: WaitingWork, other: WaitingWork) =>
  isDeepStrictEqual(
    [one.siteId, one.work, one.chatId, one.ended],
    [other.siteId, other.work, other.chatId, other.ended],
  );

const NOT_BEGUN = 'The AI could not begin.';
