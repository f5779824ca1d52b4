/*
 * Steps for work that repeats: schedules of Actions, skills and agents that look at websites, and
 * whether findings run by themselves. They ask the service as the person who acts, and several
 * first read the stored revision to send it along with the change. Which computer runs something
 * is told by its deviceId, which ownOf and lastOf find in world.computers. Pausing and resuming
 * also keep world.paused in step. Two steps read back after saving and throw Broken when a choice
 * or a computer has changed unasked.
 */
import { randomUUID } from 'node:crypto';
import {
  actionRequests,
  editsWorkspace,
  scheduleRequests,
  skillRequests,
  websiteAgentRequests,
} from '../../../shared/cloud/index.ts';
import { Broken } from '../broken.ts';
import { type Action, lookAround, type Member, type Schedule, type Website } from '../now.ts';
import type { Computer, Person } from '../world.ts';
import { SELECTION, step } from './step.ts';

/**
 * Steps with `who` look in `site` for the place where the right is needed, so each website carries
 * itself there.
 */
const inUse = ({ websites }: { websites: readonly Website[] }) =>
  websites.filter(({ isDisabled }) => !isDisabled).map((site) => ({ ...site, site }));

/** The computer on which somebody plans work. */
const ownOf = (computers: readonly Computer[], personId: string) =>
  computers.find(({ person }) => person.id === personId)?.deviceId ?? '';

/**
 * Searches from the end, so for somebody with two computers it gives the second where ownOf gives
 * the first. With a single computer both give the same.
 */
const lastOf = (computers: readonly Computer[], person: Person) =>
  computers.findLast((one) => one.person === person)?.deviceId ?? '';

/** What repeats by itself. */
export const SCHEDULES = [
  ...(['daily', 'once'] as const).map((cadence) =>
    step<Action>({
      name: cadence === 'once' ? 'has done once more, in an hour,' : 'has repeated each day',
      often: cadence === 'once' ? 1 : 2,
      who: 'edit',
      to: ({ actions }) =>
        actions.filter(
          ({ origin, site, phase }) =>
            origin === 'human' && phase !== 'generate' && !site.isDisabled,
        ),
      // A new schedule has no id yet and starts from revision 0. Only "once" carries startAt,
      // 3,600,000 milliseconds or one hour ahead; for "daily" the spread of false adds no field.
      // Each call makes its own requestId, so two saves never share one.
      does: ({ world, person, thing: { org, site, id } }) =>
        world.ask(person, scheduleRequests.save, {
          org,
          body: {
            revision: 0,
            siteId: site.id,
            target: { kind: 'task', id },
            cadence,
            ...(cadence === 'once' && { startAt: new Date(Date.now() + 3_600_000).toISOString() }),
            timezone: 'UTC',
            deviceId: ownOf(world.computers, person.id),
            selection: SELECTION,
            enabled: true,
            requestId: randomUUID(),
          },
        }),
    }),
  ),
  ...(['pause', 'resume', 'remove'] as const).map((action) =>
    step<Schedule>({
      name: `${action}s the schedule of`,
      often: 0.5,
      who: 'edit',
      // Removing fits any saved schedule. Pausing needs an active one and resuming one that isn't:
      // for a status other than active, the comparison is false for pause and true for resume.
      to: ({ schedules }) =>
        schedules.filter(
          ({ kind, status }) =>
            kind === 'saved' &&
            (action === 'remove' || (action === 'pause') === (status === 'active')),
        ),
      expected: ({ runBy, site, isOnce }, { may }) => {
        if (action !== 'resume') return 'done';
        // Resuming depends on the people who run the schedule, not on the one who resumes it. If
        // none of them may work at the website, even somebody with the right to edit is refused.
        if (!runBy.some((one) => may(one, 'work', site))) return 'refused';
        return isOnce ? 'either' : 'done';
      },
      async does({ world, person, thing: { org, id, revision } }) {
        const body = { action, revision, requestId: randomUUID() };
        const answer = await world.ask(person, scheduleRequests.act, { org, schedule: id, body });
        // The set follows only what the service has accepted. A refused pause must not make the
        // story believe that the schedule rests.
        if (answer.content && action === 'pause') world.paused.add(id);
        if (answer.content && action === 'resume') world.paused.delete(id);
        return answer;
      },
    }),
  ),
  step<Schedule>({
    name: 'has their last computer run the schedule of',
    who: 'edit',
    to: ({ schedules }) =>
      schedules.filter(({ kind, site }) => kind === 'saved' && !site.isDisabled),
    expected: ({ isOnce }) => (isOnce ? 'either' : 'done'),
    // Saving sends the whole schedule, so it is read first and its target, cadence and timezone
    // are copied. What should change is the computer and its selection. A paused schedule stays
    // paused, as `enabled` comes from its status.
    async does({ world, person, thing: { org, id } }) {
      const known = await world.ask(person, scheduleRequests.list, { org, query: {} });
      const schedule = known.content?.schedules.find((one) => one.id === id);
      // An error from the list goes on as the answer. The words of the step itself stand in only
      // when the list came without this schedule.
      if (!schedule) return { error: known.error ?? 'They don’t see it.' };
      const { revision, site_id: siteId, target_kind: kind, target_id, cadence } = schedule;
      return world.ask(person, scheduleRequests.save, {
        org,
        body: {
          id,
          revision,
          siteId,
          target: { kind, id: target_id },
          cadence,
          timezone: schedule.timezone,
          deviceId: lastOf(world.computers, person),
          selection: SELECTION,
          enabled: schedule.status === 'active',
          requestId: randomUUID(),
        },
      });
    },
  }),
  step<Website>({
    name: 'has a skill look each week at',
    who: 'edit',
    to: inUse,
    expected: () => 'either',
    // Reads the revision first, as the skill may be set up at this website already. Where it
    // isn't, the revision is 0.
    async does({ world, person, thing }) {
      const place = { org: thing.org, skill: world.skillOf(thing.org) };
      const { content } = await world.ask(person, skillRequests.page, place);
      const use = content?.sites.find(({ id }) => id === thing.id);
      return world.ask(person, skillRequests.configure, {
        ...place,
        site: thing.id,
        body: {
          revision: use?.revision ?? 0,
          enabled: true,
          version: 1,
          parameters: {},
          extraContext: '',
          autoAccept: false,
          schedule: {
            cadence: 'weekly',
            timezone: 'UTC',
            deviceId: ownOf(world.computers, person.id),
            selection: SELECTION,
          },
        },
      });
    },
  }),
  step<Schedule>({
    name: 'corrects, where another AI works, what is told to',
    who: 'edit',
    to: ({ schedules }) =>
      schedules.filter(({ kind, site }) => kind === 'skill' && !site.isDisabled),
    // Somebody else may save it at the same moment.
    expected: () => 'either',
    // Saves the same cadence and timezone with another text, but names neither a computer nor a
    // selection. The runner is noted before and after, because leaving these out must not move the
    // schedule.
    async does({ world, person, thing: { org, site, id, name } }) {
      const place = { org, skill: world.skillOf(org) };
      const read = async () => {
        const { content } = await world.ask(person, skillRequests.page, place);
        return content?.sites.find((one) => one.id === site.id);
      };
      // Takes a new look at each call. The `now` of the step is from before the save and would
      // show no difference.
      const runner = async () =>
        (await lookAround(world)).schedules.find((one) => one.id === id)?.runBy[0];
      const use = await read();
      // Without a cadence and timezone there is no schedule to send back unchanged.
      if (!use?.cadence || !use.timezone) return { error: 'They don’t see it.' };
      const before = await runner();
      const answer = await world.ask(person, skillRequests.configure, {
        ...place,
        site: site.id,
        body: {
          revision: use.revision,
          enabled: true,
          version: 1,
          parameters: {},
          extraContext: 'Look at the menu, too.',
          autoAccept: false,
          schedule: { cadence: use.cadence, timezone: use.timezone },
        },
      });
      const after = await runner();
      // The runner is judged only while this save is still the latest. If the answer says revision
      // 5 and the next read says 6, somebody else has saved since and may have moved it on
      // purpose.
      const isLatest = answer.content && answer.content.revision === (await read())?.revision;
      if (isLatest && after !== before)
        throw new Broken('A schedule stays on its computer until somebody moves it.', name);
      return answer;
    },
  }),
  step<Website>({
    name: 'has an agent make its rounds each week at',
    who: 'edit',
    to: inUse,
    expected: () => 'either',
    // Setting up takes two calls, save and then activate. The revisions are fixed, 0 before the
    // first save and 1 after it, so an agent that was set up earlier may answer otherwise. The
    // runner and the execution setup name the same computer.
    async does({ world, person, thing }) {
      const place = { org: thing.org, site: thing.id, agent: 'agent-security' };
      const deviceId = ownOf(world.computers, person.id);
      const runner = { userId: person.id, deviceId, selection: SELECTION };
      const saved = await world.ask(person, websiteAgentRequests.save, {
        ...place,
        body: {
          revision: 0,
          connected: true,
          parameters: {},
          additionalContext: '',
          runnerPolicy: { runners: [runner], excludedUserIds: [] },
          executionSetup: { deviceId, cadence: 'weekly', timezone: 'UTC' },
        },
      });
      // Nothing is activated after a failed save, and its answer is the one that counts.
      if (!saved.content) return saved;
      const body = { revision: 1, enabled: true };
      return world.ask(person, websiteAgentRequests.activate, { ...place, body });
    },
  }),
  step<Website>({
    name: 'has their last computer make the rounds of the agent at',
    who: 'edit',
    to: inUse,
    // Only whose computer makes them already can have another one do so.
    expected: () => 'either',
    does: ({ world, person, thing }) =>
      world.ask(person, websiteAgentRequests.takeOver, {
        ...{ org: thing.org, site: thing.id, agent: 'agent-security' },
        body: {
          deviceId: lastOf(world.computers, person),
          selection: SELECTION,
        },
      }),
  }),
  step<Member>({
    name: 'has their last computer do all that repeats on their first one',
    to: ({ members }) => members,
    // A member does this for themselves, so their own role decides what the service has to say.
    expected: ({ role }) => (editsWorkspace({ role }) ? 'done' : 'refused'),
    // Moves work from the first computer to the last. For somebody with one computer, both ends
    // are the same.
    does({ world, person, thing: { org } }) {
      const from = { userId: person.id, deviceId: ownOf(world.computers, person.id) };
      const deviceId = lastOf(world.computers, person);
      const body = { from, deviceId, selection: SELECTION };
      return world.ask(person, scheduleRequests.takeOver, { org, body });
    },
  }),
  step<Website>({
    name: 'wants an agent each month, before anybody runs it, at',
    often: 0.5,
    who: 'edit',
    to: inUse,
    // Somebody else may save it at the same moment.
    expected: () => 'either',
    // The list of runners is empty and no deviceId is given, so the cadence has to be kept without
    // anybody to run it. That is what the read after the save checks.
    async does({ world, person, thing }) {
      const place = { org: thing.org, site: thing.id, agent: 'agent-seo-basics' };
      const read = async () => {
        const { content } = await world.ask(person, websiteAgentRequests.ofWebsite, place);
        return content?.instances.find(({ agent_id }) => agent_id === place.agent);
      };
      const answer = await world.ask(person, websiteAgentRequests.save, {
        ...place,
        body: {
          revision: (await read())?.revision ?? 0,
          connected: true,
          parameters: {},
          additionalContext: '',
          runnerPolicy: { runners: [], excludedUserIds: [] },
          executionSetup: { cadence: 'monthly', timezone: 'UTC' },
        },
      });
      // Reads back only after an accepted save. An agent that the list doesn't show isn't judged.
      const saved = answer.content && (await read());
      if (saved && saved.execution_setup?.cadence !== 'monthly')
        throw new Broken('What somebody has chosen stays.', `the agent’s month at ${thing.name}`);
      return answer;
    },
  }),
  ...[true, false].map((execute) =>
    step<Website>({
      name: execute ? 'lets findings run by themselves at' : 'wants to approve all findings at',
      often: 0.5,
      who: 'work',
      to: inUse,
      // Asks for the settings alone, as only their revision is needed. Where nothing has been set
      // yet it is 0.
      async does({ world, person, thing }) {
        const { org, id: site } = thing;
        const query = { siteId: site, only: 'settings' } as const;
        const known = await world.ask(person, actionRequests.list, { org, query });
        const revision = known.content?.settings[0]?.revision ?? 0;
        return world.ask(person, actionRequests.setExecution, {
          org,
          site,
          body: { execute, revision },
        });
      },
    }),
  ),
];
