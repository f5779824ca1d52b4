/*
 * Plays what people and their agents do in conversations, as steps of a story, and throws Broken
 * where the service breaks a rule. A reply lives in the `reply` field of a computer: `converse`
 * sets it once access to the website is granted, `end` clears it, and the steps in between choose
 * computers by whether it is there. Long commands are kept twice, in the reply for its own ending
 * and in `world.begun` for later replies in the same conversation. Accepted messages and deleted
 * conversations are remembered in the world as well.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { commandRecord, restoring } from '../../../cloud/website-server/index.ts';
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
import { type Action, type Conversation, lookAround, type Now, type Website } from '../now.ts';
import { LONGEST_COMMAND } from '../places.ts';
import type { Computer, Person, Reply, World } from '../world.ts';
import { runOnWebsite } from './command.ts';
import { claim, markOf } from './computers.ts';
import { SELECTION, step } from './step.ts';

type Answering = Computer & { reply: Reply };
/**
 * The type guard lets the steps read `reply` without checking it again. The filter hands out the
 * world's own computer objects, not copies, so what `end` clears on one of them is cleared in the
 * world.
 */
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

/**
 * The revision is the one that the last look at the world found. `incidentId` ties the change to
 * the message being answered, which is how `inHand` can later tell whose work an Action is.
 */
const progress = (
  world: World,
  { person, reply }: Answering,
  action: Action,
  status: ActionStatus,
) =>
  world.ask(person, actionRequests.useTool, {
    org: reply.org,
    chat: reply.chat,
    body: {
      ...{ incidentId: reply.message, operation: 'progress' },
      ...{ id: action.id, revision: action.revision, status, note: '' },
    },
  });

/**
 * `answers` holds the id of the person's message that this one replies to. `end` passes the
 * status: 'canceled' for a stopped reply, 'complete' for one that ran to its end.
 */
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
export async function say(
  { ask, said }: World,
  person: Person,
  { body, ...place }: { org: string; chat: string; body: NewMessage },
) {
  const answer = await ask(person, chatRequests.saveMessage, { ...place, body });
  // An answer without content promised nothing, so a refused message is not remembered.
  if (answer.content) said.set(body.id, place.chat);
  return answer;
}

/** Has somebody write what an agent is to answer. Answers the id of their message. */
export async function writeTo(
  world: World,
  person: Person,
  place: { org: string; chat: string },
  content: string,
) {
  const words = { role: 'user', content, status: 'complete', provider: null } as const;
  // The id is made here and not by the service, so that the caller can name the message as
  // `incidentId` in its next requests.
  const id = randomUUID();
  await say(world, person, { ...place, body: { ...words, id, images: [] } });
  return id;
}

/** Writes in a conversation and has the computer answer. */
async function converse(
  world: World,
  computer: Computer,
  { title, ...about }: Pick<Reply, 'org' | 'chat' | 'site' | 'action'> & { title: string },
) {
  const { person, startId } = computer;
  const { org, chat } = about;
  // The order matters: access is opened for a message, so that message has to be written first,
  // and what the agent is told about running commands is checked before the reply begins.
  const message = await writeTo(world, person, { org, chat }, title);
  await demandTold(world, person, about);
  const body = { incidentId: message, startId };
  const access = await world.ask(person, websiteAccessRequests.open, { org, chat, body });
  // Without access the computer keeps no reply and stays idle for later steps. `title` was split
  // off above, so `about` holds just what a reply remembers, and `commands` starts empty.
  if (access.content) computer.reply = { ...about, message, run: access.content.id, commands: [] };
  return access;
}

/** Its agent knows what other replies there have left running, also those of a computer that is off. */
async function demandTold(
  { ask, begun, places }: World,
  person: Person,
  { org, chat }: Pick<Reply, 'org' | 'chat'>,
) {
  // Commands count by conversation and person, not by computer, which is why one begun on a
  // computer that has since been turned off is still found.
  const running = () =>
    begun.filter((one) => one.chat === chat && one.person === person && places.lasts(one.name));
  // This is taken before the service is asked. A command that starts while the answer is on its
  // way is therefore not demanded of it.
  const before = running();
  const told = (await ask(person, replyRequests.admit, { org, chat })).content?.runningCommands;
  // Looks a second time whether the command still runs, as it may have ended during the request.
  // If A and B ran before, the answer lists A, and B has ended meanwhile, nothing is untold; were
  // B still running, it would be.
  const untold = before.find(
    ({ name }) => !told?.some(({ command }) => command?.includes(name)) && places.lasts(name),
  );
  // Nothing is demanded where the answer brought no list. An empty list is a list, though, and
  // fails if a command is still running.
  if (told && untold)
    throw new Broken(
      'No reply begins unaware of a command that its conversation has left running.',
      untold.name,
    );
}

/** What replies have in hand, each with the message that it answers. */
async function inHand({ cloud, places }: World, replies: readonly Reply[]) {
  // The query reads the Actions in progress of all conversations; the filter at the end narrows
  // them to the given replies.
  const actions = await cloud.database
    .selectFrom('tasks')
    .select(['title as name', 'incident_id as message'])
    .where('status', '=', 'in_progress')
    .where('taken_up_in', 'is not', null)
    .execute();
  // A name stays in `commands` after its command has ended, so those that no longer run are
  // dropped here.
  const commands = replies.flatMap(({ message, commands }) =>
    commands.filter(places.lasts).map((name) => ({ name, message })),
  );
  return [...actions, ...commands].filter((work) =>
    replies.some(({ message }) => message === work.message),
  );
}

/** The reply is over, however it has ended. What others have in hand in its conversation stays with them. */
async function end(world: World, computer: Answering, isStopped: boolean) {
  const { person, reply } = computer;
  const { org, chat, message } = reply;
  // Cleared before anything is asked, so that `others` leaves this reply out. Otherwise its own
  // commands, which are meant to end with it, would be reported as lost by somebody else. `reply`
  // was taken out above and stays usable.
  Object.assign(computer, { reply: undefined });
  const others = () =>
    world.computers.flatMap((one) =>
      one.state === 'on' && one.reply?.chat === chat ? one.reply : [],
    );
  // What the others have in hand must be read before the reply is settled, or there would be
  // nothing to compare with afterwards.
  const before = await inHand(world, others());
  // A reply that ends by itself and has begun no long command skips this request, and its end
  // shows in the saved message alone.
  if (isStopped || reply.commands.length)
    await world.ask(person, replyRequests.settleReply, {
      ...{ org, chat, message },
      body: { canceled: true },
    });
  const body = saved(randomUUID(), message, isStopped ? 'canceled' : 'complete');
  const answer = await say(world, person, { org, chat, body });
  // A command that is told to end takes a moment.
  if (before.some(({ name }) => world.places.lasts(name))) await pause(500);
  // Asked anew, because another reply may have ended during the requests and the pause.
  const goingOn = others();
  const after = await inHand(world, goingOn);
  // Work is lost if its reply still goes on but the work is gone. If X belonged to message 1 and Y
  // to message 2, and only reply 2 goes on, then a missing X is no fault, while a missing Y breaks
  // the rule.
  const lost = before.find(
    (work) =>
      goingOn.some((one) => one.message === work.message) &&
      !after.some(({ name }) => name === work.name),
  );
  if (lost) throw new Broken('A reply ends only what it has begun itself.', lost.name);
  // The access is given back last, after the comparison. The step is judged by the answer to the
  // saved message, not by this one.
  await world.ask(person, websiteAccessRequests.end, { org, run: reply.run });
  return answer;
}

/**
 * A computer that is on but has work or a reply in hand is not idle, so `converse` does not
 * overwrite a reply that is still going on.
 */
export const idle = (_: Now, { computers }: World) =>
  computers.filter(({ state, work, reply }) => state === 'on' && !work && !reply);

/** Those that answer about another website of the server on which North Trail lies. */
const besideTrail = (now: Now, world: World) =>
  answering(now, world).flatMap((one) => {
    const own = now.websites.find(({ id }) => id === one.reply.site.id);
    // The neighbour has to lie on the same hosting as the website of the reply.
    const neighbour = now.websites.find(
      ({ name, hosting }) => name === 'North Trail Outfitters' && hosting === own?.hosting,
    );
    // A reply about North Trail itself finds its own website here and is left out. The result is a
    // copy of the computer with `neighbour` added, so a change to it would not reach the world.
    return neighbour && neighbour !== own ? [{ ...one, neighbour }] : [];
  });

/** What people and their agents do in conversations about websites. */
export const CONVERSATIONS = [
  step<Computer>({
    name: 'answers a question about a website',
    often: 4,
    to: idle,
    async does({ world, now, thing, drawing }) {
      const { person } = thing;
      // Just the websites that are enabled and on which this person may work; if there are none,
      // the step does nothing.
      const sites = now.websites.filter(
        (site) => !site.isDisabled && now.may(person, 'work', site),
      );
      const site = drawing.one(sites);
      if (!site) return;
      const { org } = site;
      // The lot is scaled to a whole number: 0.5 gives "Question 50000".
      const title = `Question ${Math.floor(drawing.lot('title') * 100_000)}`;
      const made = await world.ask(person, chatRequests.create, {
        org,
        body: { title, siteId: site.id },
      });
      if (!made.content) return made;
      return converse(world, thing, { org, chat: made.content.id, site, title });
    },
  }),
  step<Computer>({
    name: 'answers a question about an Action',
    often: 8,
    to: idle,
    async does({ world, now, thing, drawing }) {
      const { person } = thing;
      // Actions in the phase 'generate' are left out, as they are in `actionsOf`.
      const open = now.actions.filter(
        ({ site, phase }) =>
          phase !== 'generate' && !site.isDisabled && now.may(person, 'work', site),
      );
      // Rather where somebody talks already, and where there is something to be done.
      const isDiscussed = ({ id }: Action) =>
        world.computers.some(({ reply }) => reply?.action === id);
      // Being discussed is asked first, so an Action in the backlog that another reply is about
      // weighs 40 and not 5. One that is neither discussed nor ready to begin weighs 1.
      const action = drawing.one(open, (one) =>
        isDiscussed(one) ? 40 : BEGINNINGS.includes(one.status) ? 5 : 1,
      );
      if (!action) return;
      const { org, id, site, title } = action;
      const chat = await world.ask(person, actionRequests.openChat, { org, task: id });
      if (!chat.content) return chat;
      return converse(world, thing, { org, chat: chat.content.id, site, title, action: id });
    },
  }),
  step<Computer & { other: Reply }>({
    name: 'answers where its person’s other computer does',
    often: 4,
    // Pairs an idle computer with each reply of the same person. One idle computer beside two that
    // answer gives two choices, each a copy that carries its reply as `other`.
    to: (now, world) =>
      idle(now, world).flatMap((one) =>
        world.computers.flatMap(({ person, reply }) =>
          person === one.person && reply ? { ...one, other: reply } : [],
        ),
      ),
    expected: () => 'either',
    does({ world, thing: { name, other } }) {
      const { org, chat, site, action } = other;
      // `thing` is a copy made in `to`, and `converse` sets `reply` on the object it is given. So
      // the computer itself is looked up by its name, or the reply would be lost with the copy.
      const computer = world.computers.find((one) => one.name === name) as Computer;
      // The key `action` is left out altogether when the other reply is about no Action.
      const about = { org, chat, site, title: 'And this?', ...(action && { action }) };
      return converse(world, computer, about);
    },
  }),
  step<Answering>({
    name: 'has its agent begin a command that takes long',
    often: 4,
    to: answering,
    expected: () => 'either',
    async does({ world, now, thing: { person, reply } }) {
      const site = now.websites.find(({ id }) => id === reply.site.id);
      // The name goes into the command, and by it the story recognises the command later:
      // `places.lasts` asks whether it still runs, and `demandTold` searches the told commands for
      // it.
      const name = randomUUID();
      let isOver = false;
      // The agent waits for its end, and the story doesn't.
      world
        .ask(person, appOperationRequests.run, {
          org: reply.org,
          body: {
            requestId: randomUUID(),
            sourceChatId: reply.chat,
            incidentId: reply.message,
            operation: 'hosting.server.execute',
            resourceId: site?.hosting,
            data: { command: world.places.lasting(name), timeoutSeconds: LONGEST_COMMAND },
          },
        })
        .catch(() => {})
        .finally(() => {
          // Set on success and on failure alike. Without it the loop below would wait forever for
          // a command that was refused or ended before it was seen.
          isOver = true;
        });
      // Goes on as soon as the command is seen running or its request is over, looking every 50
      // milliseconds.
      while (!isOver && !world.places.lasts(name)) await pause(50);
      // Recorded even if the command never ran, since readers ask `places.lasts` before they count
      // it. `end` does settle the reply whenever this list has an entry.
      reply.commands.push(name);
      world.begun.push({ name, chat: reply.chat, person });
      return undefined;
    },
  }),
  step<Answering>({
    name: 'has its agent take up an Action itself',
    often: 10,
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
      // `to` lets a computer through if any suitable Action of the website is in progress. Here it
      // must also have been taken up for this very message, so there may be none left to finish.
      const action = drawing.one(
        actionsOf(now, thing, ['in_progress']).filter(({ doneFor }) => doneFor === reply.message),
      );
      if (!action) return;
      // Both notes are made before the command runs, so the world already knows of the work when
      // its mark appears on the website.
      world.note('ordered', action.id);
      world.note('done', action.id);
      const isWritten = await runOnWebsite(world, person, reply, markOf(action.title));
      // The Action moves on to review only if the command has written its mark; otherwise it stays
      // in progress.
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
  ...[false, true].map((isCutOff) =>
    step<Answering>({
      name: `has its agent bring the website back from its backup${isCutOff ? ', which is cut off' : ''}`,
      often: 3,
      to: answering,
      expected: () => 'either',
      async does({ world, thing: { reply } }) {
        const [commands, id] = [commandRecord(world.cloud, () => null), randomUUID()];
        // A rejected `begin` becomes false, and the step then ends without having changed
        // anything.
        const begun = await commands.begin(id, { accessId: reply.run }, BRINGS_BACK).then(
          () => true,
          () => false,
        );
        if (!begun) return;
        // A computer that asks twice at the same time gets what it was given before.
        const { attempts } = await lookAround(world);
        // The attempts are read before any computer claims, so an id that is not among them was
        // given out during this step.
        const isNew = (attempt: string) => attempts.every(({ id }) => id !== attempt);
        const know = (known: object) =>
          world.cloud.database
            .updateTable('server_commands')
            .set(known)
            .where('id', '=', id)
            .execute();
        // The cut-off command ends before the computers ask for work, the other one only after
        // they have. Either way `looked_at` is then set an hour ahead, so the claims meet a
        // website whose state is not settled yet.
        if (isCutOff) await commands.end(id, 137);
        // The service has not heard yet how the website stands, and asks its server only later, however long this takes.
        await know({ looked_at: new Date(Date.now() + 60 * 60_000) });
        for (const computer of world.computers) {
          // A computer with a reply may still ask for work here; one that is off or already has
          // work may not.
          if (computer.state !== 'on' || computer.work) continue;
          const task = (await claim(world, computer))?.content?.task;
          // An Action that is being delivered changes the website it is delivered to, which can
          // differ from its own.
          const place = task?.delivery?.targetSiteId ?? task?.site_id;
          // All three must hold: the Action is to be carried out, it changes the website that is
          // coming back, and the attempt is new. A task in another phase passes, even on this
          // website.
          const isThere =
            task?.phase === 'execute' && place === reply.site.id && isNew(task.attempt);
          // By now the service may have seen that nothing has come of it.
          if (isThere && (await restoring(world.cloud.database, place).executeTakeFirst()))
            throw new Broken(
              'Nobody begins to change a website while it comes back from its backup.',
              `${computer.name}: ${task.title}`,
            );
        }
        // Settles what the loop left open: a cut-off command is recorded as having left the
        // website as it was before, the other one as ended with 0.
        if (isCutOff) await know({ looked_at: new Date(), website_state: 'before' });
        else await commands.end(id, 0);
        return undefined;
      },
    }),
  ),
  step<Answering>({
    name: 'has its agent take another website’s repository, unasked',
    // Replies about a website with Bakery in its name are left out, because the step needs a
    // repository that belongs to another website.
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
    name: 'has its agent set a skill to work on another client’s website on its server, unasked',
    to: besideTrail,
    expected: () => 'refused',
    // The skill belongs to the organisation of the reply, and `siteId` alone points to the
    // neighbour. It is this mixture that must be refused.
    does: ({ world, thing: { person, reply, neighbour } }) =>
      world.ask(person, appOperationRequests.run, {
        org: reply.org,
        body: {
          requestId: randomUUID(),
          sourceChatId: reply.chat,
          incidentId: reply.message,
          operation: 'skill.run-once',
          siteId: neighbour.id,
          resourceId: world.skillOf(reply.org),
          data: { deviceId: randomUUID(), selection: SELECTION },
        },
      }),
  }),
  step<Answering & { neighbour: Website }>({
    name: 'has its agent’s command change another client’s website on its server, unasked',
    to: besideTrail,
    expected: () => 'refused',
    // The server is the one that the reply's own website lies on, too, so the request names
    // nothing foreign except in the text of the command, by its `--url`.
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
      // Feeds the next step, which writes to deleted conversations; one whose deletion was refused
      // must not get there.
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
      // The words go to the new conversation only if the old one refused them and a new one could
      // be made. The step still answers with the refusal, by which it is judged.
      if (refusal.error !== undefined && next.content) await send(next.content.id);
      return refusal;
    },
  }),
];

/**
 * Declared below the steps that use it, which works because they read it when they run and not
 * while the list is built.
 */
const BRINGS_BACK = 'TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; true';
/**
 * The statuses from which an agent may take up an Action itself. They also give an Action more
 * weight when a question about one is drawn.
 */
const BEGINNINGS: readonly ActionStatus[] = ['backlog', 'waiting_for_user'];
