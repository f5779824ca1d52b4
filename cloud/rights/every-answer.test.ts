import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { z } from 'zod';
import {
  actionRequests,
  appOperationRequests,
  attemptRequests,
  type CloudRequest,
  chatRequests,
  documentRequests,
  hostingRequests,
} from '../../shared/cloud/index.ts';
import { newSshKeyPair } from '../../shared/ssh-key-pair.ts';
import { PROJECT_OPERATIONS } from '../agent-tools/index.ts';
import { readToolDefinitions } from '../read-tools/index.ts';
import { APP_OPERATIONS, REPEATING_OPERATIONS, ROUTES } from '../routes/index.ts';
import { PASSWORD, type Person, say, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { inputsOf, inputsWithOne, sampleOf, schemaOf } from '../test-requests.ts';
import { fillTables, namingOf, type Place, wordsIn } from '../test-rows.ts';
import { saveServerSecret } from '../website-server/index.ts';

// Robin, the client Clara and Ed, who is in the team, have one website each on Robin's server; Clara and Ed reach no
// other one. Stan has a workspace of his own.
const NAMES = ['robin', 'clara', 'ed', 'stan'] as const;
type Name = (typeof NAMES)[number];
const [studio, elsewhere] = [randomUUID(), randomUUID()];
const [hosting, stansHosting] = [randomUUID(), randomUUID()];
/** All of them have a login of their own there, but it answers nobody now. */
const SERVER = {
  ...{ hostname: '127.0.0.1', port: 1, username: 'studio', method: 'password' },
  ...{ fingerprint: 'SHA256:studio', verifiedAt: new Date().toISOString() },
};
const LOGIN = newSshKeyPair('example').private;
const people = {} as Record<Name, Person>;
const places = {} as Record<Name, Place>;
let cloud: TestCloud;

beforeAll(async () => {
  cloud = await startTestCloud();
  const { database } = cloud;
  for (const id of [studio, elsewhere])
    await database.insertInto('workspaces').values({ id, name: 'Studio' }).execute();
  for (const name of NAMES) {
    const person = await cloud.person(`${name}@example.com`);
    people[name] = person;
    const isStan = name === 'stan';
    const place = {
      workspaces: isStan ? elsewhere : studio,
      hostings: isStan ? stansHosting : hosting,
      websites: randomUUID(),
      users: person.user.id,
    };
    places[name] = { name, deviceId: randomUUID(), ids: place };
    const of = { workspace_id: place.workspaces, user_id: person.user.id };
    if (name !== 'clara')
      await database
        .insertInto('members')
        .values({ ...of, role: name === 'ed' ? 'editor' : 'owner' })
        .execute();
    if (name === 'robin' || isStan)
      await database
        .insertInto('hostings')
        .values({
          ...{ id: place.hostings, workspace_id: place.workspaces, provider: 'manual' },
          name: `<${name}:hostings.name>`,
          connection: JSON.stringify({ ssh: SERVER }),
        })
        .execute();
    await database
      .insertInto('websites')
      .values({
        ...{ id: place.websites, workspace_id: place.workspaces, hosting_id: place.hostings },
        name: `<${name}:websites.name>`,
        url: `http://127.0.0.1:9/<${name}:websites.url>`,
        ...{ status: 'verified', verified_at: new Date() },
        verification: JSON.stringify({ sitePath: `/srv/<${name}:websites.folder>` }),
        // Whoever works on a website that others are tied to still learns nothing of those.
        production_site_id: name === 'ed' ? (places.robin.ids.websites ?? null) : null,
      })
      .execute();
    if (name === 'clara' || name === 'ed')
      await database
        .insertInto('resource_grants')
        .values({ ...of, site_id: place.websites, hosting_id: null, access: 'operate' })
        .execute();
    if (!(name === 'clara' || name === 'ed'))
      await saveServerSecret(cloud, place.hostings, { password: PASSWORD });
    const { chats = null } = places.robin.ids;
    await fillTables(database, places[name], {
      chats: { task_id: null },
      website_keys: { state: 'verified', sealed: cloud.secrets.seal(LOGIN) },
      workflow_setups: { state: 'canceled' },
      // Robin's conversation has worked on it.
      ...(name === 'clara' && { tasks: { conversation_id: chats, taken_up_in: chats } }),
    });
    const content = `<${name}:documents.content>`;
    const body = { path: 'a.md', title: `<${name}:documents.title>`, content };
    const website = { org: place.workspaces, site: place.websites };
    await person.ask(documentRequests.save, { ...website, body });
  }

  // Ed has added a hosting of his own, which leads to the same server.
  const named = { name: 'Own', provider: 'manual' } as const;
  const { id: own } = await people.ed.ask(hostingRequests.create, { org: studio, body: named });
  const connection = JSON.stringify({ ssh: SERVER });
  await database.updateTable('hostings').set({ connection }).where('id', '=', own).execute();
  await saveServerSecret(cloud, own, { password: PASSWORD });
  places.ed.ids.hostings = own;

  // All have code of their own, which is no website's yet. Clara and Ed may read Robin's.
  await database
    .deleteFrom('website_repositories')
    .where('owner', 'not like', '<robin:%')
    .execute();
  for (const name of NAMES) {
    const user_id = people[name].user.id;
    const github_login = name;
    await database.updateTable('users').set({ github_login }).where('id', '=', user_id).execute();
    await database
      .insertInto('github_accounts')
      .values({ login: name, user_id, key_hash: '' })
      .execute();
    await cloud.github.create(user_id, { owner: name, name: `code-of-${name}` });
    places[name].ids.repository = `${name}/code-of-${name}`;
    if (name === 'clara' || name === 'ed')
      await database
        .insertInto('github_collaborators')
        .values({ owner: 'robin', name: 'code-of-robin', login: name, user_id, access: 'read' })
        .execute();
  }

  // Each login was looked at since the last website has come.
  await database.updateTable('website_keys').set({ look_again_at: null }).execute();

  // A skill of the library, which has a newer text for Robin's website than Clara's uses.
  const skill = { id: randomUUID(), workspace_id: studio, version: 2, active: true };
  const saved = { skill_id: skill.id };
  await database.insertInto('skills').values(skill).execute();
  for (const [version, name] of [[1, 'clara'] as const, [2, 'robin'] as const]) {
    const text = `<${name}:library.text>`;
    await database
      .insertInto('skill_versions')
      .values({ ...saved, version, name: 'Tidy up', description: text, instructions: text })
      .execute();
    await database
      .insertInto('site_skills')
      .values({ ...saved, site_id: places[name].ids.websites ?? '', skill_version: version })
      .execute();
  }
});
afterAll(() => cloud.close());

/** By person: the fields of others whose words an answer had, each with the requests that it came by. */
const told: Partial<Record<Name, Record<string, string[]>>> = {};

async function asks(name: Name, row: CloudRequest, input: object, by = nameOf(row)) {
  const answer = await people[name].send(row, input as never);
  for (const [, whose, field = ''] of JSON.stringify(answer).matchAll(/(\w+):(\w+\.\w+)>/g)) {
    if (whose === name) continue;
    const fields = told[name] ?? {};
    told[name] = { ...fields, [field]: [...new Set([...(fields[field] ?? []), by])] };
  }
  return answer;
}
const nameOf = ({ method, path }: CloudRequest) =>
  `${method} ${path.replace('/api/workspaces/{org}/', '')}`;

/** Sends the request in all ways, and answers whether one of them had an answer. */
async function asksInAllWays(name: Name, row: CloudRequest, other: Place): Promise<boolean> {
  let isAnswered = false;
  for (const input of inputsOf(row, { own: places[name], other })) {
    // Some answers have a status of their own.
    const { status } = await asks(name, row, input);
    isAnswered ||= !(status >= 400);
  }
  return isAnswered;
}

/** The computers that could run a website's agents; who is in the team also knows its accounts and its library. */
const MAY_KNOW: Partial<Record<Name, string[]>> = {
  clara: ['runner_devices.name'],
  ed: ['runner_devices.name', 'connector_accounts.label', 'library.text'],
};
const toldBeyond = (name: Name) =>
  Object.entries(told[name] ?? {}).filter(([field]) => !MAY_KNOW[name]?.includes(field));

const GUESTS = ['clara', 'ed', 'stan'] as const;

/** What operations of agents mean by a mere "id". */
const MEANT: readonly [RegExp, string][] = [
  [/^chat/, 'chats'],
  [/^schedule/, 'schedules'],
  [/^skill/, 'skills'],
  [/^hosting|^site/, 'hostings'],
  [/./, 'tasks'],
];

/** What an agent says to have an operation done, with the place's own ids. */
function asked(operation: string, input: z.ZodType, { ids, ...place }: Place, isWhole: boolean) {
  const [, table = ''] = MEANT.find(([named]) => named.test(operation)) ?? [];
  const meant = { ...place, ids: { ...ids, meant: ids[table] } };
  return { ...Object(sampleOf(schemaOf(input), meant, isWhole)), operation, permitted: [] };
}

test.each(GUESTS)(
  'the AI of %s reads nothing of websites that they don’t see, and changes nothing there',
  async (name) => {
    const { ask } = people[name];
    const written = await wordsIn(cloud.database, places.robin);
    const own = places[name];
    const { workspaces: org = '', tasks: task = '', project_runs: runId = '' } = own.ids;
    const tools = Object.entries({ ...PROJECT_OPERATIONS, ...REPEATING_OPERATIONS });
    for (const siteId of [own.ids.websites ?? '', null]) {
      const { id: chat } = await ask(chatRequests.create, { org, body: { title: 'Work', siteId } });
      const incidentId = await say(people[name], { org, chat });
      const from = { sourceChatId: chat, incidentId };
      for (const [place, isWhole] of [
        [own, false],
        [own, true],
        [places.robin, true],
      ] as const) {
        for (const [operation, { input }] of tools) {
          const body = { ...asked(operation, input, place, isWhole), incidentId };
          await asks(name, actionRequests.useTool, { org, chat, body }, operation);
        }
        for (const [operation, { input }] of Object.entries(APP_OPERATIONS)) {
          const sent = { data: {}, ...asked(operation, input, place, isWhole) };
          const body = { ...sent, ...from, requestId: randomUUID() };
          await asks(name, appOperationRequests.run, { org, body }, operation);
        }
      }
    }
    for (const { name: tool, inputSchema } of readToolDefinitions()) {
      const given = sampleOf(inputSchema, own, true);
      const body = { attempt: own.ids.task_attempts, runId, name: tool, arguments: given };
      await asks(name, attemptRequests.useReadTool, { org, task, body }, tool);
    }
    expect(toldBeyond(name)).toEqual([]);
    expect(await wordsIn(cloud.database, places.robin)).toEqual(written);
  },
  300_000,
);

/** They need another outside service, or code that is a website’s. */
const UNANSWERED = [
  'GET connectors/hotjar/tools',
  'GET connectors/authorizations/{attempt}',
  'GET sites/{site}/workflow/setup/runtime',
  'GET sites/{site}/repository/tree',
  'GET sites/{site}/repository/seed-state',
];
const ORDER = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];

/** It only tells the replies of one conversation apart. */
const TIED_ANYWAY = ['project_runs.incident_id'];

/**
 * Sends all requests with somebody’s own things and one of Robin’s among them. What they name for their own website, say,
 * colleagues’ apps and the service use later, with rights that they lack.
 */
async function tiedToRobins() {
  const { workspaces: _, ...ids } = places.robin.ids;
  const robins = { ...places.robin, ids: { ...ids, repository: 'code-of-robin' } };
  const before = await namingOf(cloud.database, robins);
  const ends = ({ method, path }: CloudRequest) =>
    method === 'DELETE' || path.endsWith('/disconnect');
  for (const [row] of ROUTES.filter(([one]) => !ends(one)))
    for (const name of GUESTS)
      for (const input of inputsWithOne(row, { own: places[name], other: places.robin }))
        await asks(name, row, input);
  const after = await namingOf(cloud.database, robins);
  return [...after.keys()].filter((column) => after.get(column) !== before.get(column));
}

test('no request tells somebody what others have written for websites that they don’t see, changes it or makes it theirs', async () => {
  const { robin, clara } = places;
  const written = await wordsIn(cloud.database, robin);
  expect(await tiedToRobins()).toEqual(TIED_ANYWAY);
  const unanswered: string[] = [];
  const rows = ROUTES.map(([row]) => row).toSorted(
    (a, b) => ORDER.indexOf(a.method) - ORDER.indexOf(b.method),
  );
  for (const row of rows) {
    const isRead = row.method === 'GET';
    if (isRead) await asksInAllWays('robin', row, clara);
    let isAnswered = false;
    for (const name of GUESTS) isAnswered = (await asksInAllWays(name, row, robin)) || isAnswered;
    if (isRead && !isAnswered) unanswered.push(nameOf(row));
  }
  expect(GUESTS.flatMap(toldBeyond)).toEqual([]);
  expect(await wordsIn(cloud.database, robin)).toEqual(written);
  expect(unanswered).toEqual(UNANSWERED);
  // Whoever sees them all is told plenty.
  expect(Object.keys(told.robin ?? {}).length).toBeGreaterThan(60);
});
