import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  actionRequests,
  appOperationRequests,
  chatRequests,
  gitHubRequests,
  skillRequests,
  websiteSourceRequests,
} from '../../shared/cloud/index.ts';
import { type Access, demandPermitted, readAccess } from '../rights/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import {
  type Caller,
  PASSWORD,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';

const run = { deviceId: randomUUID(), selection: { provider: 'codex', model: 'm' } };

let cloud: TestCloud;
let owner: Caller;
let org: string;
/** By name, each with a skill that it uses. Bakery and North Trail share "Studio server"; Orchard Lane has a server of its own. */
const sites = new Map<string, { id: string; hosting: string; skill: string }>();
const siteOf = (name: string) => sites.get(name) as { id: string; hosting: string; skill: string };

beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  await cloud.database.updateTable('hostings').set({ connection: '{}' }).execute();
  const all = await cloud.database.selectFrom('websites').selectAll().execute();
  org = all[0]?.workspace_id ?? '';
  for (const { id: siteId, name, hosting_id: hosting } of all) {
    const body = { ...newSkill, changeNote: '', siteId: null };
    const { id: skill } = await owner.ask(skillRequests.create, { org, body });
    const use = { site_id: siteId, skill_id: skill, skill_version: 1, parameters: '{}' };
    await cloud.database.insertInto('site_skills').values(use).execute();
    sites.set(name, { id: siteId, hosting, skill });
  }
});
afterAll(() => cloud.close());

const newChat = async (name?: string) => {
  const siteId = name ? siteOf(name).id : null;
  return (await owner.ask(chatRequests.create, { org, body: { title: 'Work', siteId } })).id;
};

/** What the person has written there for the agent. */
async function incidentIn(chat: string) {
  const content = { content: 'Do it', provider: null, status: 'complete', role: 'user' } as const;
  const body = { id: randomUUID(), ...content };
  return (await owner.ask(chatRequests.saveMessage, { org, chat, body })).id;
}

interface Answer {
  status: number;
  code?: string;
  error?: string;
  result?: { id: string };
  questions?: { id: string; kind: string; name: string; live?: string; holds?: string[] }[];
}

/** An agent has the app do this from a conversation. */
async function operate(chat: string, operation: string, asked: object, permitted: string[] = []) {
  const incidentId = await incidentIn(chat);
  const body = { requestId: randomUUID(), sourceChatId: chat, incidentId, operation, permitted };
  return (await owner.send(appOperationRequests.run, {
    org,
    body: { data: {}, ...body, ...asked },
  })) as Answer;
}
const asked = ({ questions }: Answer) => questions?.map(({ kind, name }) => `${kind} ${name}`);

const newSkill = {
  name: 'Menu',
  description: 'Reads the menu',
  instructions: 'Read it.',
  defaults: {},
  files: {},
  suggestedCadence: 'weekly' as const,
};

/** What an agent names of a website, for all operations but those that read what is saved. */
const towards = (name: string) => {
  const { id: siteId, hosting: resourceId, skill } = siteOf(name);
  const server = { hostname: 'shop.example', username: 'shop', port: 22 };
  const tool = { resourceId, data: { tool: 'list_websites' } };
  const shop = { hostingId: resourceId, name: 'Shop', url: 'https://shop.example' };
  const source = { repository: 'robin/skills', branch: 'main', path: 'menu', mode: 'import' };
  const schedule = { cadence: 'off', timezone: 'UTC' };
  const settings = { revision: 0, version: 1, parameters: {}, extraContext: '', schedule };
  return {
    'hosting.server.execute': { resourceId, data: { command: 'id' } },
    'hosting.server.key': { resourceId, data: { server } },
    'hosting.server.identity': { resourceId },
    'hosting.server.reverify': { resourceId },
    'hosting.server.address': { resourceId, data: { server } },
    'hosting.inventory.refresh': { resourceId },
    'hosting.provider.call': tool,
    'hosting.provider.request': tool,
    'site.create': { data: { ...shop, sitePath: '/srv/shop' } },
    'site.adm.connect': { resourceId, data: { siteId } },
    'site.websiteKey.prepare': { siteId },
    'site.websiteKey.verify': { siteId, data: { keyRevision: 1, username: 'a', removeLine: true } },
    'skill.create': { siteId, data: newSkill },
    'skill.run-once': { siteId, resourceId: skill, data: run },
    'skill.binding': {
      siteId,
      resourceId: skill,
      data: { ...settings, enabled: true, autoAccept: true },
    },
    'skill.source.connect': { resourceId: skill, data: { revision: 0, ...source } },
    'skill.source.sync': { resourceId: skill, data: { revision: 1 } },
  };
};
/** They read what is saved, or keep what concerns the person alone. */
const SILENT = [
  'discovery.consent',
  'discovery.record',
  'discovery.list',
  'hosting.discovery.status',
  'hosting.provider.tools',
  'site.study.status',
  'site.websiteKey.status',
  'skill.source.read',
];

test.each([['Harbor Bakery'], [undefined]])(
  'from %s no operation of the catalogue reaches another server before the person allows it',
  async (place) => {
    const chat = await newChat(place);
    const answers: Record<string, unknown> = {};
    const wanted = towards('Orchard Lane');
    for (const [name, input] of Object.entries(wanted))
      answers[name] = asked(await operate(chat, name, input));
    expect(answers).toEqual(
      Object.fromEntries(Object.keys(wanted).map((name) => [name, ['server Orchard VPS']])),
    );
    const { operations } = await owner.ask(appOperationRequests.list, {});
    expect(operations.map(({ name }) => name).sort()).toEqual(
      [...Object.keys(wanted), ...SILENT].sort(),
    );
    const recorded = await cloud.database.selectFrom('app_operations').selectAll().execute();
    expect(recorded).toEqual([]);
  },
);

test('neighbours on the own server are asked about as far as it would change them, and once', async () => {
  const chat = await newChat('Harbor Bakery');
  const neighbour = towards('North Trail Outfitters');
  const key = neighbour['site.websiteKey.verify'];
  const first = await operate(chat, 'site.websiteKey.verify', key);
  expect(asked(first)).toEqual(['login https://northtrail.example']);
  for (const operation of ['skill.create', 'skill.run-once', 'skill.binding'] as const) {
    const wanted = await operate(chat, operation, neighbour[operation]);
    expect(asked(wanted)).toEqual(['website https://northtrail.example']);
    const yes = wanted.questions?.map(({ id }) => id);
    // Nor does leave to work there change its login.
    expect(asked(await operate(chat, 'site.websiteKey.verify', key, yes))).toHaveLength(1);
  }
  const yes = [`work on ${siteOf('North Trail Outfitters').id}`];
  const made = await operate(chat, 'skill.create', neighbour['skill.create'], yes);
  expect(made.result).toBeDefined();
  // A skill of the workspace stays as it is on the websites that use it.
  const shared = await operate(chat, 'skill.source.sync', neighbour['skill.source.sync']);
  expect(asked(shared)).toBeUndefined();
  expect(
    asked(
      await operate(
        chat,
        'site.websiteKey.verify',
        towards('Harbor Bakery')['site.websiteKey.verify'],
      ),
    ),
  ).toBeUndefined();

  const { data } = neighbour['site.create'];
  const staging = { data: { ...data, stagingOf: siteOf('Orchard Lane').id } };
  // Nobody is asked about a WordPress that nobody has found there.
  const unseen = await operate(chat, 'site.create', staging);
  expect(unseen.error).toContain('this hosting’s server access');
});

test('a new staging website is allowed by the address that it names itself, in that place alone', async () => {
  const live = siteOf('Orchard Lane');
  const found = { hostingId: live.hosting, folder: '/srv/shop', address: 'https://shop.example' };
  const [robin] = await cloud.database
    .selectFrom('users')
    .select('id')
    .where('email', '=', EXAMPLE_ACCOUNT)
    .execute();
  const access = await readAccess(cloud.database, org, robin?.id ?? '');
  const choose = async (website: typeof found, permitted: string[] = []) => {
    const staging = {
      live: live.id,
      website: { ...website, address: async () => website.address },
    };
    const place = { siteId: live.id, permitted };
    const outcome = demandPermitted(cloud.database, access as Access, place, { staging });
    return outcome.then(
      () => [],
      ({ questions }) => questions,
    );
  };
  const [question] = await choose(found);
  const name = 'https://shop.example · /srv/shop';
  expect(question).toMatchObject({ kind: 'staging', name, live: 'https://orchardlane.example' });
  expect(await choose(found, [question.id])).toEqual([]);
  for (const other of [
    { folder: '/srv/other' },
    { hostingId: siteOf('Harbor Bakery').hosting },
    { address: 'https://harborbakery.example' },
  ])
    expect(await choose({ ...found, ...other }, [question.id])).toHaveLength(1);
});

test('a connected provider account is asked about before any of its websites is in the workspace', async () => {
  const chat = await newChat('Harbor Bakery');
  const websites = [
    { id: '7', accountId: '1', hostname: 'mill.example', url: 'https://mill.example/' },
  ];
  const api = { connectedAt: new Date().toISOString(), websites };
  const { id: hostingId } = await cloud.database
    .insertInto('hostings')
    .values({
      workspace_id: org,
      name: 'Mill account',
      provider: 'adm-tools',
      status: 'not-connected',
      connection: JSON.stringify({ api }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const call = { resourceId: hostingId, data: { tool: 'list_websites' } };
  const listed = { hostingId, discoveredWebsiteId: '7' };
  const stagingOf = siteOf('Harbor Bakery').id;
  const server = 'server Mill account';
  expect(asked(await operate(chat, 'hosting.provider.call', call))).toEqual([server]);
  expect(asked(await operate(chat, 'site.create', { data: listed }))).toEqual([server]);
  const staging = { data: { ...listed, stagingOf } };
  expect(asked(await operate(chat, 'site.create', staging))).toEqual([server]);
  expect(asked(await operate(chat, 'site.create', staging, [hostingId]))).toEqual([
    'staging https://mill.example',
  ]);
});

test('a former staging website on another server is a website like any other', async () => {
  const chat = await newChat('Harbor Bakery');
  const { id: siteId, skill: resourceId } = siteOf('Bakery staging');
  const { hosting: hosting_id } = siteOf('Orchard Lane');
  const place = (values: { hosting_id: string; staging_detached_at: Date | null }) =>
    cloud.database.updateTable('websites').set(values).where('id', '=', siteId).execute();
  const once = { siteId, resourceId, data: run };
  await place({ hosting_id, staging_detached_at: null });
  expect(asked(await operate(chat, 'skill.run-once', once))).toBeUndefined();
  await place({ hosting_id, staging_detached_at: new Date() });
  expect(asked(await operate(chat, 'skill.run-once', once))).toEqual(['server Orchard VPS']);
  await place({ hosting_id: siteOf('Bakery staging').hosting, staging_detached_at: null });
});

test('a person chooses the staging website, and a live one is none to choose', async () => {
  const chat = await newChat('Orchard Lane');
  const incidentId = await incidentIn(chat);
  const choose = async (name: string, permitted: string[] = []) => {
    const sites = { siteId: siteOf('Orchard Lane').id, stagingSiteId: siteOf(name).id };
    const body = { sourceChatId: chat, incidentId, permitted, ...sites };
    return (await owner.send(appOperationRequests.admit, { org, body })) as Answer;
  };
  expect((await choose('Harbor Bakery')).error).toContain('marked as a live website');
  expect((await choose('Bakery staging')).error).toContain('belongs to another website');
  await cloud.database
    .updateTable('websites')
    .set({ staging_detached_at: new Date() })
    .where('name', '=', 'Bakery staging')
    .execute();
  const first = await choose('Bakery staging');
  expect(asked(first)).toEqual(['staging https://staging.harborbakery.example']);
  const yes = first.questions?.map(({ id }) => id);
  expect((await choose('Bakery staging', yes)).status).toBe(200);
});

test('a person reads whose a repository is before an agent gives it to a website', async () => {
  const { login: account } = await owner.ask(gitHubRequests.connection, { org });
  for (const name of ['menus', 'recipes', 'orchard-lane'])
    await cloud.database
      .insertInto('github_repositories')
      .values({ owner: account, name })
      .execute();
  const chat = await newChat('Orchard Lane');
  const incidentId = await incidentIn(chat);
  const { id: siteId } = siteOf('Orchard Lane');
  const choose = async (name: string) => {
    const sent = { sourceChatId: chat, incidentId, siteId, repository: `${account}/${name}` };
    const body = { ...sent, permitted: [] };
    return ((await owner.send(appOperationRequests.admit, { org, body })) as Answer).questions;
  };
  // The service suggests it by its name.
  expect(await choose('orchard-lane')).toBeUndefined();
  const question = { kind: 'repository', live: 'https://orchardlane.example' };
  // Whoever works on that website alone may have called it like the repository.
  const kim = await cloud.editorOf({ org, site: siteId }, 'kim@example.com');
  expect(await choose('orchard-lane')).toMatchObject([question]);
  await cloud.database.deleteFrom('members').where('user_id', '=', kim.user.id).execute();
  expect(await choose('menus')).toMatchObject([
    { ...question, name: `${account}/menus`, holds: [] },
  ]);
  const bakery = { org, site: siteOf('Harbor Bakery').id };
  const repository = `${account}/orchard-lane`;
  await owner.ask(websiteSourceRequests.bind, { ...bakery, body: { repository } });
  // What takes the place of the present one is asked about, also where the service suggests it or it is still to be made.
  const present = `${account}/recipes`;
  const place = { org, site: siteId };
  await owner.ask(websiteSourceRequests.bind, { ...place, body: { repository: present } });
  for (const name of ['forms', 'orchard-lane'])
    expect(await choose(name)).toMatchObject([{ ...question, replaces: present }]);
  expect(await choose('recipes')).toBeUndefined();
  await cloud.database.deleteFrom('website_repositories').where('site_id', '=', siteId).execute();
  const taken = [{ ...question, holds: ['https://harborbakery.example'] }];
  expect(await choose('Orchard-Lane')).toMatchObject(taken);
  // Nor does a skill of its own go there unseen.
  const made = await operate(chat, 'skill.create', { siteId, data: newSkill });
  const resourceId = made.result?.id;
  const publish = async (repository: string) => {
    const data = { revision: 0, repository, branch: 'main', path: 'menu', mode: 'publish' };
    return (await operate(chat, 'skill.source.connect', { resourceId, data })).questions;
  };
  expect(await publish(repository)).toMatchObject(taken);
  expect(await publish(`${account}/menus`)).toMatchObject([{ ...question, holds: [] }]);
  // One that no website uses has no place of its own.
  await cloud.database
    .updateTable('skills')
    .set({ site_id: null })
    .where('id', '=', resourceId ?? '')
    .execute();
  const data = { revision: 0, repository, branch: 'main', path: 'menu', mode: 'publish' };
  const general = await operate(await newChat(), 'skill.source.connect', { resourceId, data });
  expect(asked(general)).toEqual(['server Studio server']);
});

test('in General Actions and schedules ask for each server, and reading them for none', async () => {
  const chat = await newChat();
  const { id: siteId, hosting } = siteOf('Orchard Lane');
  const use = async (operation: string, input: object, permitted: string[] = []) =>
    (await owner.send(actionRequests.useTool, {
      org,
      chat,
      body: { operation, permitted, ...input },
    })) as Answer & { task: { id: string; revision: number } };
  const fields = { title: 'Soup', details: '', priority: 'low', acceptance: '', risks: '' };
  const action = { requestId: randomUUID(), siteId, fields, ...run };
  const server = ['server Orchard VPS'];
  expect(asked(await use('create', action))).toEqual(server);
  const { task } = await use('create', action, [hosting]);
  expect(asked(await use('progress', { ...task, status: 'queued' }))).toBeUndefined();
  const { id, revision } = task;
  expect(asked(await use('progress', { id, revision, status: 'queued' }))).toEqual(server);
  expect(asked(await use('update', { id, revision, changes: { title: 'Stew' } }))).toEqual(server);
  const agent = { siteId, agentId: 'updates', settings: {} };
  expect(asked(await use('agent-run', agent))).toEqual(server);
  for (const reading of ['tasks', 'schedules', 'agents'])
    expect(await use(reading, { siteId })).toMatchObject({ status: 200 });
});
