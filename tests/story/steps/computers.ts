import { randomUUID } from 'node:crypto';
import { attemptRequests } from '../../../shared/cloud/index.ts';
import type { Computer, Work, World } from '../world.ts';
import { runOnWebsite } from './command.ts';
import { SELECTION, step } from './step.ts';

/** Computers that are on, and whose work is at that point. */
const busy = (fits: (work: Work) => unknown) => (_: unknown, world: World) =>
  world.computers.filter(({ state, work }) => state === 'on' && work && fits(work));

const CHECKS = [{ name: 'It is there', passed: true, evidence: 'Seen' }];

/** Somebody takes up the work of a computer, which may have ended without its knowing. */
export async function claim(world: World, computer: Computer) {
  const { person, deviceId, startId, formerStartId, name } = computer;
  for (const org of await world.workspacesOf(person)) {
    const body = {
      deviceId,
      startId,
      ...(formerStartId && { formerStartId }),
      deviceName: name,
      capabilities: ['agent-source'],
      models: { [SELECTION.provider]: [SELECTION.model] },
    };
    const answer = await world.ask(person, attemptRequests.claim, { org, body });
    const task = answer.content?.task;
    if (task) computer.work = { org, task };
    if (task || answer.error) return answer;
  }
  return undefined;
}

async function change(world: World, { work, person, ...computer }: Computer, forget: () => void) {
  if (!work) return;
  const { org, task } = work;
  const backup = { at: new Date().toISOString(), folder: `/backups/${task.attempt}` };
  const body = { attempt: task.attempt, backup };
  const opened = await world.ask(person, attemptRequests.openSession, { org, task: task.id, body });
  if (!opened.content) {
    forget();
    return opened;
  }
  work.run = opened.content.id;
  const access = { org, run: work.run };
  work.isWritten = await runOnWebsite(world, person, access, markOf(task.title));
  return work.isWritten ? opened : { error: `${computer.name} could not reach the website` };
}

/** Whoever looks first does nothing twice. */
export const markOf = (title: string) =>
  `grep -qxF '${title}' story.txt || echo '${title}' >> story.txt`;

async function report(world: World, computer: Computer, content: object) {
  const { work, person } = computer;
  computer.work = undefined;
  if (!work) return;
  const { org, task, isWritten } = work;
  const body = { attempt: task.attempt, report: content };
  const answer = await world.ask(person, attemptRequests.report, { org, task: task.id, body });
  if (answer.content && isWritten && !('disposition' in content))
    world.note('carriedOut', task.title);
  return answer;
}

const isAtEnd = ({ isWritten, task }: Work) => isWritten || task.phase === 'qa';

/** What people's computers do by themselves, as the service's requests have it. */
export const COMPUTERS = [
  step<Computer>({
    name: 'asks for work',
    often: 20,
    to: (_, { computers }) => computers.filter(({ state, work }) => state === 'on' && !work),
    does: ({ world, thing }) => claim(world, thing),
  }),
  step<Computer>({
    name: 'changes the website',
    often: 12,
    to: busy(({ task, isWritten }) => task.phase === 'execute' && !isWritten),
    expected: () => 'either',
    does: ({ world, thing }) =>
      change(world, thing, () => {
        thing.work = undefined;
      }),
  }),
  step<Computer>({
    name: 'hands over its report',
    often: 12,
    to: busy(isAtEnd),
    expected: () => 'either',
    does: ({ world, thing }) => report(world, thing, { summary: 'Done', checks: CHECKS }),
  }),
  step<Computer>({
    name: 'finds its work wrong',
    to: busy(({ task }) => task.phase === 'qa'),
    expected: () => 'either',
    does: ({ world, thing }) =>
      report(world, thing, { summary: 'No', checks: [{ name: 'It is there', passed: false }] }),
  }),
  step<Computer>({
    name: 'makes proposals',
    often: 12,
    to: busy(({ task }) => task.phase === 'generate'),
    expected: () => 'either',
    does: ({ world, thing, drawing }) => {
      const title = `Finding ${Math.floor(drawing.lot('title') * 20)} of ${thing.work?.task.title}`;
      const finding = { title, details: title, priority: 'normal', acceptance: title, risks: '' };
      const findings = drawing.lot('found') < 0.7 ? [{ ...finding, evidence: [] }] : [];
      return report(world, thing, { summary: 'Looked', findings });
    },
  }),
  step<Computer>({
    name: 'has a question',
    to: busy(({ task }) => task.phase === 'execute'),
    expected: () => 'either',
    does: ({ world, thing }) => {
      const asking = { disposition: 'waiting_for_user', question: 'Which half?' };
      return report(world, thing, { summary: 'Half of it', ...asking });
    },
  }),
  step<Computer>({
    name: 'breaks its work off',
    often: 2,
    to: busy(() => true),
    expected: () => 'either',
    async does({ world, thing, drawing }) {
      const { work, person } = thing;
      thing.work = undefined;
      if (!work) return;
      const { org, task } = work;
      const canceled = drawing.lot('by') < 0.5;
      const body = { attempt: task.attempt, error: 'Cut off.', canceled };
      return world.ask(person, attemptRequests.fail, { org, task: task.id, body });
    },
  }),
  ...(['asleep', 'off'] as const).map((state) =>
    step<Computer>({
      name: `is ${state}`,
      to: (_, { computers }) => computers.filter((one) => one.state === 'on'),
      async does({ thing }) {
        thing.state = state;
        if (state === 'off') Object.assign(thing, { work: undefined, reply: undefined });
        return undefined;
      },
    }),
  ),
  step<Computer>({
    name: 'is on again',
    often: 6,
    to: (_, { computers }) => computers.filter((one) => one.state !== 'on'),
    async does({ thing }) {
      if (thing.state === 'off')
        Object.assign(thing, { startId: randomUUID(), formerStartId: thing.startId });
      thing.state = 'on';
      return undefined;
    },
  }),
];
