/*
 * Drives the built window in Chromium against a test cloud and turns times taken inside the page
 * into ratios. Two chats, of 20 and of 2,000 messages, go straight into the database; then
 * openings of the long one are compared with those of the short one, and openings at its first
 * message with those at its last. After that the same ten seconds of typing run twice, first at
 * rest and then during a reply. The order matters: each opening closes its chat again, and the
 * typing needs one left open.
 */
import { randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { startTestCloud } from '../../cloud/test-cloud.ts';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { openWindow, signInWindow } from '../../tests/support/window.ts';
import { median, ratioOf } from '../measuring.ts';

const OPENINGS = 15;

/** A long conversation opens like a short one, and an AI that writes fast leaves the window quick. */
export async function measure() {
  // The window comes from the built renderer, so a build has to exist, and its state is what gets
  // measured.
  const cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../../dist/renderer', import.meta.url)),
  });
  const person = await cloud.person('writer@example.com');
  await cloud.database.updateTable('users').set({ github_login: 'writer' }).execute();
  const account = { login: 'writer', user_id: person.user.id, key_hash: null };
  await cloud.database.insertInto('github_accounts').values(account).execute();
  const { id: workspace_id } = await person.ask(workspaceRequests.create, {
    body: { name: 'Studio' },
  });
  const user_id = person.user.id;
  const addChat = async (title: string, count: number) => {
    const { id: chat_id } = await cloud.database
      .insertInto('chats')
      .values({ workspace_id, user_id, title })
      .returning('id')
      .executeTakeFirstOrThrow();
    // Numbers count from 0, so the last messages read "Short 19" and "Long 1999", which the
    // openings below wait for. Only message 0 has "beginning", so a search can ask for it.
    const messages = Array.from({ length: count }, (_, number) => ({
      id: randomUUID(),
      chat_id,
      role: number % 2 ? ('assistant' as const) : ('user' as const),
      content: `${title} ${number}${number === 0 ? ' beginning' : ''}\n\n- one **thing**\n- and \`another\``,
      status: 'complete' as const,
      tool_activity: '[]',
    }));
    await cloud.database.insertInto('messages').values(messages).execute();
  };
  await addChat('Short', 20);
  await addChat('Long', 2000);

  const browser = await chromium.launch({ executablePath: process.env.TRELLANE_CHROMIUM });
  const window = await openWindow(browser, cloud);
  await signInWindow(window, cloud, 'writer@example.com');
  const { page } = window;
  await page.getByRole('button', { name: 'Long', exact: true }).waitFor();

  // The time is taken in the page, so neither finding the button nor closing the chat counts.
  // Without `exact`, "Long" would match "Close Long" too.
  const opening = (title: string, last: string) => async () => {
    const row = page.getByRole('button', { name: title, exact: true });
    const time = await row.evaluate(openConversation, last);
    await page.getByRole('button', { name: `Close ${title}` }).click();
    return time;
  };
  const toShort = await ratioOf(
    opening('Long', 'Long 1999'),
    opening('Short', 'Short 19'),
    OPENINGS,
  );

  // Waiting for an option with a marked match keeps the search itself out of the time. Both
  // searches lead into the long chat, hence the fixed "Close Long".
  const finding = (words: string) => async () => {
    await page.keyboard.press('Control+K');
    await page.keyboard.type(words);
    const found = page.getByRole('option').filter({ has: page.locator('mark') });
    const time = await found.first().evaluate(openConversation, words);
    await page.getByRole('button', { name: 'Close Long' }).click();
    return time;
  };
  const atFirst = await ratioOf(finding('Long 0 beginning'), finding('Long 1999'), OPENINGS);

  await page.getByRole('button', { name: 'Short', exact: true }).click();
  await page.getByText('Short 19').waitFor();
  // With 0 updates nothing is ever due, so this run gives the frames and letters of a window at
  // rest.
  const rest = await page.evaluate(writeAndType, 0);
  await page.locator('.surface[data-shown] textarea').fill('Tell me everything');
  await page.keyboard.press('Enter');
  // The updates belong to a running reply, so they wait until the window shows one.
  await page.getByRole('button', { name: 'Stop response' }).waitFor();
  const busy = await page.evaluate(writeAndType, 3000);
  await browser.close();
  await cloud.close();
  // `lateFrames` is a share of all frames: 0.03 while busy against 0.01 at rest makes 4 late
  // frames in 200. Noise can bring it below zero, which passes.
  return [
    {
      name: 'opening a conversation of 2,000 messages, to one of 20',
      ratio: toShort,
      limit: 2,
    },
    {
      name: 'opening a conversation of 2,000 messages at its first one, to its last',
      ratio: atFirst,
      limit: 2,
    },
    {
      name: 'late frames in 200 while a reply of 60,000 characters comes in, beyond those at rest',
      ratio: (busy.lateFrames - rest.lateFrames) * 200,
      limit: 1,
    },
    {
      name: 'a letter typed in the meantime, to one at rest',
      ratio: median(busy.letters) / median(rest.letters),
      limit: 1.5,
    },
  ];
}

// These run in the page.

/** Presses the button; answers the time until the message is painted. */
async function openConversation(button: HTMLElement | SVGElement, message: string) {
  const frame = () => new Promise(requestAnimationFrame);
  const start = performance.now();
  (button as HTMLElement).click();
  while (!document.querySelector('.surface[data-shown]')?.textContent?.includes(message))
    await frame();
  // Frame callbacks run before the browser paints, so the frame that finds the text has not shown
  // it yet; the next one comes after that.
  await frame();
  return performance.now() - start;
}

/** Ten seconds of the window's life, in which the AI sends that many updates and a person types. */
async function writeAndType(updates: number) {
  const { ai } = window as never as { ai: { say: (text: string) => void } };
  const field = document.querySelector<HTMLTextAreaElement>('.surface[data-shown] textarea');
  // A UI library may put a value setter of its own on the element. The prototype's setter goes
  // past it, so the input event counts as a real change.
  const setValue = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set;
  const letters: number[] = [];
  const whole = 'The **checkout** asks once per line.\n- `cart` is read again\n\n'.repeat(1000);
  const start = performance.now();
  let frames = 0;
  let late = 0;
  let sent = 0;
  let last = start;
  while (last - start < 10_000) {
    const now = await new Promise<number>(requestAnimationFrame);
    frames++;
    if (now - last > 34) late++;
    last = now;
    // Updates are spread over the first 9.5 seconds: of 3,000, 1,500 are due after 4,750 ms. A
    // slow frame catches up by sending several. Each carries the whole text so far, 20 characters
    // longer than the one before.
    const due = Math.min(updates, Math.ceil(((now - start) / 9_500) * updates));
    for (; sent < due; sent++) ai.say(whole.slice(0, sent * 20));
    if (frames % 12) continue;
    const pressed = performance.now();
    // Typing comes at each twelfth frame, with lengths of 12, 24, 36, 8 and so on, so the value
    // differs from the last one each time.
    setValue?.call(field, 'a'.repeat(frames % 40));
    field?.dispatchEvent(new InputEvent('input', { bubbles: true }));
    await new Promise(requestAnimationFrame);
    letters.push(performance.now() - pressed);
    // The next gap starts here, or the frame awaited for the letter would count as a late one.
    last = performance.now();
  }
  return { lateFrames: late / frames, letters };
}
