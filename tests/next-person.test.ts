import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { signInCookie } from '../cloud/test-cloud.ts';
import { SIGN_IN_PATHS } from '../shared/cloud/index.ts';
import { SCHEME } from '../shared/product.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { launchBrowser } from './support/launch-browser.ts';
import { connectAiTool, signInLink, startSignedIn } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';

// Two people use one computer, each with an account of their own.
let started: Awaited<ReturnType<typeof startSignedIn>>;
/** The path whose requests fail at this moment. */
let broken = '';
/** Messages are saved only after this. */
let held: Promise<void> | undefined;
beforeAll(async () => {
  started = await startSignedIn(
    { TRELLANE_AI_TOOLS: placeAiTools().folder },
    {
      fault(method, path) {
        if (path === broken) return { kind: 'status', status: 503 };
        const isMessage = method === 'POST' && path.endsWith('/messages');
        return isMessage && held ? { kind: 'held', until: held } : undefined;
      },
    },
  );
  await started.cloud.person('june@example.com');
  await connectAiTool(started.app.page, 'Claude');
});
afterAll(() => started?.stop());

const { say, savedReply, conversation } = talkIn(() => started);

/** They follow a link of the browser that leads into the app. */
async function signsIn(email: string) {
  const { app, cloud } = started;
  const before = app.opened().length;
  await app.openLink(`${SCHEME}:/onboarding#intent=${randomUUID()}`);
  while (app.opened().length === before) await pause(50);
  await app.openLink(await signInLink(cloud.origin, app.opened().at(-1) ?? '', email));
}

/** Whether the AI works in automatic mode, by what is chosen here. */
const isAutomatic = (autoPermissions?: boolean) =>
  started.app.page.evaluate(
    async (change) => (await window.trellane?.deviceSettings(change))?.autoPermissions,
    autoPermissions === undefined ? undefined : { autoPermissions },
  );

test('the next person at a computer neither sees nor answers what was asked of the one before', async () => {
  const { page } = started.app;
  const order = '#permission touch secret';
  await isAutomatic(false);
  await say(order);
  const allow = page.getByRole('button', { name: 'Allow', exact: true });
  await allow.waitFor();

  await signsIn('june@example.com');
  const question = page.getByText('Sign out and stop what runs here?');
  await question.waitFor();
  await page.getByText('Somebody is signing in here with another account.').waitFor();
  await page.getByRole('button', { name: 'Stay signed in' }).click();
  await question.waitFor({ state: 'detached' });
  expect(await allow.isVisible()).toBe(true);

  await signsIn('june@example.com');
  await page.getByRole('button', { name: 'Sign out', exact: true }).click();
  await page.getByRole('button', { name: 'Create workspace' }).waitFor();
  expect(await allow.count()).toBe(0);
  expect(await savedReply(order)).toMatchObject({ status: 'canceled' });
  await isAutomatic(true);

  // With nothing at work nobody is asked.
  await signsIn(EXAMPLE_ACCOUNT);
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).waitFor();
});

test('whose session has run out finds their reply at work when they return, and nobody else ends it unasked', async () => {
  const { app, cloud } = started;
  const { page } = app;
  const order = '#permission touch secret\n#say Done.';
  await say(order);
  const allow = page.getByRole('button', { name: 'Allow', exact: true });
  await allow.waitFor();
  await cloud.database.deleteFrom('sessions').execute();
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  expect(await allow.count()).toBe(0);
  // It goes on as they have chosen.
  expect(await isAutomatic()).toBe(false);

  await signsIn('june@example.com');
  await page.getByRole('button', { name: 'Stay signed in' }).click();
  await signsIn(EXAMPLE_ACCOUNT);
  await allow.click();
  expect(await savedReply(order)).toMatchObject({ status: 'complete' });

  // With nothing at work, another person is let in at once.
  await cloud.database.deleteFrom('sessions').execute();
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await signsIn('june@example.com');
  await page.getByRole('button', { name: 'Create workspace' }).waitFor();
});

test('nobody’s words are shown to a colleague who takes over, nor lost by that, also where the service stumbles', async () => {
  const { app, cloud } = started;
  const { page } = app;
  await signsIn(EXAMPLE_ACCOUNT);
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
  const colleague = cloud.database
    .selectFrom('websites')
    .innerJoin('users', (join) => join.on('email', '=', 'june@example.com'))
    .select(['workspace_id', 'users.id as user_id'])
    .select(({ val }) => val('admin').as('role'))
    .where('websites.name', '=', 'Harbor Bakery');
  await cloud.database
    .insertInto('members')
    .columns(['workspace_id', 'user_id', 'role'])
    .expression(colleague)
    .execute();
  await say('#say Here I am.');
  await page.getByText('Here I am.', { exact: true }).waitFor();
  const field = conversation().getByLabel('Message Trellane');
  await field.fill('Between us');

  broken = SIGN_IN_PATHS.session;
  await signsIn('june@example.com');
  const again = page.getByRole('button', { name: 'Try again' });
  await again.waitFor();
  expect(await page.getByText('Robin Vale').count()).toBe(0);
  broken = '';
  await again.click();
  await page.getByText('june', { exact: true }).first().waitFor();

  await signsIn(EXAMPLE_ACCOUNT);
  await page.getByText('Here I am.', { exact: true }).waitFor();
  await expect.poll(() => field.inputValue()).toBe('Between us');

  // Whoever has made way is gone, also where the other one does not get in.
  broken = SIGN_IN_PATHS.token;
  await signsIn('june@example.com');
  await page.getByText('The sign-in did not finish. Try again.').waitFor();
  await page.getByRole('button', { name: 'OK' }).click();
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  broken = '';
});

test('what somebody still has to say on a slow line is not said by the next person, and comes back to them', async () => {
  const { app, cloud } = started;
  const { page } = app;
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  const talk = page.locator('.task-discussion');
  const field = talk.locator('textarea');
  async function openAction() {
    await press('Actions');
    await press('Remove the plugin Page Cache');
    await field.waitFor();
  }
  await signsIn('june@example.com');
  await page.getByText('june', { exact: true }).first().waitFor();
  await openAction();
  let goOn = () => {};
  held = new Promise((resolve) => {
    goOn = resolve;
  });
  await field.fill('#say First');
  await field.press('Enter');
  await press('Stop response');
  await field.fill('#say Second');
  await field.press('Enter');
  await signsIn(EXAMPLE_ACCOUNT);
  await page.getByText('Robin Vale').first().waitFor();
  goOn();
  held = undefined;
  await pause(5000);
  // Nobody begins where the one before was.
  expect(await talk.count()).toBe(0);
  const said = await cloud.database
    .selectFrom('messages')
    .select('content')
    .where('content', 'in', ['#say First', '#say Second'])
    .execute();
  expect(said).toEqual([]);
  await signsIn('june@example.com');
  await page.getByText('june', { exact: true }).first().waitFor();
  await openAction();
  await expect.poll(() => field.inputValue()).toContain('#say Second');
});

test('a page that somebody has left open in the browser is the next person’s once that one comes to it', async () => {
  const { origin } = started.cloud;
  const browser = await launchBrowser();
  const context = await browser.newContext();
  async function signsInThere(email: string) {
    const [, name = '', value = ''] =
      /^([^=]+)=(.*)$/.exec(await signInCookie(origin, email)) ?? [];
    await context.addCookies([{ name, value, url: origin }]);
  }
  await signsInThere('june@example.com');
  const page = await context.newPage();
  await page.goto(`${origin}/team`);
  await page.getByRole('button', { name: 'Invite a teammate' }).first().click();
  const field = page.getByLabel('Email', { exact: true });
  await field.fill('friend@example.com');
  await signsInThere(EXAMPLE_ACCOUNT);
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  await field.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Invite a teammate' }).first().click();
  await expect.poll(() => field.inputValue()).toBe('');
  await browser.close();
});
