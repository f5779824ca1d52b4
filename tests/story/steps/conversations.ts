import { randomUUID } from 'node:crypto';
import { commandRecord } from '../../../cloud/website-server/index.ts';
import {
  type ActionStatus,
  actionRequests,
  appOperationRequests,
  chatRequests,
  type NewMessage,
  replyRequests,
  websiteAccessRequests,
} from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import type { Action, Conversation, Now, Website } from '../now.ts';
import type { Computer, Person, Reply, World } from '../world.ts';
import { runOnWebsite } from './command.ts';
import { claim, markOf } from './computers.ts';
import { SELECTION, step } from './step.ts';

type Answering = Computer & { reply: Reply };
const answering = (_: Now, { computers }: World) =>
  computers.filter((one): one is Answering => one.state === 'on' && one.reply !== undefined);

/** Actions that the agent of a reply may begin, or has begun. */
const actionsOf = (now: Now, { reply }: Answering, statuses: readonly ActionStatus[]) =>
  now.actions.filter(
    (action) =>
      action.site.id === reply.site.id &&
      action.phase !== 'generate' &&
      statuses.includes(action.status) &&
      !action.waiting &&
      !now.attempts.some((attempt) => attempt.action === action),
  );

const progress = (
  world: World,
  { person, reply }: Answering,
  action: Action,
  status: ActionStatus,
) =>
  world.ask(person, actionRequests.useTool, {
    org: reply.org,
    chat: reply.chat,
    body: { operation: 'progress', id: action.id, revision: action.revision, status, note: '' },
  });

const saved = (id: string, answers: string, status: 'complete' | 'canceled'): NewMessage => ({
  id,
  role: 'assistant',
  content: 'Which half?',
  provider: SELECTION.provider,
  status,
  images: [],
  toolActivity: [],
  answers,
});

/** Has a message saved, and remembers that the service has promised it. */
async function say(
  { ask, said }: World,
  person: Person,
  { body, ...place }: { org: string; chat: string; body: NewMessage },
) {
  const answer = await ask(person, chatRequests.saveMessage, { ...place, body });
  if (answer.content) said.set(body.id, place.chat);
  return answer;
}

/** The reply is over, however it has ended. */
async function end(world: World, computer: Answering, isStopped: boolean) {
  const { person, reply } = computer;
  const place = { org: reply.org, chat: reply.chat };
  Object.assign(computer, { reply: undefined });
  if (isStopped)
    await world.ask(person, replyRequests.settle, { ...place, body: { canceled: true } });
  const body = saved(randomUUID(), reply.message, isStopped ? 'canceled' : 'complete');
  const answer = await say(world, person, { ...place, body });
  await world.ask(person, websiteAccessRequests.end, { org: reply.org, run: reply.run });
  return answer;
}

/** Those that answer about another website of the server on which North Trail lies. */
const besideTrail = (now: Now, world: World) =>
  answering(now, world).flatMap((one) => {
    const own = now.websites.find(({ id }) => id === one.reply.site.id);
    const neighbour = now.websites.find(
      ({ name, hosting }) => name === 'North Trail Outfitters' && hosting === own?.hosting,
    );
    return neighbour && neighbour !== own ? [{ ...one, neighbour }] : [];
  });

/** What people and their agents do in conversations about websites. */
export const CONVERSATIONS = [
  step<Computer>({
    name: 'answers a question about a website',
    often: 4,
    to: (_, { computers }) =>
      computers.filter(({ state, work, reply }) => state === 'on' && !work && !reply),
    async does({ world, now, thing, drawing }) {
      const { person } = thing;
      const sites = now.websites.filter(
        (site) => !site.isDisabled && now.may(person, 'work', site),
      );
      const site = drawing.one(sites);
      if (!site) return;
      const { org } = site;
      const title = `Question ${Math.floor(drawing.lot('title') * 100_000)}`;
      const made = await world.ask(person, chatRequests.create, {
        org,
        body: { title, siteId: site.id },
      });
      if (!made.content) return made;
      const place = { org, chat: made.content.id };
      const message = randomUUID();
      const asked = { id: message, role: 'user', content: title, status: 'complete' } as const;
      await say(world, person, { ...place, body: { ...asked, images: [], provider: null } });
      const access = await world.ask(person, websiteAccessRequests.open, { ...place, body: {} });
      if (access.content) thing.reply = { ...place, message, run: access.content.id, site };
      return access;
    },
  }),
  step<Answering>({
    name: 'has its agent take up an Action itself',
    often: 6,
    to: (now, world) =>
      answering(now, world).filter((one) => actionsOf(now, one, BEGINNINGS).length > 0),
    expected: () => 'either',
    async does({ world, now, thing, drawing }) {
      const action = drawing.one(actionsOf(now, thing, BEGINNINGS));
      return action && progress(world, thing, action, 'in_progress');
    },
  }),
  step<Answering>({
    name: 'has its agent finish an Action itself',
    often: 3,
    to: (now, world) =>
      answering(now, world).filter((one) => actionsOf(now, one, ['in_progress']).length > 0),
    expected: () => 'either',
    async does({ world, now, thing, drawing }) {
      const { person, reply } = thing;
      const action = drawing.one(
        actionsOf(now, thing, ['in_progress']).filter(({ takenUpIn }) => takenUpIn === reply.chat),
      );
      if (!action) return;
      world.note('ordered', action.id);
      world.note('done', action.id);
      const isWritten = await runOnWebsite(world, person, reply, markOf(action.title));
      return isWritten ? progress(world, thing, action, 'ready_for_review') : undefined;
    },
  }),
  // It may have taken up an Action, which it does not finish.
  step<Answering>({
    name: 'has its agent run something on the website',
    often: 2,
    to: answering,
    expected: () => 'either',
    async does({ world, thing: { person, reply } }) {
      await runOnWebsite(world, person, reply, 'true');
      return undefined;
    },
  }),
  step<Answering>({
    name: 'has its agent bring the website back from its backup',
    often: 3,
    to: answering,
    expected: () => 'either',
    async does({ world, thing: { reply } }) {
      const [commands, id] = [commandRecord(world.cloud, () => null), randomUUID()];
      const begun = await commands.begin(id, { accessId: reply.run }, BRINGS_BACK).then(
        () => true,
        () => false,
      );
      if (!begun) return;
      for (const computer of world.computers) {
        if (computer.state !== 'on' || computer.work) continue;
        const task = (await claim(world, computer))?.content?.task;
        const place = task?.delivery?.targetSiteId ?? task?.site_id;
        if (task?.phase === 'execute' && place === reply.site.id)
          throw new Broken(
            'Nobody begins to change a website while it comes back from its backup.',
            `${computer.name}: ${task.title}`,
          );
      }
      await commands.end(id, 0);
      return undefined;
    },
  }),
  step<Answering>({
    name: 'has its agent take another website’s repository, unasked',
    to: (now, world) =>
      answering(now, world).filter(
        ({ person, reply }) => person.name === 'Robin' && !/Bakery/.test(reply.site.name),
      ),
    expected: () => 'refused',
    does: ({ world, thing: { person, reply } }) =>
      world.ask(person, appOperationRequests.admit, {
        org: reply.org,
        body: {
          sourceChatId: reply.chat,
          incidentId: reply.message,
          siteId: reply.site.id,
          repository: 'robin-vale/harbor-bakery',
        },
      }),
  }),
  step<Answering & { neighbour: Website }>({
    name: 'has its agent give another client’s website on its server a skill, unasked',
    to: besideTrail,
    expected: () => 'refused',
    does: ({ world, thing: { person, reply, neighbour } }) =>
      world.ask(person, appOperationRequests.run, {
        org: reply.org,
        body: {
          requestId: randomUUID(),
          sourceChatId: reply.chat,
          incidentId: reply.message,
          operation: 'skill.create',
          siteId: neighbour.id,
          data: {
            ...{ name: 'Menu', description: 'Reads the menu', instructions: 'Read it.' },
            ...{ defaults: {}, files: {}, suggestedCadence: 'weekly' },
          },
        },
      }),
  }),
  step<Answering & { neighbour: Website }>({
    name: 'has its agent’s command change another client’s website on its server, unasked',
    to: besideTrail,
    expected: () => 'refused',
    does: ({ world, thing: { person, reply, neighbour } }) =>
      world.ask(person, appOperationRequests.run, {
        org: reply.org,
        body: {
          requestId: randomUUID(),
          sourceChatId: reply.chat,
          incidentId: reply.message,
          operation: 'hosting.server.execute',
          resourceId: neighbour.hosting,
          data: { command: 'wp --url=northtrail.example option update blogname Bakery' },
        },
      }),
  }),
  ...[false, true].map((isStopped) =>
    step<Answering>({
      name: isStopped ? 'is told to stop its reply' : 'ends its reply',
      often: isStopped ? 1 : 4,
      to: answering,
      expected: () => 'either',
      does: ({ world, thing }) => end(world, thing, isStopped),
    }),
  ),
  step<Conversation>({
    name: 'is deleted by its person',
    to: ({ conversations }) => conversations,
    expected: () => 'either',
    async does({ world, thing }) {
      const { person, org, id } = thing;
      const answer = await world.ask(person, chatRequests.remove, { org, chat: id });
      if (answer.content) world.deleted.push(thing);
      return answer;
    },
  }),
  step<Conversation>({
    name: 'is written to on a screen that still has it',
    to: (_, { deleted }) => deleted,
    expected: () => 'refused',
    async does({ world, thing: { name, person, org, id, site } }) {
      const words = { role: 'user', content: name, status: 'complete', provider: null } as const;
      const send = (chat: string) =>
        say(world, person, { org, chat, body: { ...words, id: randomUUID(), images: [] } });
      const refusal = await send(id);
      const about = { title: name, siteId: site.id };
      // The app hands the words on, where the person may still write about the website.
      const next = await world.ask(person, chatRequests.create, { org, body: about });
      if (refusal.error !== undefined && next.content) await send(next.content.id);
      return refusal;
    },
  }),
];

const BRINGS_BACK = 'TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; true';
const BEGINNINGS: readonly ActionStatus[] = ['backlog', 'waiting_for_user'];
