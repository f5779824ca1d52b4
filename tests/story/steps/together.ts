import {
  type ActionDecision,
  actionRequests,
  CLOSED,
  canDecline,
} from '../../../shared/cloud/index.ts';
import type { Drawing } from '../drawing.ts';
import { type Action, lookAround, type Website } from '../now.ts';
import type { Computer, Person, World } from '../world.ts';
import { writeDown } from './actions.ts';
import { workOn, workOrFail } from './computers.ts';
import { demandWhole } from './repositories.ts';
import { once, step } from './step.ts';
import { finishAll } from './time.ts';

interface Meeting {
  name: string;
  site: Website;
  /** Of two people. */
  computers: readonly [Computer, Computer];
}

/** By this name a test has it told on each route. */
export const DECIDE_ALL = 'Everybody decides about all changes while computers bring them';

/** What two people do with the same files of a website at the same time. */
export const TOGETHER = [
  step<Meeting>({
    name: 'gets a change while another one of the same file is taken back',
    often: 4,
    to: ({ websites, may }, { computers }) =>
      websites
        .filter(({ hasCode, isDisabled }) => hasCode && !isDisabled)
        .flatMap((site): Meeting[] => {
          const free = computers.filter(
            ({ state, work, reply, isLimited, lacksCopies, person }) =>
              state === 'on' &&
              !(work || reply || isLimited || lacksCopies) &&
              may(person, 'work', site),
          );
          const [one] = free;
          const other = free.find(({ person }) => person !== one?.person);
          return one && other ? [{ name: site.name, site, computers: [one, other] }] : [];
        }),
    expected: () => 'either',
    async does({ world, thing: { site, computers }, drawing }) {
      const [one, other] = computers;
      const isPublished = drawing.lot('published') < 0.5;
      const isEarly = drawing.lot('moment') < 0.3;
      const isOnItsWay = ({ stage }: Action) => !isPublished || stage === 'production';

      const first = await order(world, one.person, { site, drawing: drawing.of('first') });
      const takeBack = async () => {
        await decide(world, one.person, first, 'backlog');
        if (drawing.lot('declined') < 0.5) await decide(world, one.person, first, 'decline');
      };
      const isCommitted = (action: Action) =>
        action.waiting && action.phase === 'execute' && isOnItsWay(action);
      await workUntil(world, one, first, isCommitted);
      if (isEarly) await takeBack();

      const second = await order(world, other.person, { site, drawing: drawing.of('second') });
      const isBrought = (action: Action) =>
        other.work?.task.id === second && other.work?.isWritten === true && isOnItsWay(action);
      await workUntil(world, other, second, isBrought);
      if (!isEarly) await takeBack();
      await workUntil(world, other, second, ({ status }) => status !== 'in_progress');
      return {};
    },
  }),
  step({
    name: DECIDE_ALL,
    often: 0.3,
    to: once,
    async does({ world, now, drawing }) {
      const site = drawing.one(now.websites.filter((one) => one.hasCode && !one.isDisabled));
      if (!site) return;
      // What waits for somebody's AI is on its branch already, and would not come to the website.
      for (const computer of world.computers) computer.isLimited = false;
      await finishAll(world);
      await decideAll(world, site, drawing);
      await finishAll(world);
      await demandWhole(world, site);
      return undefined;
    },
  }),
];

const CHANGES = 5;
/** By then all has been decided. */
const MOST_ROUNDS = 200;
/** From then on nothing is tried again. */
const PATIENCE = 60;

/** What is open at the website, and some new changes. Some fail, or are declined while a computer has them or others. */
async function decideAll(world: World, site: Website, drawing: Drawing) {
  const { may } = await lookAround(world);
  const people = world.people.filter((person) => may(person, 'work', site));
  for (let change = 0; change < CHANGES; change++) {
    const own = drawing.of('change', change);
    const person = own.one(people);
    if (person) await order(world, person, { site, drawing: own });
  }
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const own = drawing.of('round', round);
    const open = (await lookAround(world)).actions.filter(
      (action) =>
        action.site.id === site.id &&
        action.phase !== 'generate' &&
        !CLOSED.some((status) => status === action.status),
    );
    if (!open.length) return;
    const [action, person] = [own.one(open), own.one(people)];
    const decision = action && decisionFor(action, round < PATIENCE ? own.lot('decision') : 0);
    if (person && decision) await decide(world, person, action.id, decision);
    const isNeeded = ({ work, person }: Computer) =>
      work || open.some(({ waiting, orderedBy }) => waiting && orderedBy === person);
    for (const computer of world.computers.filter(isNeeded))
      await workOrFail(world, computer, own.of(computer.name));
  }
}

function decisionFor(action: Action, lot: number): ActionDecision | undefined {
  const { status, error, waiting } = action;
  if (status === 'ready_for_review') return 'complete';
  if (canDecline(action) && !waiting && lot < 0.4) return 'decline';
  if (status === 'review_staging') return 'publish';
  if (status === 'needs_approval') return 'approve';
  return error !== null || ['backlog', 'waiting_for_user', 'impossible'].includes(status)
    ? 'retry'
    : undefined;
}

/** Answers the id of the Action, which is approved then. */
async function order(
  world: World,
  person: Person,
  about: { site: Website; drawing: Drawing },
): Promise<string> {
  const title = `Action ${Math.floor(about.drawing.lot('title') * 100_000)}`;
  await writeDown(world, person, { ...about, title, isAboutCode: true });
  const { actions } = await lookAround(world);
  const id = actions.findLast((action) => action.title === title)?.id ?? '';
  await decide(world, person, id, 'approve');
  return id;
}

/** Answers whether the service has taken it. */
async function decide(world: World, person: Person, id: string, action: ActionDecision) {
  const known = (await lookAround(world)).actions.find((one) => one.id === id);
  if (!known) return false;
  const { org, revision } = known;
  // What somebody has changed on the website itself would be in the way for ever.
  const body = { action, revision, ...(action === 'retry' && { replaces: true }) };
  const answer = await world.ask(person, actionRequests.decide, { org, task: id, body });
  if (answer.content && ['approve', 'retry', 'publish'].includes(action)) world.note('ordered', id);
  return answer.content !== undefined;
}

/** By so many parts of its work a computer has done all that is wanted of it here. */
const MOST_PARTS = 30;

/** Has a computer go on, and its person publish the Action, until that stands where it is to be. */
async function workUntil(
  world: World,
  computer: Computer,
  id: string,
  isThere: (action: Action) => boolean,
) {
  for (let part = 0; part < MOST_PARTS; part++) {
    const action = (await lookAround(world)).actions.find((one) => one.id === id);
    if (!action || isThere(action)) return;
    const goesOn =
      action.status === 'review_staging'
        ? await decide(world, computer.person, id, 'publish')
        : await workOn(world, computer);
    if (!goesOn) return;
  }
}
