import { randomUUID } from 'node:crypto';
import type { Page as Tab } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LabelKey, loadTexts, translate } from '../shared/texts/index.ts';
import { axeFaults, type Look } from './support/axe.ts';
import { pageAddresses } from './support/page-addresses.ts';
import { type Example, startExample } from './support/window.ts';

/** Of the web console; those of one website or hosting are the app's. */
const SECTIONS = [
  'account',
  'websites',
  'hostings',
  'connectors',
  'team',
  'library',
  'schedules',
  'settings',
  'contact',
];

const USUAL = { width: 1240, height: 560 };
const SMALLEST = { width: 760, height: 560 };

let example: Example;
let page: Tab;
beforeAll(async () => {
  await loadTexts('uk');
  example = await startExample();
  ({ page } = await example.open({ size: USUAL }));
});
afterAll(() => example?.close());

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const openTab = (name: string) => page.getByRole('tab', { name, exact: true }).click();

test('the settings of another website show nothing of the former one, and begin at their top', async () => {
  await press('Settings for North Trail Outfitters');
  await openTab('Study');
  const study = page.getByRole('region', { name: 'Website study' });
  await study.waitFor();
  await press('Settings for Pinewood Dental');
  await page.getByRole('region', { name: 'Website facts' }).waitFor();
  expect(await study.count()).toBe(0);

  await openTab('Connections');
  const other = page.getByRole('button', { name: 'Open Pinewood Dental staging settings' });
  await other.scrollIntoViewIfNeeded();
  const top = () => page.locator('.page-scroller').evaluate((it) => it.scrollTop);
  expect(await top()).toBeGreaterThan(0);
  await other.click();
  await page
    .getByRole('main')
    .getByRole('heading', { name: 'Pinewood Dental staging', exact: true })
    .waitFor();
  expect(await top()).toBe(0);
});

test('whoever asks for a staging website gets its route, whatever they had chosen before', async () => {
  await press('Settings for Orchard Lane');
  await openTab('Publishing');
  const route = (name: string) => page.getByRole('radio', { name, exact: true });
  await route('Local first, then production').check();
  await openTab('Connections');
  await press('Set up staging');
  await expect.poll(() => route('Staging, then production').isChecked()).toBe(true);
  // What they choose afterwards counts again.
  await route('Direct to production').check();
  await openTab('Connections');
  await openTab('Publishing');
  await expect.poll(() => route('Direct to production').isChecked()).toBe(true);
});

test('whoever is sent to a website’s connections sees what has become of its login', async () => {
  await press('Settings for Harbor Bakery');
  const { database } = example.cloud;
  await database
    .insertInto('website_keys')
    .columns(['site_id', 'state', 'reason'])
    .expression((query) =>
      query
        .selectFrom('websites')
        .select(({ val }) => ['id', val('failed').as('state'), val('It is lost.').as('reason')])
        .where('name', '=', 'Harbor Bakery'),
    )
    .execute();
  await openTab('Connections');
  await page.getByText('It is lost.').waitFor();
  await database.deleteFrom('website_keys').execute();
});

test('every page says which website a restore keeps closed, until it is open', async () => {
  const { database } = example.cloud;
  const site = await database
    .selectFrom('websites')
    .innerJoin('members', 'members.workspace_id', 'websites.workspace_id')
    .select(['websites.id as site_id', 'hosting_id', 'websites.workspace_id', 'user_id'])
    .where('websites.name', '=', 'Pinewood Dental')
    .executeTakeFirstOrThrow();
  const id = randomUUID();
  const cutOff = { id, ...site, brings_back: true, ended_at: new Date(), exit_code: 137 };
  await database
    .insertInto('server_commands')
    .values({ ...cutOff, website_state: 'full' })
    .execute();
  const closed = page.getByText('Pinewood Dental is closed for visitors');
  for (const address of ['/actions', '/hostings', '/']) {
    await page.goto(`${example.cloud.origin}/#${address}`);
    await closed.waitFor();
  }
  expect(await closed.textContent()).toContain('the disk of its server is full');
  expect(await axeFaults(page)).toEqual([]);
  await database
    .updateTable('server_commands')
    .set({ website_state: 'before' })
    .where('id', '=', id)
    .execute();
  await closed.waitFor({ state: 'detached' });
});

/** What opens above a page, by the button for it. */
const OPENERS: [address: string, button: LabelKey][] = [
  ['/', 'common.PanesPaneActions'],
  ['/', 'common.PanesCommand'],
  ['/', 'websites.OwnedRepositoryNewContextDocument'],
  ['/', 'websites.OwnedRepositoryContextHistory'],
  ['/team', 'common.WorkspacePanelsInviteATeammate'],
  ['/hostings', 'common.WorkspacePanelsAddHosting'],
  ['/schedules', 'actions.projectSchedules2'],
  ['/website-settings?section=connections', 'websites.WebsiteAccessRemoveWebsite'],
];

/** Buttons that reach out of their place, or whose words reach out of them. */
const withoutRoom = (page: Tab) =>
  page
    .locator('.kit-button')
    .evaluateAll((buttons) =>
      buttons
        .filter(
          (it) =>
            it.checkVisibility() &&
            (it.scrollWidth > it.clientWidth ||
              it.getBoundingClientRect().right >
                (it.parentElement?.getBoundingClientRect().right ?? 0) + 1),
        )
        .map(({ textContent, ariaLabel }) => textContent || ariaLabel),
    );

/** Finds nothing wrong with what is shown, once all of it is there. */
async function isSound(page: Tab, place: string, look: Look = {}) {
  await page.locator('.kit-loading').first().waitFor({ state: 'detached' });
  const isFaultless = expect.poll(() => axeFaults(page, look), { message: place });
  await isFaultless.toEqual([]);
}

test.each(['en', 'uk'] as const)(
  'axe finds nothing on any page, nor in what opens above it (%s)',
  async (language) => {
    await page.evaluate((next) => localStorage.setItem('test-language', next), language);
    await page.reload();
    await press('Pinewood Dental');
    // Colours are the same in every language, and what stands beside a page is looked at elsewhere.
    const look = {
      exclude: ['aside'],
      rules: { 'color-contrast': { enabled: language === 'en' } },
    };
    // Ukrainian words are the longer ones.
    if (language === 'uk') await page.setViewportSize(SMALLEST);
    for (const address of await pageAddresses(example.cloud.database)) {
      await page.goto(`${example.cloud.origin}/#${address}`);
      await isSound(page, address, look);
      expect(await withoutRoom(page), address).toEqual([]);
    }
    await page.setViewportSize(USUAL);
    for (const [address, button] of OPENERS) {
      await page.goto(`${example.cloud.origin}/#${address}`);
      const name = translate(language, button);
      await page.getByRole('button', { name, exact: true }).first().click();
      const opened = page.locator('[role=dialog], [role=alertdialog], [role=menu]').first();
      await opened.waitFor();
      await isSound(page, `${address} ${name}`, look);
      await page.keyboard.press('Escape');
      await opened.waitFor({ state: 'detached' });
    }
  },
  // Each look takes a second, and several on a busy computer.
  600_000,
);

test.each(['en', 'uk'] as const)(
  'the context has room for its four tabs (%s)',
  async (language) => {
    await page.evaluate((next) => localStorage.setItem('test-language', next), language);
    await page.reload();
    const tabs = page.locator('.inspector').getByRole('tablist');
    await tabs.getByText(translate(language, 'common.InspectorConnectors')).waitFor();
    expect(await tabs.evaluate((it) => it.scrollWidth - it.clientWidth)).toBe(0);
  },
);

test('the narrowest context has room for the words of its buttons', async () => {
  const { page } = await example.open({ size: USUAL });
  await page.evaluate(() => localStorage.setItem('test-language', 'uk'));
  await page.reload();
  await page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
  const context = page.locator('aside', { has: page.locator('.inspector') });
  await context.getByRole('separator').press('Home');
  for (const name of ['common.AppSkills', 'common.InspectorConnectors'] as const) {
    await context.getByRole('tab', { name: translate('uk', name), exact: true }).click();
    await context.locator('.kit-button[data-variant=link]').first().waitFor();
    expect(await withoutRoom(page)).toEqual([]);
  }
});

test('the chosen tab of a page is in sight, however it was chosen', async () => {
  const { page } = await example.open({ size: { width: 560, height: 560 } });
  await page.getByRole('button', { name: 'Toggle navigation' }).click();
  await page.getByRole('button', { name: 'Settings for Harbor Bakery' }).click();
  const tabs = page.getByRole('main').getByRole('tablist');
  await tabs.waitFor();
  const hidden = () =>
    tabs.evaluate((list) => {
      const chosen = list.querySelector('[aria-selected=true]')?.getBoundingClientRect();
      return chosen && Math.max(0, chosen.right - list.getBoundingClientRect().right);
    });
  for (const section of ['sharing', 'overview']) {
    await page.goto(`${example.cloud.origin}/#/website-settings?section=${section}`);
    await tabs.locator(`[aria-selected=true][aria-controls$=${section}]`).waitFor();
    await expect.poll(hidden).toBe(0);
  }
});

test.each(['en', 'uk'] as const)(
  'every Action takes as much room as any other (%s)',
  async (language) => {
    await page.setViewportSize({ width: 1440, height: 900 });
    await page.evaluate((next) => localStorage.setItem('test-language', next), language);
    await page.goto(`${example.cloud.origin}/#/actions`);
    await page.reload();
    const rows = page.locator('.action-rows > li');
    const heights = () => rows.evaluateAll((all) => all.map((row) => row.clientHeight));
    await expect.poll(heights).toEqual([54, 54, 54]);
    const priority = rows.last().getByRole('combobox');
    await priority.click();
    const urgent = translate(language, 'common.label_urgent');
    await page.getByRole('option', { name: urgent }).click();
    await expect.poll(() => priority.textContent()).toBe(urgent);
    const isCut = (it: Element) => it.scrollWidth > it.clientWidth;
    expect(await priority.locator('span').first().evaluate(isCut)).toBe(false);
  },
);

test('the buttons of a long dialog stay in sight, and so does what they could not do', async () => {
  const { page } = await example.open({ size: SMALLEST });
  await page.route('**/github/repositories', (route) =>
    route.fulfill({
      json: {
        login: 'robin-vale',
        repositories: Array.from({ length: 60 }, (_, id) => ({
          id: String(id),
          name: `robin-vale/website-${id}`,
          branch: 'main',
        })),
      },
    }),
  );
  await page.route('**/sites/*/repository', (route) =>
    route.request().method() === 'POST'
      ? route.fulfill({ status: 409, json: { error: 'Another website has it.' } })
      : route.continue(),
  );
  await page.getByRole('button', { name: 'Toggle navigation' }).click();
  await page.getByRole('button', { name: 'Settings for Orchard Lane' }).click();
  await page.getByRole('tab', { name: 'Repository', exact: true }).click();
  await page.getByRole('button', { name: 'Choose repository' }).click();
  await page.getByRole('radio').first().click();
  const isSeen = (text: string) =>
    page.getByText(text, { exact: true }).evaluate((it) => {
      const { x, y, width, height } = it.getBoundingClientRect();
      return it.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  expect(await isSeen('Use this repository')).toBe(true);
  await page.getByText('Use this repository', { exact: true }).click();
  await page.getByText('Another website has it.').waitFor();
  expect(await isSeen('Another website has it.')).toBe(true);
});

test('axe finds nothing on any page of the web console', async () => {
  const { page: web } = await example.open({ isWeb: true });
  for (const section of SECTIONS) {
    await web.goto(`${example.cloud.origin}/${section}`);
    await web.getByRole('main').getByRole('heading', { level: 1 }).waitFor();
    await isSound(web, section);
  }
});
