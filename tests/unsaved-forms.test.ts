/*
 * Checks that words typed into a form outlast leaving it and a reload, and that they stay with the
 * form, the tab and the person they belong to. One example serves the whole file, with one app
 * window and one web window that tests share; those that hold requests back or change the account
 * open a window of their own. Two tables of forms feed comesBack, which fills a form, goes
 * elsewhere, returns and reads it again.
 */
import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { websiteAgentRequests, workspaceRequests } from '../shared/cloud/index.ts';
import { type Example, signInWindow, startExample } from './support/window.ts';

let example: Example;
let app: Page;
let web: Page;
beforeAll(async () => {
  example = await startExample();
  ({ page: app } = await example.open());
  ({ page: web } = await example.open({ isWeb: true }));
});
afterAll(() => example?.close());

/**
 * Names just the one function that the test for support messages calls on the app's window.
 */
interface Bridge {
  trellane: { supportDraft: (request: object) => Promise<{ text: string }> };
}
/**
 * Has the shape of an e-mail address, so that the fields for an address take it as well as those
 * for free text.
 */
const WORDS = 'written@example.com';
const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).first().click();

/**
 * One row of the tables below. The way to a form is always address, then open, then button, and
 * the latter two may be absent.
 */
interface Form {
  name: string;
  /** In the app an address of its fragment, on the web a path. */
  address: string;
  /**
   * Runs at every visit, also when the form already holds words, so it must lead there in both
   * cases.
   */
  open?: (page: Page) => Promise<unknown>;
  /** Opens the form, which is open by itself where it holds words. */
  button?: string;
  /**
   * The field's label, matched exactly, which tells it from labels that merely contain these
   * words.
   */
  field: string;
}
const mySkills = async (page: Page) => {
  await page.getByRole('tab', { name: 'My skills' }).click();
  await press(page, 'Create or upload skill');
};
const ofWebsite = (page: Page) => press(page, 'Harbor Bakery');

/**
 * Used in both tables and once more where saving is tested, so a change here reaches three tests.
 */
const skill: Form = { name: 'skill', address: '/library', open: mySkills, field: 'Instructions' };
const contextDocument: Form = {
  name: 'context document',
  address: '/',
  // The website comes first, since the button for a new document is looked for on its page.
  async open(page) {
    await ofWebsite(page);
    await press(page, 'New context document');
  },
  field: 'Content',
};
/**
 * Searches the main part only, because the website's name also stands on a button outside of it.
 * The pattern fixes just the beginning of the name.
 */
async function chooseAgent(page: Page) {
  await press(page, 'Choose a website');
  await page
    .getByRole('main')
    .getByRole('button', { name: /^Harbor Bakery/ })
    .click();
}
/**
 * Forms reached in the app, where the address goes behind the # of the one page.
 */
const inApp: Form[] = [
  skill,
  contextDocument,
  {
    name: 'workspace',
    address: '/',
    async open(page) {
      await press(page, 'Choose workspace');
      await page.getByRole('menuitem', { name: 'Create workspace' }).click();
    },
    field: 'Workspace name',
  },
  {
    name: 'teammate',
    address: '/team',
    open: (page) => press(page, 'Invite a teammate'),
    field: 'Email',
  },
  {
    name: 'hosting',
    address: '/hostings',
    open: (page) => press(page, 'Add hosting'),
    field: 'Hosting name',
  },
  {
    name: 'name of a hosting',
    address: '/hostings',
    button: 'Rename Studio server',
    field: 'Hosting name',
  },
  {
    name: 'version of an Action',
    address: '/actions',
    async open(page) {
      await press(page, 'Remove the plugin Page Cache');
      await press(page, 'Edit details');
    },
    field: 'Risks',
  },
  {
    name: 'instruction for an agent',
    address: '/agents',
    open: chooseAgent,
    field: 'Additional website instructions (optional)',
  },
  {
    name: 'branch for publishing',
    address: '/website-settings?section=publishing',
    button: 'Advanced settings',
    field: 'Staging branch',
  },
];
/**
 * The same kind of rows for the web, where the address is a path of its own. The skill form is the
 * same object in both tables.
 */
const onWeb: Form[] = [
  { name: 'message to support', address: '/contact', field: 'Message' },
  {
    name: 'teammate',
    address: '/team',
    open: (page) => press(page, 'Invite a teammate'),
    field: 'Email',
  },
  {
    name: 'hosting',
    address: '/hostings',
    open: (page) => press(page, 'Add hosting'),
    field: 'Hosting name',
  },
  skill,
];

async function comesBack(
  page: Page,
  { address, open, button, field }: Form,
  addressOf: (path: string) => string,
) {
  // A locator looks the field up at each use, so this one still works after the page was reloaded.
  const shown = page.getByLabel(field, { exact: true });
  const visit = async (path: string) => {
    // In the app two addresses differ only behind the #, and going from one to the other loads
    // nothing. The reload makes sure that the words cannot come from the page's memory.
    await page.goto(addressOf(path));
    await page.reload();
  };
  async function begin() {
    await visit(address);
    await open?.(page);
    if (!button) return;
    const opener = page.getByRole('button', { name: button, exact: true });
    // Waits for whichever comes first, the button or the field, as isVisible below answers at once
    // and would report a field that is still on its way as missing.
    await opener.or(shown).first().waitFor();
    // The form opens by itself once it holds words; pressing the button then could close it again.
    if (!(await shown.isVisible())) await opener.click();
  }
  await begin();
  await shown.fill(WORDS);
  // A point near the left edge, beside the form. Such a click must neither close it nor empty it.
  await page.mouse.click(3, 400);
  expect(await shown.inputValue()).toBe(WORDS);
  // Goes to another page in between, so the form has really been left before it is opened a second
  // time.
  await visit('/settings');
  await begin();
  // Polled, because the field may appear a moment before its words are put back.
  await expect.poll(() => shown.inputValue()).toBe(WORDS);
}

test.each(inApp)(
  'in the app, a new $name is there again after a click beside it and a reload',
  (form) => comesBack(app, form, (path) => `${example.cloud.origin}/#${path}`),
);

test.each(onWeb)(
  'on the web, a new $name is there again after a click beside it and a reload',
  (form) => comesBack(web, form, (path) => `${example.cloud.origin}${path}`),
);

test.each([
  { ...skill, save: 'Save skill version' },
  { ...contextDocument, save: 'Save document' },
])('a $name takes no words while it is being saved', async ({ address, open, field, save }) => {
  const { page } = await example.open();
  await page.goto(`${example.cloud.origin}/#${address}`);
  await open?.(page);
  const shown = page.getByLabel(field, { exact: true });
  await shown.fill(WORDS);
  const name = page.getByLabel('Name', { exact: true });
  // Only the form that shows a field for a name gets one, so the same steps serve both rows.
  if (await name.isVisible()) await name.fill('Look after forms');
  let goOn = () => {};
  // The function given to a promise runs at once, so goOn is already the real one when the next
  // line is reached. The empty function before it only gives the variable a value.
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  await page.route('**/api/workspaces/**', async (route) => {
    // Holds back what is sent with POST and lets the rest through, so the page can go on reading
    // while its save hangs.
    if (route.request().method() === 'POST') await held;
    await route.continue();
  });
  await press(page, save);
  // Saving cannot have finished here, as the request is still held; the field is locked for
  // exactly that time and goes away after it.
  await expect.poll(() => shown.isDisabled()).toBe(true);
  goOn();
  await shown.waitFor({ state: 'detached' });
  await page.close();
});

// The answer to the first message arrives only after its form was left. It must still clear what
// was kept, so that the next message starts empty and under an id of its own.
test('a message to support that arrives once its form was left leaves room for the next one', async () => {
  const { page } = await example.open();
  const visit = (path: string) => page.goto(`${example.cloud.origin}/#${path}`);
  const message = page.getByLabel('Message', { exact: true });
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  await page.route('**/api/support', async (route) => {
    await held;
    await route.continue();
  });
  await visit('/contact');
  await message.fill(WORDS);
  await press(page, 'Send message');
  // Shows that sending has begun; leaving sooner could mean that there is no request under way.
  await page.getByRole('button', { name: 'Sending…' }).waitFor();
  await visit('/settings');
  // The form must be gone before the request is let through, or the answer would still find it
  // open and the case would not be tested.
  await message.waitFor({ state: 'detached' });
  goOn();
  /** What the app keeps of the form, or keeps of it now. */
  const kept = (part: 'words' | 'files', text?: string) =>
    page.evaluate(
      async (request) => {
        // The page's own type knows nothing of this function, hence the cast by way of never.
        const { trellane } = window as never as Bridge;
        return (await trellane.supportDraft(request)).text;
      },
      { part, text },
    );
  await expect.poll(() => kept('files')).toBe('');
  await visit('/contact');
  await message.fill('And another one');

  // A form that was left with nothing but its message's id: by that the service would take the next one for the same.
  await visit('/settings');
  await message.waitFor({ state: 'detached' });
  // Planted as what an earlier form left behind: no words and no attachments, just this id.
  const requestId = randomUUID();
  await kept('words', '');
  await kept('files', JSON.stringify({ attachments: [], requestId, onto: {} }));
  await visit('/contact');
  await message.fill('A third one');
  // Starts listening before the press, since a request that is already out would be missed. The
  // route above lets it pass at once, as held was resolved long ago.
  const sent = page.waitForRequest('**/api/support');
  await press(page, 'Send message');
  expect((await sent).postDataJSON().requestId).not.toBe(requestId);
  await page.close();
});

// Two people work on one agent's settings: the window changes the plugins while the editor saves
// instructions. Saving in the window must keep both, without undoing what the editor wrote.
test('what an editor writes while an agent’s form is open goes along with it', async () => {
  const { cloud } = example;
  const { id: site, workspace_id: org } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const ed = await cloud.editorOf({ org, site }, 'ed@example.org');
  // Starts without saved settings, so revision 0 is right for the editor's save, and the first row
  // read below is the one meant.
  await cloud.database.deleteFrom('site_agents').execute();

  const { page } = await example.open();
  await page.goto(`${cloud.origin}/#/agents`);
  await chooseAgent(page);
  const shown = page.getByLabel('Additional website instructions (optional)', { exact: true });
  // Typed before the editor saves, so the form already holds a change when the news arrives.
  await page.getByLabel('Excluded plugin slugs (comma separated)').fill('shop');
  const words = 'Mind the sale';
  await ed.ask(websiteAgentRequests.save, {
    ...{ org, site, agent: 'agent-update-wordpress' },
    body: { revision: 0, connected: true, parameters: {}, additionalContext: words },
  });
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  // The untouched field takes over the editor's words. Saving before that would send the form
  // without them.
  await expect.poll(() => shown.inputValue()).toBe(words);
  await press(page, 'Save settings');
  const saved = async () => {
    const [agent] = await cloud.database.selectFrom('site_agents').selectAll().execute();
    return [agent?.additional_context, agent?.parameters.excludedPlugins];
  };
  await expect.poll(saved).toEqual([words, 'shop']);
  await page.close();
});

test('two tabs of the console each keep their own words, also after one was closed', async () => {
  const message = (page: Page) => page.getByLabel('Message', { exact: true });
  const address = `${example.cloud.origin}/contact`;
  // A page of the same context shares its storage with the first, as two tabs of one browser do.
  const other = await web.context().newPage();
  // Both tabs are open before either is written in, so neither begins with the other's words.
  for (const page of [web, other]) await page.goto(address);
  await message(web).fill('In the first');
  await message(other).fill('In the second');
  await web.reload();
  await expect.poll(() => message(web).inputValue()).toBe('In the first');
  await other.reload();
  await expect.poll(() => message(other).inputValue()).toBe('In the second');

  // The first tab gives up its own words, so whatever it shows after the reload comes from the tab
  // that was closed.
  await message(web).fill('');
  await other.close();
  // Reloads at each try, because a tab looks for left words when it starts.
  const begunAnew = async () => {
    await web.reload();
    return message(web).inputValue();
  };
  // The browser takes a moment to let go of a closed tab.
  await expect.poll(begunAnew).toBe('In the second');
});

test('on the web, too, whoever asks for a staging website finds that way chosen', async () => {
  await web.goto(`${example.cloud.origin}/websites`);
  await web
    .getByRole('main')
    .getByRole('button', { name: /Orchard Lane/ })
    .first()
    .click();
  await web.getByRole('tab', { name: 'Connections' }).click();
  await press(web, 'Set up staging');
  const staging = web.getByRole('radio', { name: 'Staging, then production', exact: true });
  await expect.poll(() => staging.isChecked()).toBe(true);
});

// Two people sign in one after the other in one window. The name that the first typed must not
// show for the second, and must be there again when the first returns.
test('whoever signs out takes no word of the next person at this computer along', async () => {
  const { page, context } = await example.open();
  const name = () => page.getByLabel('Workspace name', { exact: true });
  const begin = async () => {
    await press(page, 'Choose workspace');
    await page.getByRole('menuitem', { name: 'Create workspace' }).click();
  };
  await begin();
  await name().fill('Of Robin');
  // Closes the dialog without creating anything; the words are expected to be kept all the same.
  await page.keyboard.press('Escape');
  const june = await example.cloud.person('june@other.example');
  await june.ask(workspaceRequests.create, { body: { name: 'Studio June' } });
  // Uses the same context, so what the browser has stored for the first person is still there for
  // the second.
  await signInWindow({ context, page }, example.cloud, 'june@other.example');
  // Her workspace in the window proves that the change of person is complete; an empty field seen
  // earlier would prove nothing.
  await page.getByText('Studio June').first().waitFor();
  await begin();
  expect(await name().inputValue()).toBe('');
  await page.keyboard.press('Escape');
  await press(page, 'Choose workspace');
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await signInWindow({ context, page }, example.cloud, EXAMPLE_ACCOUNT);
  await page.getByText('Vale Studio').first().waitFor();
  await begin();
  await expect.poll(() => name().inputValue()).toBe('Of Robin');
});
