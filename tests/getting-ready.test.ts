import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, placeExampleRepositories } from '../cloud/seed/index.ts';
import { anyReply, type Caller, signInCookie } from '../cloud/test-cloud.ts';
import { chatRequests, studyRequests, websiteAccessRequests } from '../shared/cloud/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startApp, startedOnce } from './support/app.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const { folder } = placeAiTools();
const selection = { provider: 'claude-code', model: 'sonnet' } as const;
/** Restores what the person's AI brings to this computer. */
const localApp = join(mkdtempSync(join(tmpdir(), 'local-')), 'Local.app');
execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);

const environment = {
  ...startedOnce,
  TRELLANE_AI_TOOLS: folder,
  TRELLANE_LOCAL_APP: localApp,
  TRELLANE_SANDBOX_LAUNCHER: resolve('stand-ins/sandbox/launcher.pl'),
};

let started: Awaited<ReturnType<typeof startSignedIn>>;
let example: Awaited<ReturnType<typeof serveExampleWebsites>>;
let person: Caller;
let org: string;
const siteIds = new Map<string, string>();
beforeAll(async () => {
  if (!hasSshServer) return;
  started = await startSignedIn(environment);
  const { cloud, app } = started;
  await placeExampleRepositories(cloud);
  example = await serveExampleWebsites(cloud);
  await connectAiTool(app.page, 'Claude');
  await app.page.evaluate(() =>
    (window as never as Bridge).trellane.deviceSettings({ autoPermissions: true }),
  );
  person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  for (const { id, name, workspace_id } of await cloud.database
    .selectFrom('websites')
    .selectAll()
    .execute()) {
    siteIds.set(name, id);
    org = workspace_id;
  }
});
afterAll(async () => {
  await started?.app.stop();
  await started?.cloud.close();
  await example?.close();
});

interface Bridge {
  trellane: {
    run(input: object): Promise<unknown>;
    deviceSettings(settings: object): Promise<unknown>;
  };
}

/** Writes to an agent, in General or in a website's own conversation. */
async function say(content: string, siteId: string | null) {
  const chat = await person.ask(chatRequests.create, { org, body: { title: 'Get ready', siteId } });
  const messageId = randomUUID();
  await person.ask(chatRequests.saveMessage, {
    org,
    chat: chat.id,
    body: { id: messageId, role: 'user', content, images: [], provider: null, status: 'complete' },
  });
  const run = { runId: randomUUID(), orgId: org, chatId: chat.id, messageId, selection };
  await started.app.page.evaluate((input) => (window as never as Bridge).trellane.run(input), run);
  return chat.id;
}

const tool = (name: string, args: object) => `#tool trellane_${name} ${JSON.stringify(args)}`;

/** How many replies each conversation of a website has, by its title. */
async function repliesOf(siteId: string) {
  const rows = await started.cloud.database
    .selectFrom('messages')
    .innerJoin('chats', 'chats.id', 'chat_id')
    .select(['title', 'role'])
    .where('site_id', '=', siteId)
    .where('role', '=', 'assistant')
    .execute();
  return Object.fromEntries(
    [...new Set(rows.map(({ title }) => title))].map((title) => [
      title,
      rows.filter((row) => row.title === title).length,
    ]),
  );
}

test.skipIf(!hasSshServer).each([
  {
    where: 'General',
    name: 'Orchard Lane',
    isGeneral: true,
  },
  {
    where: 'the website’s own conversation',
    name: 'North Trail Outfitters',
    isGeneral: false,
  },
])(
  'an agent in $where asks for all steps at once, and each takes its one turn',
  async ({ name, isGeneral }) => {
    const siteId = siteIds.get(name) ?? '';
    const website = { workspaceId: org, siteId };
    const target = { mode: 'production', stagingSiteId: null, instructions: '' };
    const workflow = { operationId: randomUUID(), revision: 0, target };
    const chat = await say(
      [
        tool('onboarding', { ...website, operation: 'workflow-start', ...workflow }),
        tool('onboarding', { ...website, operation: 'clone-start' }),
        tool('study_start', website),
        '#think 3',
      ].join('\n'),
      isGeneral ? null : siteId,
    );
    // General belongs to no hosting.
    if (isGeneral)
      await started.app.page.getByRole('button', { name: 'Allow', exact: true }).click();
    const said = async () => {
      const { messages } = await person.ask(chatRequests.messages, { org, chat });
      return messages.map(({ content }) => content);
    };
    await expect.poll(async () => (await said()).length, { timeout: 400_000 }).toBe(4);
    const [, answer, news] = await said();
    expect(answer).not.toMatch(/refused|"error"/);
    expect(news).toBe(
      [
        `${name}: the workflow is in force.`,
        `${name}: the copy on this computer is complete and proven.`,
        `${name}: the Study is complete.`,
        'Go on with the next step, if there is one.',
      ].join('\n'),
    );
    expect(await repliesOf(siteId)).toMatchObject({
      'Set up website workflow': 1,
      'Clone website to this laptop': 1,
      // Its checks of the live website belong to a reply of their own.
      'Study website': 2,
    });
    const { coverage } = await person.ask(studyRequests.progress, { org, site: siteId });
    expect(coverage?.phase).toBe('complete');
  },
  500_000,
);

test.skipIf(!hasSshServer)(
  'a workflow takes effect by itself once a colleague has ended their work, and costs one turn',
  async () => {
    const siteId = siteIds.get('Pinewood Dental') ?? '';
    const { cloud } = started;
    const june = await cloud.person('june@studio.example');
    await cloud.database
      .insertInto('members')
      .values({ workspace_id: org, user_id: june.user.id, role: 'admin' })
      .execute();
    const body = { title: 'Opening hours', siteId };
    const { id: chat } = await june.ask(chatRequests.create, { org, body });
    const access = await june.ask(websiteAccessRequests.open, { org, chat, body: anyReply() });

    const target = { mode: 'production', stagingSiteId: null, instructions: '' };
    const workflow = { operationId: randomUUID(), revision: 0, target };
    const website = { workspaceId: org, siteId };
    await say(tool('onboarding', { ...website, operation: 'workflow-start', ...workflow }), siteId);
    const setup = () =>
      cloud.database
        .selectFrom('workflow_setups')
        .select(['state', 'assessment'])
        .where('site_id', '=', siteId)
        .executeTakeFirst();
    await expect.poll(async () => (await setup())?.assessment, { timeout: 100_000 }).toBeTruthy();
    expect((await setup())?.state).toBe('preparing');
    await june.ask(websiteAccessRequests.end, { org, run: access.id });
    await expect.poll(async () => (await setup())?.state).toBe('active');
    await expect.poll(async () => (await repliesOf(siteId))['Set up website workflow']).toBe(1);
  },
  300_000,
);

test.skipIf(!hasSshServer)(
  'an agent gets a website’s files again where their folder was deleted',
  async () => {
    const siteId = siteIds.get('Harbor Bakery') ?? '';
    const checkout = tool('github', { operation: 'checkout', workspaceId: org, siteId });
    for (const _ of ['first', 'again']) {
      const chat = await say(checkout, siteId);
      const answer = async () =>
        (await person.ask(chatRequests.messages, { org, chat })).messages[1]?.content;
      await expect.poll(answer).toContain('"bound":true');
      const [, path = ''] = /"path":"([^"]+)"/.exec((await answer()) ?? '') ?? [];
      rmSync(path, { recursive: true });
    }
  },
  300_000,
);

test.skipIf(!hasSshServer)(
  'what the end of the app cuts off goes on by itself, and its conversation is told once',
  async () => {
    const siteId = siteIds.get('Harbor Bakery') ?? '';
    const website = { workspaceId: org, siteId };
    const steps = [
      tool('onboarding', { ...website, operation: 'clone-start' }),
      tool('study_start', website),
    ];
    const chat = await say(steps.join('\n'), null);
    const { page, profile } = started.app;
    await page.getByRole('button', { name: 'Allow', exact: true }).click();
    const begun = async (title: string) => {
      const rows = await started.cloud.database
        .selectFrom('messages')
        .innerJoin('chats', 'chats.id', 'chat_id')
        .select('messages.id')
        .where('site_id', '=', siteId)
        .where('title', '=', title)
        .where('role', '=', 'user')
        .execute();
      return rows.length;
    };
    const copy = 'Clone website to this laptop';
    for (const { work, times, end } of [
      { work: copy, times: 1, end: 'kill' },
      { work: copy, times: 2, end: 'stop' },
      { work: 'Study website', times: 1, end: 'kill' },
    ] as const) {
      await expect.poll(() => begun(work), { timeout: 200_000 }).toBe(times);
      await started.app[end]();
      const { origin } = started.cloud;
      started.app = await startApp({ apiOrigin: origin, profile, environment });
    }
    const news = async () => {
      const { messages } = await person.ask(chatRequests.messages, { org, chat });
      return messages.slice(2).map(({ content }) => content);
    };
    await expect.poll(async () => (await news()).length, { timeout: 300_000 }).toBe(2);
    expect((await news())[0]).toMatch(/copy on this computer .* proven\.\n.*Study is complete/);
  },
  900_000,
);
