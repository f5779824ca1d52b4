import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  attemptRequests,
  type RunnerPolicy,
  scheduleRequests,
  teamRequests,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';
import { desktop, type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { startDueWork } from './due.ts';

let cloud: TestCloud;
let robin: Person;
let june: Person;
const org = randomUUID();
const sites = Array.from({ length: 42 }, (_, at) => ({ id: randomUUID(), name: `Shop ${at}` }));
/** Robin's, all of one name as their maker gives it, and June's. */
const [old, now, office, desk] = [randomUUID(), randomUUID(), randomUUID(), randomUUID()];
const ai = (model: string) => ({ provider: 'codex' as const, model });
const chosen = ai('chosen');

beforeAll(async () => {
  cloud = await startTestCloud();
  const { database } = cloud;
  [robin, june] = [await cloud.person('robin@example.com'), await cloud.person('june@example.com')];
  await database.insertInto('workspaces').values({ id: org, name: 'Studio' }).execute();
  const of = { workspace_id: org, user_id: robin.user.id };
  await database
    .insertInto('members')
    .values([
      { ...of, role: 'editor', all_sites: true },
      { ...of, user_id: june.user.id, role: 'owner' },
    ])
    .execute();
  const { id: hosting_id } = await database
    .insertInto('hostings')
    .values({ workspace_id: org, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const url = 'https://shop.example';
  await database
    .insertInto('websites')
    .values(sites.map((site) => ({ ...site, workspace_id: org, hosting_id, url })))
    .execute();
  await database
    .insertInto('resource_grants')
    .values(sites.map(({ id: site_id }) => ({ ...of, site_id, access: 'operate' })))
    .execute();
});
afterAll(() => cloud.close());

beforeEach(async () => {
  for (const table of ['schedules', 'tasks', 'site_agents', 'runner_devices'] as const)
    await cloud.database.deleteFrom(table).execute();
  for (const deviceId of [old, office, now]) await claim(robin, deviceId);
  await claim(june, desk);
  await leave(old);
});

const claim = async (person: Person, deviceId: string) => {
  const models = { codex: ['rich', 'quick', 'chosen', ...(deviceId === old ? ['retired'] : [])] };
  const body = desktop({ deviceId, deviceName: 'MacBook Pro', models });
  return (await person.ask(attemptRequests.claim, { org, body })).task;
};
const leave = (deviceId: string) =>
  cloud.database
    .updateTable('runner_devices')
    .set({ seen_at: new Date(Date.now() - 2 * 24 * 3_600_000) })
    .where('device_id', '=', deviceId)
    .execute();
const away = async (person = robin) =>
  (await person.ask(scheduleRequests.list, { org, query: {} })).away;
const press = (person = robin, device = old, deviceId = now, { user } = person) =>
  person.ask(scheduleRequests.takeOver, {
    org,
    body: { from: { userId: user.id, deviceId: device }, deviceId, selection: chosen },
  });

const runnerOf = (person: Person) => (deviceId: string, model: string) => ({
  userId: person.user.id,
  deviceId,
  selection: ai(model),
});
type Runners = RunnerPolicy['runners'];
const agentAt = (site: string) => ({ org, site, agent: 'agent-security' });
async function makesRounds(site: string, runners: Runners, excludedUserIds: string[] = []) {
  const [first] = runners;
  if (!first) throw new Error('Nobody makes them.');
  await june.ask(websiteAgentRequests.save, {
    ...agentAt(site),
    body: {
      revision: 0,
      connected: true,
      parameters: {},
      additionalContext: '',
      runnerPolicy: { runners, excludedUserIds },
      executionSetup: { deviceId: first.deviceId, cadence: 'weekly', timezone: 'UTC' },
    },
  });
  const body = { revision: 1, enabled: true };
  await june.ask(websiteAgentRequests.activate, { ...agentAt(site), body });
}
const runnersAt = async (site: string) =>
  (await june.ask(websiteAgentRequests.ofWebsite, agentAt(site))).instances[0]?.runner_policy
    ?.runners;

test('a new laptop makes the rounds on forty websites after one press, and each other runner stays', async () => {
  const [hers, his] = [runnerOf(june), runnerOf(robin)];
  type Case = [before: Runners, after: Runners];
  const moved: Case[] = [
    [[his(old, 'rich')], [his(now, 'rich')]],
    [[his(old, 'retired')], [his(now, 'chosen')]],
    [
      [hers(desk, 'rich'), his(old, 'quick')],
      [hers(desk, 'rich'), his(now, 'quick')],
    ],
    [
      [his(old, 'rich'), hers(desk, 'rich'), his(now, 'quick')],
      [his(now, 'rich'), hers(desk, 'rich')],
    ],
    [
      [his(now, 'quick'), hers(desk, 'rich'), his(old, 'rich')],
      [his(now, 'quick'), hers(desk, 'rich')],
    ],
  ];
  // The office is only closed, and June has worked on that laptop with an account of her own.
  const kept: Case[] = [
    [[his(office, 'rich')], [his(office, 'rich')]],
    [[hers(old, 'rich')], [hers(old, 'rich')]],
  ];
  const cases = [...Array.from({ length: 8 }, () => moved).flat(), ...kept];
  const expected = sites.map((site, at) => ({ site, runners: cases[at] ?? [[], []] }));
  for (const { site, runners } of expected) await makesRounds(site.id, runners[0]);
  await leave(office);
  const dates = async () =>
    (await june.ask(scheduleRequests.list, { org, query: {} })).own.map(({ id, next_due }) => [
      id,
      next_due,
    ]);
  const planned = await dates();
  const offered = (await away())?.map(({ deviceId, schedules }) => [deviceId, schedules]);
  expect(new Map(offered as [string, number][])).toEqual(
    new Map([
      [old, 40],
      [office, 1],
    ]),
  );
  expect(await away(june)).toEqual([]);

  // A second click, and June's computer of before, at the same moment.
  const [first, second] = await Promise.all([press(), press(), press(june, randomUUID(), desk)]);
  expect(new Set([...first.models, ...second.models])).toEqual(new Set(['retired']));
  for (const { site, runners } of expected)
    expect([site.name, await runnersAt(site.id)]).toEqual([site.name, runners[1]]);
  expect(await away()).toMatchObject([{ deviceId: office, schedules: 1 }]);
  expect(await dates()).toEqual(planned);
});

test('what waits for the former laptop goes along, and what its person may not change now stays until they may', async () => {
  const { database } = cloud;
  const [bakery, cafe, florist, closed] = sites.map(({ id }) => id) as [
    string,
    string,
    string,
    string,
  ];
  await makesRounds(bakery, [runnerOf(robin)(old, 'rich')]);
  await makesRounds(closed, [runnerOf(robin)(old, 'rich')]);
  const { id: skill_id } = await database
    .insertInto('skills')
    .values({ workspace_id: org, active: true })
    .returning('id')
    .executeTakeFirstOrThrow();
  await database
    .insertInto('skill_versions')
    .values({ skill_id, version: 1, name: 'Links', instructions: 'Look for broken links.' })
    .execute();
  const look = {
    workspace_id: org,
    skill_id,
    cadence: 'weekly' as const,
    timezone: 'UTC',
    starts_at: new Date(),
    user_id: robin.user.id,
    device_id: old,
    selection: JSON.stringify(ai('retired')),
  };
  await database
    .insertInto('schedules')
    .values([
      { ...look, site_id: cafe, kind: 'skill', status: 'active', next_due: new Date() },
      { ...look, site_id: florist, kind: 'saved', status: 'paused' },
    ])
    .execute();
  const access = (level: 'view' | 'operate') =>
    database
      .updateTable('resource_grants')
      .set({ access: level })
      .where('site_id', '=', closed)
      .execute();
  await startDueWork(cloud, new Date(Date.now() + 8 * 24 * 3_600_000));
  await access('view');

  expect(await claim(robin, now)).toBeNull();
  expect(await away()).toMatchObject([{ name: 'MacBook Pro', schedules: 2 }]);
  expect(await press()).toEqual({ models: ['retired'], left: ['Shop 3'] });
  const { schedules, own } = await robin.ask(scheduleRequests.list, { org, query: {} });
  expect(schedules).toMatchObject([{ status: 'paused', device_id: now, selection: chosen }]);
  const waitsFor = Object.fromEntries(own.map((one) => [one.site_id, one.obstacle?.reason]));
  expect(waitsFor).toEqual({ [bakery]: undefined, [cafe]: undefined, [closed]: 'away' });
  expect(await claim(robin, now)).toMatchObject({ site_id: cafe, selection: chosen });
  const due = await database
    .selectFrom('tasks')
    .select(['device_id', 'selection'])
    .where('site_id', '=', bakery)
    .execute();
  expect(due).toEqual([{ device_id: now, selection: ai('rich') }]);

  await access('operate');
  expect(await away()).toMatchObject([{ schedules: 1 }]);
  expect(await press()).toEqual({ models: [], left: [] });
  expect(await runnersAt(closed)).toMatchObject([{ deviceId: now }]);
});

test('what nobody may do any more goes on with whoever takes it over, and a colleague keeps all else', async () => {
  const [bakery, cafe, florist, shared, kept] = sites.map(({ id }) => id) as [
    string,
    string,
    string,
    string,
    string,
  ];
  const ed = await cloud.editorOf({ org, site: bakery }, 'ed@example.com');
  for (const site of [cafe, florist, shared, kept]) await cloud.share({ org, site }, ed);
  const studio = randomUUID();
  const his = [runnerOf(ed)(studio, 'quick')];
  const both = [...his, runnerOf(june)(desk, 'rich')];
  await claim(ed, studio);
  for (const site of [bakery, cafe, kept]) await makesRounds(site, his);
  await makesRounds(florist, his, [robin.user.id]);
  await makesRounds(shared, both);
  expect(await away()).toEqual([]);
  expect(await press(robin, studio, now, ed)).toEqual({ models: [], left: [] });
  expect(await runnersAt(bakery)).toEqual(his);

  await cloud.database
    .deleteFrom('resource_grants')
    .where('user_id', '=', ed.user.id)
    .where('site_id', '!=', kept)
    .execute();
  expect(await away()).toMatchObject([{ deviceId: studio, left: 'ed', schedules: 3 }]);
  expect(await press(robin, studio, now, ed)).toEqual({ models: [], left: ['Shop 2'] });
  for (const site of [bakery, cafe])
    expect(await runnersAt(site)).toEqual([runnerOf(robin)(now, 'quick')]);
  for (const site of [florist, kept]) expect(await runnersAt(site)).toEqual(his);
  expect(await runnersAt(shared)).toEqual(both);

  await june.ask(teamRequests.removeMember, { org, user: ed.user.id });
  expect(await away()).toMatchObject([{ left: 'ed', schedules: 2 }]);
});
