import { takeOffLeft } from '../../../cloud/actions/index.ts';
import { actionRequests } from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import { lookAround } from '../now.ts';
import { OUTSIDERS, type World } from '../world.ts';
import { workOn } from './computers.ts';
import { demandDeclinedGone, demandPublished } from './repositories.ts';
import { once, step } from './step.ts';

const HOUR = 60;
const DAY = 24 * HOUR;

/** What happens by itself. */
export const TIME = [
  ...[
    { name: 'Twenty minutes pass', minutes: 20, often: 3 },
    { name: 'A day passes', minutes: DAY, often: 2 },
    { name: 'A month passes', minutes: 30 * DAY, often: 0.5 },
  ].map(({ name, minutes, often }) =>
    step({
      name,
      often,
      to: once,
      async does({ world }) {
        await world.letPass(minutes);
        return undefined;
      },
    }),
  ),
  ...(
    [
      { name: 'does not answer', manner: 'never', often: 0.5 },
      { name: 'answers late', manner: 'late', often: 0.5 },
      { name: 'answers as ever', manner: 'at once', often: 5 },
    ] as const
  ).map(({ name, manner, often }) =>
    step<{ name: (typeof OUTSIDERS)[number] }>({
      name,
      often,
      to: (_, { mannerOf }) =>
        OUTSIDERS.filter((who) => mannerOf(who) !== manner).map((who) => ({ name: who })),
      async does({ world, thing }) {
        world.setManner(thing.name, manner);
        return undefined;
      },
    }),
  ),
  step({
    name: 'Everybody’s computers are on until nothing is left to do',
    often: 0.7,
    to: once,
    async does({ world }) {
      await finishAll(world);
      return undefined;
    },
  }),
  step<{ name: string; org: string; hosting: string }>({
    name: 'A server is built anew',
    often: 0.5,
    to: ({ servers }, { isAnyAway }) =>
      isAnyAway() ? [] : servers.map(({ org, hosting }) => ({ name: '', org, hosting })),
    does: ({ world, thing }) => world.rebuild(thing),
  }),
  step({
    name: 'The service restarts',
    often: 0.3,
    to: once,
    async does({ world }) {
      await world.restart();
      return undefined;
    },
  }),
];

/** What still waits then waits for ever, unless its page says for whom or what. */
export async function finishAll(world: World) {
  for (const outsider of OUTSIDERS) world.setManner(outsider, 'at once');
  for (const computer of world.computers)
    Object.assign(computer, { state: 'on', reply: undefined });
  // Then what was due for people with one website alone is made up for.
  for (const site of (await lookAround(world)).websites)
    if (site.hasServer && !site.hasLogin) await world.setLogin(site, 'verified');
  // By then each reply and attempt that nobody goes on with is over.
  await world.letPass(HOUR);
  await doAll(world);
  await takeOffLeft(world.cloud);
  // What was declined leaves the websites with work of its own.
  await doAll(world);
  const now = await lookAround(world);
  await demandPublished(world, now);
  await demandDeclinedGone(world, now);
  if (!(await waitingInVain(world))) return;
  // What kept it, such as a command that was left behind, may have ended since the last computer asked.
  await doAll(world);
  const left = await waitingInVain(world);
  if (left) throw new Broken('Nothing waits without a reason that a person can act upon.', left);
}

async function waitingInVain(world: World): Promise<string | undefined> {
  const { actions } = await lookAround(world);
  for (const { id, name, org, orderedBy } of actions.filter(({ waiting }) => waiting)) {
    if (!orderedBy) continue;
    const page = await world.ask(orderedBy, actionRequests.read, { org, task: id });
    const { computer, reason } = page.content?.waitsFor ?? {};
    if (computer === undefined || reason === 'moment' || reason === 'login')
      return `${name} waits for ${computer ?? 'no computer'} of ${orderedBy.name}, which has nothing else to do`;
  }
  return undefined;
}

/** A service may be too busy at one moment. */
const MOST_TRIES = 10;

async function doAll(world: World) {
  const tries = new Map<string, number>();
  for (let isBusy = true; isBusy; ) {
    isBusy = false;
    for (const computer of world.computers) {
      isBusy = (await workOn(world, computer)) || isBusy;
      const { attempt = '', title = '' } = computer.work?.task ?? {};
      tries.set(attempt, (tries.get(attempt) ?? 0) + 1);
      if (attempt && tries.get(attempt) === MOST_TRIES)
        throw new Broken('What a computer has done it can hand over.', title);
    }
  }
}
