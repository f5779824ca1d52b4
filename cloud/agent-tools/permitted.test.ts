import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  actionRequests,
  appOperationRequests,
  chatRequests,
  skillRequests,
} from '../../shared/cloud/index.ts';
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
}, 60_000);
afterAll(() => cloud.close());

const newChat = async (name?: string) => {
  const siteId = name ? siteOf(name).id : null;
  return (await owner.ask(chatRequests.create, { org, body: { title: 'Work', siteId } })).id;
};

interface Answer {
  status: number;
  code?: string;
  error?: string;
  questions?: { id: string; kind: string; name: string; live?: string }[];
}

/** An agent has the app do this from a conversation. */
async function operate(chat: string, operation: string, asked: object, permitted: string[] = []) {
  const content = { content: 'Do it', provider: null, status: 'complete', role: 'user' } as const;
  const message = { id: randomUUID(), ...content };
  const { id: incidentId } = await owner.ask(chatRequests.saveMessage, {
    org,
    chat,
    body: message,
  });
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
  expect(asked(first)).toEqual(['login North Trail Outfitters']);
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
  const pair = await operate(chat, 'site.create', staging);
  expect(pair.questions).toMatchObject([
    { kind: 'staging', name: 'https://shop.example · /srv/shop', live: 'Orchard Lane' },
  ]);
  const yes = pair.questions?.map(({ id }) => id);
  const later = await operate(chat, 'site.create', staging, yes);
  expect(later.error).toContain('access to this hosting');
  // The yes was for that folder alone, on that hosting.
  const { hosting: hostingId } = siteOf('Orchard Lane');
  for (const elsewhere of [{ sitePath: '/srv/other' }, { hostingId }]) {
    const other = { data: { ...staging.data, ...elsewhere } };
    const allowed = [...(yes ?? []), hostingId];
    expect(asked(await operate(chat, 'site.create', other, allowed))).toHaveLength(1);
  }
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
  expect(asked(await operate(chat, 'site.create', staging))).toEqual([
    server,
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
  const content = {
    content: 'Set it up',
    provider: null,
    status: 'complete',
    role: 'user',
  } as const;
  const message = { id: randomUUID(), ...content };
  const { id: incidentId } = await owner.ask(chatRequests.saveMessage, {
    org,
    chat,
    body: message,
  });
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
  expect(asked(first)).toEqual(['staging Bakery staging']);
  const yes = first.questions?.map(({ id }) => id);
  expect((await choose('Bakery staging', yes)).status).toBe(200);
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
