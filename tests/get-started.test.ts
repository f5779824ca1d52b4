/*
 * Walks through the pages of Get started in a window, with functions on `window.trellane` replaced
 * so that a slow tool, a running Study, a blocked copy or a failed setup can be brought about at
 * will. The tests share one example cloud, where setup gives a website its delivery route and a
 * chat. The replacements are init scripts, which run at each load of the page, so a script added
 * after opening takes effect with the reload that follows it. Window widths matter, as the form of
 * the setup chats depends on them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  EXAMPLE_ACCOUNT,
  placeExampleRepositories,
  placeHandedOverWebsite,
} from '../cloud/seed/index.ts';
import { PASSWORD, signInCookie } from '../cloud/test-cloud.ts';
import { chatRequests, hostingRequests } from '../shared/cloud/index.ts';
import { type Example, startExample } from './support/window.ts';

let example: Example;
let chatId: string;
/** Its changes go live directly, so that only its Study is left to do. */
const target = { mode: 'production', stagingSiteId: null, instructions: '' } as const;

beforeAll(async () => {
  example = await startExample();
  const { cloud } = example;
  await placeExampleRepositories(cloud);
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  // The same values serve the insert and the update, so the website ends up with this route
  // whether or not it had settings before.
  const route = { delivery: JSON.stringify(target), delivery_revision: 1 };
  await cloud.database
    .insertInto('workflow_settings')
    .values({ site_id: site.id, ...route })
    .onConflict((known) => known.column('site_id').doUpdateSet(route))
    .execute();
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const body = { title: 'What there is', siteId: site.id };
  chatId = (await person.ask(chatRequests.create, { org: site.workspace_id, body })).id;
});
afterAll(() => example?.close());

interface Faked {
  trellane: Record<string, () => Promise<object | object[]>>;
  /** What the AI tool says of itself, after a while. */
  aiTool: { connected: boolean; isSlow: boolean };
}

/** A window at the last step, on a computer that keeps no copies. */
async function atStudy(width: number) {
  const { page } = await example.open({ size: { width, height: 800 } });
  // Installed before the reload, so that the page's timers run on a clock that a test can move
  // forward.
  await page.clock.install();
  await page.addInitScript(
    ({ chatId, target }) => {
      const faked = window as never as Faked;
      const { trellane } = faked;
      // The real functions are taken out before the replacements get the same names. A replacement
      // that looked them up later would call itself.
      const { thisComputer, providers } = trellane;
      // `aiTool` is made anew at each load, while localStorage outlasts a reload. That is how a
      // test can have the tool slow from the very start of the next load.
      faked.aiTool = { connected: true, isSlow: localStorage.getItem('slow') !== null };
      const setup = { id: chatId, revision: 1, state: 'active', owned: true, chatId: null, target };
      let study: object | null = null;
      Object.assign(trellane, {
        thisComputer: async () => ({ ...(await thisComputer?.()), keepsCopies: false }),
        workflowSetup: async () => ({ setup, running: false, recommendation: null }),
        async providers() {
          // `faked.aiTool` is read again at each frame, so putting another object in its place
          // from outside ends the wait.
          while (faked.aiTool.isSlow) await new Promise(requestAnimationFrame);
          const { connected } = faked.aiTool;
          const tools = (await providers?.()) ?? [];
          return (tools as object[]).map((tool) => ({ ...tool, connected }));
        },
      });
      // Until start is called, status answers null. As `study` lives in the page, a reload forgets
      // a Study that was begun.
      Object.assign(window, {
        trellaneStudy: {
          start: async () => (study = { chatId, title: 'What there is', running: true }),
          status: async () => study,
        },
      });
    },
    { chatId, target },
  );
  await page.reload();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await press('Harbor Bakery');
  await press('Get started');
  for (const step of ['Set up a website', 'Continue', 'Continue', 'Continue']) await press(step);
  const heading = page.getByRole('heading', { name: 'Learn how your website works' });
  await heading.waitFor();
  return { page, press, heading };
}

test('a Study that begins in a narrow window leaves its page to read, and its chat can be folded', async () => {
  const { page, press } = await atStudy(1100);
  const chats = page.getByRole('region', { name: 'Setup chats' });
  // Undefined while the region is not shown, which fails a comparison instead of passing for a
  // small height.
  const height = async () => (await chats.boundingBox())?.height;
  await press('Study website');
  await chats.getByRole('button', { name: 'Study' }).waitFor();
  await page.getByRole('button', { name: 'Stop study' }).waitFor();
  // In this test a height below 160 stands for folded chats and one above 300 for an open one. The
  // Study's buttons are awaited first, since the chats would be low before it begins anyway.
  expect(await height()).toBeLessThan(160);
  expect(await chats.locator(':focus').count()).toBe(0);

  await press('Open Study chat');
  // Polled, because the height may change some time after the press.
  await expect.poll(height).toBeGreaterThan(300);
  await chats.getByRole('button', { name: 'Study' }).click();
  await expect.poll(height).toBeLessThan(160);

  // At this width the chats are a complementary panel beside the page, no longer a region as at
  // 1100. Here the message field, shown or hidden, tells whether the chat is folded, not the
  // height.
  await page.setViewportSize({ width: 1400, height: 800 });
  await press('Open Study chat');
  const panel = page.getByRole('complementary', { name: 'Setup chats' });
  const message = panel.getByLabel('Message Trellane');
  await message.waitFor();
  await panel.getByRole('button', { name: 'Study' }).click();
  await message.waitFor({ state: 'hidden' });

  // What is opened above the page shows a conversation, also one that was folded beside it.
  await page.setViewportSize({ width: 1100, height: 800 });
  await press('Toggle setup chats');
  await chats.getByLabel('Message Trellane').waitFor();
});

test('Get started keeps its step while an AI tool is slow to start, and where it has to be connected anew', async () => {
  const { page, heading } = await atStudy(1240);
  // The step was first reached with a quick tool. The flag has no effect until the reload, which
  // then has to find the same step again.
  await page.evaluate(() => localStorage.setItem('slow', ''));
  await page.reload();
  await page.getByText('Checking saved connections…').waitFor();
  // Moves the page's clock on by nine seconds without waiting for them. The tool still has not
  // answered, and the step has to come back instead of the one for connecting accounts.
  await page.clock.fastForward(9000);
  await heading.waitFor();
  expect(await page.getByText(/Connect your/).count()).toBe(0);

  const tellTool = (aiTool: Faked['aiTool']) =>
    page.evaluate((said) => Object.assign(window, { aiTool: said }), aiTool);
  // Ends the slow wait and takes the connection away in one go.
  await tellTool({ connected: false, isSlow: false });
  const accounts = page.getByRole('heading', { name: 'Connect your accounts' });
  await accounts.waitFor();
  // Told before the button is pressed, so that what the page asks after the press is answered with
  // a connected tool.
  await tellTool({ connected: true, isSlow: false });
  await page.getByRole('group', { name: 'Claude' }).getByRole('button').click();
  await heading.waitFor();
});

test('whoever helps with a website that was handed over is led to the first chat, by as many steps as are theirs', async () => {
  const { database } = example.cloud;
  await placeHandedOverWebsite(example.cloud, PASSWORD);
  const { id: site_id, ...place } = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery shop')
    .executeTakeFirstOrThrow();
  const { id: user_id } = await database
    .selectFrom('users')
    .select('id')
    .where('email', '=', EXAMPLE_ACCOUNT)
    .executeTakeFirstOrThrow();
  const member = { workspace_id: place.workspace_id, user_id };
  const { page } = await example.open({
    prepare: (page) =>
      page.addInitScript(() => {
        const { trellane } = window as never as Faked;
        // As part of an init script this also holds after the reloads in beginAs, until the
        // running page gets another function below.
        trellane.siteClone = () => Promise.reject(new Error('The copy can’t be read.'));
      }),
  });
  await page.clock.install();
  /** Begins as somebody with this role, to whom the website alone is shared, or all of its hosting. */
  async function beginAs(role: 'editor' | 'reviewer', shared: object) {
    // Earlier grants go first. Otherwise the hosting shared with the reviewer would still be
    // shared when the editor is to have the website alone.
    await database.deleteFrom('resource_grants').where('user_id', '=', user_id).execute();
    await database
      .insertInto('members')
      .values({ ...member, role })
      .onConflict((known) => known.columns(['workspace_id', 'user_id']).doUpdateSet({ role }))
      .execute();
    await database
      .insertInto('resource_grants')
      .values({ ...member, ...shared, access: 'operate' })
      .execute();
    // Loads the page again, so that it starts out with the changed role and grant.
    await page.reload();
  }
  const { hosting_id } = place;
  await beginAs('reviewer', { hosting_id });
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: /Harbor Bakery/ }).click();
  await page.getByRole('button', { name: 'Get started' }).click();
  const chat = page.getByRole('button', { name: 'Start a new chat' });
  const setup = page.locator('[aria-current=page]', { hasText: 'Website setup' });
  const copy = page.getByRole('heading', { name: 'Download website to this computer' });
  await setup.waitFor();
  await chat.waitFor();
  // isVisible answers at once, and would say false of a page that is still loading, so the two
  // waits above have to come first. The reviewer has the hosting but not the role, and the editor
  // below has the role but the website alone. Both together bring the step for the copy.
  expect(await copy.isVisible()).toBe(false);
  await beginAs('editor', { site_id });
  await setup.waitFor();
  await chat.waitFor();
  expect(await copy.isVisible()).toBe(false);

  // What keeps a copy from being looked at may last, and is said where the copy is made.
  await beginAs('editor', { hosting_id });
  await copy.waitFor();
  await page.getByText('The copy can’t be read.').waitFor();
  const problem = 'This website has no access.';
  // Swaps the function in the running page, without a reload, so the page has to look again by
  // itself to find the new problem.
  await page.evaluate((message) => {
    const track = { state: 'pending', receivedBytes: 0, expectedBytes: null };
    const { trellane } = window as never as Faked;
    trellane.siteClone = async () => ({
      operationId: null,
      ready: false,
      state: 'blocked',
      problem: { category: 'hosting-access', message },
      website: { url: '', environment: 'production' },
      files: track,
      database: track,
      links: [],
      gaps: [],
    });
  }, problem);
  // Five seconds on the page's clock are enough for that next look.
  await page.clock.fastForward(5000);
  await page.getByText(problem).waitFor();
  await page.getByRole('button', { name: 'Try again' }).waitFor();
});

test('a setup that has ended without its route says what is missing, and leads to its folded chat', async () => {
  const { page } = await example.open({ size: { width: 1000, height: 700 } });
  await page.addInitScript(
    ({ chatId, target }) => {
      const { trellane } = window as never as Faked;
      const seen = (status: string, observation: string) => ({ status, observation });
      const missing = seen('fail', 'The backup is not a complete WordPress tree.');
      // The same failure is listed twice on purpose of the check below: waitFor on a locator
      // throws where two elements match, so the alert has to show the sentence once.
      const criteria = [seen('pass', 'It answers.'), missing, missing];
      const setup = {
        ...{ id: chatId, revision: 1, state: 'attention', owned: true, chatId, target },
        assessment: { outcome: 'needs_user', criteria },
      };
      trellane.workflowSetup = async () => ({ setup, running: false });
    },
    { chatId, target },
  );
  await page.reload();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await press('Harbor Bakery');
  await press('Get started');
  // One Continue fewer than on the way to the Study, as this test stays at the step before it.
  for (const step of ['Set up a website', 'Continue', 'Continue']) await press(step);
  await page.getByText('Not ready yet: Direct to production.').waitFor();
  await page.getByRole('alert').getByText('The backup is not a complete WordPress tree.').waitFor();
  await press('Open setup chat');
  await page.getByRole('region', { name: 'Setup chats' }).getByLabel('Message Trellane').waitFor();
});

test('a server that has to be chosen is in view where its connection goes on below the window’s edge', async () => {
  const { cloud } = example;
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const { workspace_id: org } = await cloud.database
    .selectFrom('websites')
    .select('workspace_id')
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const body = { name: 'Agency', provider: 'siteground' } as const;
  const { id: hostingId } = await person.ask(hostingRequests.create, { org, body });
  const { page } = await example.open({ size: { width: 1000, height: 700 } });
  await page.addInitScript(
    (place) => {
      const { trellane } = window as never as Faked;
      trellane.registration = async () => ({ ready: true });
      // The connection waits at step 4, with the steps 0 to 3 completed, until one of four servers
      // is chosen. The last of them is the one measured below.
      trellane.hostingConnector = async () => ({
        ...{ ...place, runId: place.hostingId, purpose: 'hosting', status: 'waiting' },
        ...{ step: 4, completed: [0, 1, 2, 3], message: '', browserWaiting: false },
        choices: ['one.example', 'two.example', 'three.example', 'four.example'],
      });
    },
    { orgId: org, hostingId },
  );
  await page.reload();
  await page.getByRole('button', { name: 'Get started' }).click();
  await page.getByRole('button', { name: 'Set up a website' }).click();
  await page.getByLabel('Hosting account').click();
  await page.getByRole('option', { name: 'Agency' }).click();
  const footer = page.getByRole('button', { name: 'Back', exact: true });
  const last = page.getByRole('button', { name: 'four.example' });
  await last.waitFor();
  // The lower edge of the last choice has to lie above the Back button. A choice at 560 that is 40
  // high ends at 600, which passes with Back at 640 and fails with Back at 590. A Back button
  // without a box counts as 0 and fails too.
  const [end, edge] = await Promise.all([last.boundingBox(), footer.boundingBox()]);
  expect((end?.y ?? 0) + (end?.height ?? 0)).toBeLessThan(edge?.y ?? 0);
});
