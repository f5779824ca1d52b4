import { sql } from 'kysely';
import { Broken } from './broken.ts';
import { Drawing } from './drawing.ts';
import { lookAround, type Now } from './now.ts';
import { openPage } from './pages.ts';
import type { Places } from './places.ts';
import { rememberLive } from './steps/deliveries.ts';
import { STEPS } from './steps/index.ts';
import { once, type Step } from './steps/step.ts';
import { TRUTHS } from './truths.ts';
import { createWorld, type World } from './world.ts';

/** What happens at once, by the names of its steps. */
export interface Moment {
  number: number;
  steps: readonly string[];
}

export interface Story {
  moments: readonly Moment[];
  /** As people read it. */
  lines: readonly string[];
  broken?: Broken;
  /** Of the Actions that are named by what is broken: the story may go another way the next time. */
  histories?: readonly string[];
}

interface Options {
  seed: number;
  /** So many moments, or exactly these. */
  moments: number | readonly Moment[];
  /** Draws up to three steps at once, which may then go another way each time. */
  isBusy?: boolean;
}

/** Tells a story to its end, or to where something is not true any more. */
export async function tell(places: Places, { seed, moments, isBusy }: Options): Promise<Story> {
  const begin = () => createWorld(places, { isAtGitHub: seed % 4 === 0, isBusy });
  // On a busy computer something of it may not answer in time.
  const world = await begin().catch(begin);
  const told: Moment[] = [];
  const lines: string[] = [];
  try {
    let now = await lookAround(world);
    const plan: readonly Partial<Moment>[] =
      typeof moments === 'number' ? Array.from({ length: moments }, () => ({})) : moments;
    for (const [at, { number = at + 1, steps }] of plan.entries()) {
      const drawing = new Drawing(seed, number);
      const chosen = steps ? rowsNamed(steps) : drawn(world, now, drawing, isBusy);
      told.push({ number, steps: chosen.map(({ name }) => name) });
      await happen(world, now, {
        chosen,
        drawing,
        say: (line) => lines.push(`${number}. ${line}`),
      });
      now = await lookAround(world);
      rememberLive(world, now);
      demandTruths(world, now);
      await openPage(world, now, drawing);
    }
    return { moments: told, lines };
  } catch (error) {
    const broken =
      error instanceof Broken
        ? error
        : new Broken('The story goes on.', `${(error as Error).stack}`);
    const histories = await historiesIn(world, broken).catch(() => []);
    return { moments: told, lines, broken, histories };
  } finally {
    await world.close();
  }
}

async function historiesIn({ cloud }: World, { message }: Broken): Promise<string[]> {
  const { rows } = await sql<{ title: string; task: object; events: string[] }>`
    select title, jsonb_build_object('status', status, 'phase', phase, 'waiting', waiting,
      'error', error, 'open', open_changes, 'live', live, 'declined_by', declined_by) as task,
      array(
        select concat_ws(' ', created_at, kind, details->>'note') from task_events
        where task_id = tasks.id order by position
      ) as events
    from tasks
    where position(title in ${message}) > 0 or position(id::text in ${message}) > 0`.execute(
    cloud.database,
  );
  return rows.map(({ title, task, events }) =>
    [title, JSON.stringify(task), ...events].join('\n    '),
  );
}

const told = STEPS.filter(({ leftOut }) => !leftOut);
const rowsNamed = (names: readonly string[]) =>
  names.flatMap((name) => told.find((step) => step.name === name) ?? []);

function drawn(world: World, now: Now, drawing: Drawing, isBusy = false): Step[] {
  const possible = told.filter((step) => step.to(now, world).length);
  const count = isBusy ? [1, 1, 2, 3][Math.floor(drawing.lot('count') * 4)] : 1;
  const steps = Array.from({ length: count ?? 1 }, (_, at) =>
    drawing.of('step', at).one(possible, ({ often = 1 }) => often),
  ).flatMap((step) => step ?? []);
  // The story moves all times, and ends the service, by itself: either would fail requests that are under way.
  const alone = steps.find(({ to }) => to === once);
  return alone ? [alone] : steps;
}

/** Does all of it at once, rather where work is under way. Each person and thing is part of one step only. */
async function happen(
  world: World,
  now: Now,
  { chosen, drawing, say }: { chosen: Step[]; drawing: Drawing; say: (line: string) => void },
) {
  const taken = new Set<string>();
  const isAlone = chosen.length === 1;
  const happenings = chosen.flatMap((step, at) => {
    const own = drawing.of(at);
    const things = step.to(now, world).filter(({ name }) => !taken.has(name));
    const thing = own.of('thing').one(things, ({ site }) => (site && now.isLively(site) ? 4 : 1));
    if (!thing) return [];
    taken.add(thing.name);
    const { site } = thing;
    const allowed = world.people.filter(
      (person) => step.who && site && now.may(person, step.who, site),
    );
    // What concerns themselves, some may do without the right.
    const others = world.people.filter(
      (person) => !allowed.includes(person) && person !== thing.person,
    );
    const isStranger = !allowed.length || (others.length > 0 && own.lot('stranger') < STRANGERS);
    const person = step.who ? own.of('person').one(isStranger ? others : allowed) : thing.person;
    return [{ step, thing, person, drawing: own, isAllowed: !step.who || !isStranger }];
  });
  const ends = await Promise.allSettled(
    happenings.map(async ({ step, thing, person, drawing, isAllowed }) => {
      const line = step.who
        ? `${person?.name} ${step.name} ${thing.name}`
        : `${thing.name} ${step.name}`.trim();
      const answer = await step.does({ world, now, thing, drawing, person: person as never });
      const refusal = answer?.error;
      say(refusal === undefined ? line : `${line}: ${refusal}`);
      if (!isAlone) return;
      const expected = isAllowed
        ? (step.expected?.(thing, now, person as never) ?? 'done')
        : 'refused';
      // While others don't answer, much is refused for that.
      const isBroken = expected === 'done' && refusal !== undefined && !world.isAnyAway();
      // A schedule may have come just before.
      if (isBroken && revisionOf(thing, await lookAround(world)) === revisionOf(thing, now))
        throw new Broken('Whoever may do something can.', `${line}: ${refusal}`);
      if (expected === 'refused' && refusal === undefined)
        throw new Broken('Nobody does what they may not.', line);
    }),
  );
  // Nothing goes on behind a story that has ended.
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

const revisionOf = (thing: object, { actions, schedules, setups }: Now) =>
  [...actions, ...schedules, ...setups].find(({ id }) => 'id' in thing && id === thing.id)
    ?.revision;

/** So often somebody tries what they may not do. */
const STRANGERS = 0.1;

function demandTruths(world: World, now: Now) {
  for (const { sentence, against, leftOut } of TRUTHS) {
    const [seen] = leftOut ? [] : against(now, world);
    if (seen) throw new Broken(sentence, seen);
  }
}

/** Leaves out whatever the story breaks without, half of it at first and single moments at last. */
export async function shorten(places: Places, seed: number, story: Story): Promise<Story> {
  let shortest = story;
  for (let size = Math.ceil(story.moments.length / 2); ; size = Math.ceil(size / 2)) {
    for (let start = 0; start < shortest.moments.length; ) {
      const moments = shortest.moments.toSpliced(start, size);
      const shorter = await tell(places, { seed, moments });
      if (shorter.broken?.truth === story.broken?.truth) shortest = shorter;
      else start += size;
    }
    if (size === 1) return shortest;
  }
}
