/*
 * Drives a browser through a workspace with 500 websites, 500 chats, 400 Actions and one
 * conversation of 2000 messages, and checks that few of the rows and messages are drawn at a time
 * while reading, selecting and searching still reach the rest. The data goes straight into the
 * test cloud's database before the window opens. The tests share one page, and each goes on where
 * the one before has left it, so their order matters: the reading test hovers over the
 * conversation that the first test has opened.
 */
import { randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { fillWorkspace } from '../scripts/large-workspace.ts';
import { workspaceRequests } from '../shared/cloud/index.ts';
import { launchBrowser } from './support/launch-browser.ts';
import { openWindow, signInWindow } from './support/window.ts';

/**
 * Numbers run from 0 to 1999, and the tests name “Answer 1999” and “Question 1998” literally, so
 * another count needs other names there too.
 */
const COUNT = 2000;
/**
 * Answers repeat their sentence 1 to 39 times, so heights differ widely: message 1 has it 7 times,
 * message 3 has it 21 times, message 1999 has it 33 times.
 */
const content = (number: number) =>
  number % 2
    ? `Answer ${number}\n\n${'It asks once per line, which takes its time on a busy day. '.repeat((number * 7) % 40)}\n\n- one\n- two`
    : `Question ${number}`;

let cloud: TestCloud;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../dist/renderer', import.meta.url)),
  });
  const person = await cloud.person('reader@example.com');
  // There is no condition, so whoever was added to the cloud before this line gets the login too.
  await cloud.database.updateTable('users').set({ github_login: 'reader' }).execute();
  const account = { login: 'reader', user_id: person.user.id, key_hash: null };
  await cloud.database.insertInto('github_accounts').values(account).execute();
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const [site_id = ''] = await fillWorkspace(cloud, org, person.user.id, {
    websites: 500,
    chats: 500,
  });
  const action = { workspace_id: org, site_id, status: 'complete' as const, origin: 'human' };
  // Action 0 is the newest and each further one a minute older, so a list with the newest first
  // ends with Action 399.
  await cloud.database
    .insertInto('tasks')
    .values(
      Array.from({ length: 400 }, (_, number) => ({
        ...action,
        title: `Action ${number}`,
        source: JSON.stringify({ kind: 'conversation' }),
        created_at: new Date(Date.UTC(2026, 0, 1) - number * 60_000),
      })),
    )
    .execute();
  const { id: chat_id } = await cloud.database
    .selectFrom('chats')
    .select('id')
    .where('title', '=', 'Conversation 0')
    .executeTakeFirstOrThrow();
  // Time runs forward here, a minute per message, which makes Answer 1999 the last one.
  await cloud.database
    .insertInto('messages')
    .values(
      Array.from({ length: COUNT }, (_, number) => ({
        id: randomUUID(),
        chat_id,
        role: number % 2 ? ('assistant' as const) : ('user' as const),
        content: content(number),
        status: 'complete' as const,
        tool_activity: '[]',
        created_at: new Date(Date.UTC(2026, 0, 1) + number * 60_000),
      })),
    )
    .execute();
  browser = await launchBrowser();
  const window = await openWindow(browser, cloud);
  page = window.page;
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await signInWindow(window, cloud, 'reader@example.com');
  await page.getByRole('button', { name: 'Website 0', exact: true }).click();
  await page.getByRole('button', { name: 'Conversation 0', exact: true }).click();
  await page.getByText('Answer 1999').waitFor();
});
afterAll(async () => {
  // When the setup fails halfway, one of the two may not exist, and the other still has to be
  // closed.
  await browser?.close();
  await cloud?.close();
});

const viewport = () =>
  page
    .locator('.surface[data-shown] .conversation-messages')
    .filter({ has: page.locator('article') });
/**
 * Pixels left below the view: 5000 high, scrolled to 4400 and 600 in view gives 0. It is rounded
 * because scrollTop can be a fraction.
 */
const toEnd = () =>
  viewport().evaluate((element) =>
    Math.round(element.scrollHeight - element.scrollTop - element.clientHeight),
  );
const drawn = () => viewport().locator('article').count();

/** Turns the wheel; answers the number of the first message in view, and how far what was there has moved. */
async function turn(distance: number) {
  // The handle holds a function that lives in the page, so the message and its place from before
  // the wheel are still known when it is called afterwards.
  const read = await viewport().evaluateHandle((element) => {
    const { top, bottom } = element.getBoundingClientRect();
    const first = () =>
      [...element.querySelectorAll('article')].find((message) => {
        const box = message.getBoundingClientRect();
        return box.bottom > top && box.top < bottom;
      });
    const message = first();
    const place = message?.getBoundingClientRect().top ?? 0;
    return async () => {
      // Scrolling and drawing need some frames to take effect; measured at once, the old places
      // would be read.
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      // A message at 100 that stands at 500 after a turn of -400 has moved 400. If it was taken
      // out of the document meanwhile, this is no number.
      const moved = message?.isConnected && message.getBoundingClientRect().top - place;
      // Without a message in view this becomes NaN, which fails the comparisons of the tests
      // instead of passing for a place.
      return { moved, at: Number(first()?.textContent?.match(/(?:Question|Answer) (\d+)/)?.[1]) };
    };
  });
  await page.mouse.wheel(0, distance);
  return read.evaluate((answer) => answer());
}

test('a long conversation opens at its end, and nothing else of it is drawn', async () => {
  // It is open since the setup, so it is closed first to watch it being drawn anew.
  await page.getByRole('button', { name: 'Close Conversation 0' }).click();
  const drawnMessages = await page.evaluateHandle(() => {
    const numbers = new Set<number>();
    new MutationObserver(() => {
      for (const { textContent } of document.querySelectorAll('article'))
        numbers.add(Number(textContent?.match(/(?:Question|Answer) (\d+)/)?.[1]));
    }).observe(document.body, { childList: true, subtree: true });
    return numbers;
  });
  // The observer is in place before this click, so messages that are drawn and soon removed are
  // counted as well.
  await page.getByRole('button', { name: 'Conversation 0', exact: true }).click();
  await page.getByText('Answer 1999').waitFor();
  await expect.poll(toEnd).toBe(0);
  const first = await drawnMessages.evaluate((numbers) => Math.min(...numbers));
  expect(first).toBeGreaterThan(COUNT - 100);
});

test('a long conversation is read to its beginning and back without a halt', async () => {
  await viewport().hover();
  let last = COUNT;
  while (last > 0) {
    const { at } = await turn(-30_000);
    // Every turn has to reach an earlier message, which also keeps the loop from running on when
    // scrolling gets stuck.
    expect(at).toBeLessThan(last);
    last = at;
  }
  expect(await drawn()).toBeLessThan(100);
  while ((await toEnd()) > 0) {
    const { at } = await turn(30_000);
    expect(at).toBeGreaterThan(last);
    last = at;
  }
  // What is read moves as far as the wheel, though messages are drawn above it for the first time.
  for (let step = 0; step < 20; step++) expect((await turn(-400)).moved).toBe(400);
});

test('what is selected over many messages is copied whole', async () => {
  await page.getByRole('button', { name: 'Jump to latest message' }).click();
  await page.getByText('Question 1998', { exact: true }).click();
  await viewport().hover();
  const { at } = await turn(-30_000);
  // Rounds up to a question, whose short text is easy to hit: 37 gives 38, and 36 stays 36.
  const first = `Question ${at + (at % 2)}`;
  // The click at the left edge puts the selection's end before the question's first letter, so
  // that its number is copied too.
  await page
    .getByText(first, { exact: true })
    .click({ modifiers: ['Shift'], position: { x: 0, y: 9 } });
  expect(await drawn()).toBeLessThan(100);
  // The keys would overtake a page that is still busy: it listens first.
  const copy = await page.evaluateHandle(() => ({
    text: new Promise<string>((resolve) =>
      document.addEventListener('copy', () => resolve(String(getSelection())), { once: true }),
    ),
  }));
  await page.keyboard.press('Control+C');
  // The promise sits in an object because evaluateHandle would wait for a bare one, and the copy
  // only happens once the keys are pressed.
  const copied = await copy.evaluate(({ text }) => text);
  const numbers = [...copied.matchAll(/(?:Question|Answer) (\d+)/g)].map(([, it]) => Number(it));
  // Question 1998, where the selection began, isn't expected. With 37 in view, the numbers are the
  // 1960 from 38 to 1997, without a gap or a repetition.
  expect(numbers).toEqual(
    Array.from({ length: 1998 - at - (at % 2) }, (_, index) => at + (at % 2) + index),
  );
  await expect.poll(drawn).toBeLessThan(100);
});

test('an early message is found, marked until the person goes on, and left for the end', async () => {
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Question 10');
  await page.getByRole('option', { name: /Saved/ }).first().click();
  const found = page.locator('[data-match]');
  await expect.poll(() => found.evaluate((it) => it === document.activeElement)).toBe(true);
  expect(await drawn()).toBeLessThan(100);
  await page.getByRole('button', { name: 'Jump to latest message' }).click();
  expect(await found.count()).toBe(0);
  expect(await toEnd()).toBe(0);
});

test('a conversation stays at its end while another website has other panes', async () => {
  await page.keyboard.press('Meta+\\');
  await page.getByRole('button', { name: 'Websites', exact: true }).click();
  await page.getByRole('button', { name: 'Website 1', exact: true }).click();
  await page.waitForTimeout(300);
  // The size changes while the conversation is out of sight, so its end lies elsewhere when the
  // person comes back.
  await page.setViewportSize({ width: 1000, height: 700 });
  await page.getByRole('button', { name: 'Website 0', exact: true }).click();
  await expect.poll(toEnd).toBe(0);
});

test('the sidebar shows the chosen website among hundreds, and leads to both of its lists', async () => {
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Website 250');
  await page.getByRole('option', { name: /^Website 250/ }).click();
  const row = (name: string) => page.getByRole('button', { name, exact: true });
  const isSeen = (name: string) =>
    row(name).evaluate((button) => {
      // Being in the document isn't enough: a button that is scrolled away or covered isn't what
      // the page finds at this point, and counts as unseen.
      const { left, top, height } = button.getBoundingClientRect();
      return document.elementFromPoint(left + 20, top + height / 2)?.closest('button') === button;
    });
  await expect.poll(() => isSeen('Website 250')).toBe(true);
  expect(await row('Website 250').getAttribute('aria-current')).toBe('page');
  await row('Conversations').click();
  await expect.poll(() => isSeen('Conversation 250')).toBe(true);
  await row('Websites').press('Enter');
  await expect.poll(() => isSeen('General workspace')).toBe(true);
  expect(await isSeen('Conversations')).toBe(true);
});

test('of many Actions those in view are drawn, down to the last one', async () => {
  await page.getByRole('button', { name: 'Actions', exact: true }).first().click();
  await page.getByText('Action 0', { exact: true }).waitFor();
  const rows = page.getByRole('list', { name: 'Tasks' }).getByRole('listitem');
  await expect.poll(() => rows.count()).toBeLessThan(100);
  // The wheel acts where the mouse is, so it has to be over the list.
  await page.getByText('Action 0', { exact: true }).hover();
  const last = page.getByText('Action 399', { exact: true });
  // isVisible answers at once, and with false for a row that isn't drawn yet, so the loop scrolls
  // until the row exists.
  while (!(await last.isVisible())) {
    await page.mouse.wheel(0, 3000);
    await page.waitForTimeout(30);
  }
  expect(await rows.count()).toBeLessThan(100);
});
