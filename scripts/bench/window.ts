import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { startTestCloud } from '../../cloud/test-cloud.ts';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { openWindow, signInWindow } from '../../tests/support/window.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { median } from '../measuring.ts';

const RUNS = 25;
const LIMIT = 1.5;

/** A person with hundreds of websites works as quickly as one with a handful. */
export async function measure() {
  const cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../../dist/renderer', import.meta.url)),
  });
  const browser = await chromium.launch({ executablePath: process.env.TRELLANE_CHROMIUM });

  async function times(websites: number, chats: number) {
    const email = `with-${websites}@example.com`;
    const person = await cloud.person(email);
    const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
    await fillWorkspace(cloud, org, person.user.id, { websites, chats });
    const window = await openWindow(browser, cloud);
    await signInWindow(window, cloud, email);
    const { page } = window;
    await page.getByRole('button', { name: 'Website 4', exact: true }).waitFor();
    const choose = await usualTime(page, chooseWebsite);
    // So low that the sidebar scrolls with a handful of websites, too.
    await page.setViewportSize({ width: 1240, height: 500 });
    const scroll = await usualTime(page, scrollSidebar);
    await page.keyboard.press('Control+K');
    await page.getByRole('combobox', { name: 'Search Trellane' }).waitFor();
    const type = await usualTime(page, typeLetter);
    await window.context.close();
    return { scroll, choose, type };
  }

  const small = await times(5, 100);
  const large = await times(500, 2000);
  await browser.close();
  await cloud.close();
  return [
    { name: 'scrolling the sidebar with 500 websites, to 5', key: 'scroll' as const },
    { name: 'choosing a website among 500, to 5', key: 'choose' as const },
    { name: 'a letter in the command menu with 2,000 conversations, to 100', key: 'type' as const },
  ].map(({ name, key }) => ({ name, ratio: large[key] / small[key], limit: LIMIT }));
}

async function usualTime(page: Page, action: (run: number) => Promise<number>) {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) times.push(await page.evaluate(action, run));
  return median(times);
}

// These run in the page, and answer how long the action took until everything was laid out again.

async function chooseWebsite(run: number) {
  const names = ['Website 1', 'Website 2', 'Website 3'];
  const button = document.querySelector<HTMLElement>(`.sidebar [title="${names[run % 3]}"]`);
  const start = performance.now();
  button?.click();
  // The new layout is drawn, and then written down.
  for (let turn = 0; turn < 2; turn++)
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = resolve;
      port2.postMessage('');
    });
  document.body.getBoundingClientRect();
  return performance.now() - start;
}

/** The time of a frame while the sidebar moves: longer than the screen's own only when work is late. */
async function scrollSidebar(run: number) {
  const frame = () => new Promise(requestAnimationFrame);
  const sidebar = document.querySelector('[data-row-scroller]');
  const start = performance.now();
  for (let step = 0; step < 10; step++) {
    sidebar?.scrollBy({ top: run % 2 ? -60 : 60, behavior: 'instant' });
    await frame();
  }
  return performance.now() - start;
}

/** It finds more conversations than the menu shows, so that the list is as long for everybody. */
async function typeLetter(run: number) {
  const field = document.activeElement as HTMLInputElement;
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  const start = performance.now();
  setValue?.call(field, run % 2 ? 'v' : 've');
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  document.body.getBoundingClientRect();
  return performance.now() - start;
}
