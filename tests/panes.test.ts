/*
 * Builds the small page under tests/panes once with Vite, serves the result from a temporary
 * folder and drives it in a browser by mouse, wheel, keyboard and window size. Server and browser
 * are shared by the tests, while the page is opened anew before each one, so no layout is carried
 * from one test to the next. A test acts through roles and labels, as a user would, and mostly
 * reads the outcome back with strips, which turns the tabs on the page into plain text. Layout
 * changes arrive with a delay, so most readings are polled.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import type { Browser, Locator, Page } from 'playwright-core';
import { build, type PreviewServer, preview } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { launchBrowser } from './support/launch-browser.ts';

/**
 * Made while the module loads, before any hook, so that afterAll has a folder to remove even when
 * the build fails.
 */
const outDir = mkdtempSync(join(tmpdir(), 'panes-'));
let server: PreviewServer;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  const { plugins } = await import(new URL('../scripts/plugins.mjs', import.meta.url).href);
  const options = {
    root: fileURLToPath(new URL('./panes', import.meta.url)),
    configFile: false,
    logLevel: 'error',
  } as const;
  // outDir lies outside the Vite root, where Vite empties a folder only when told to.
  await build({
    ...options,
    plugins: [...plugins, react(), tailwind()],
    build: { outDir, emptyOutDir: true, reportCompressedSize: false, chunkSizeWarningLimit: 4096 },
  });
  // Port 0 takes whatever port is free, so the address is known from resolvedUrls once the server
  // listens.
  server = await preview({
    ...options,
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
  });
  browser = await launchBrowser();
});
afterAll(async () => {
  // Either may be unset if beforeAll failed halfway; the folder is then still removed.
  await browser?.close();
  await server?.close();
  rmSync(outDir, { recursive: true, force: true });
});

beforeEach(async () => {
  // There is no page before the first test. The layout lives in the page's React state, so closing
  // it is all the resetting that is needed.
  await page?.close();
  page = await browser.newPage({ viewport: { width: 1240, height: 840 } });
  await page.goto(server.resolvedUrls?.local[0] ?? '');
  // Birch is opened last and is therefore the tab on show; its first line tells that React has
  // rendered the panes.
  await page.getByText('Birch, line 0').waitFor();
});

/**
 * Each pane has buttons of the same names. Looking inside pane 1 keeps the match to a single
 * button after a split.
 */
const button = (name: string) =>
  page.getByLabel('Workspace pane 1').getByRole('button', { name, exact: true });
/**
 * The item is looked up in the whole page, as an open menu need not be rendered inside its pane.
 */
const menu = async (name: string, item: string) => {
  await button(name).click();
  await page.getByRole('menuitem', { name: item, exact: true }).click();
};
/** The tabs of every pane, a star after the selected one. */
const strips = () =>
  page
    .getByRole('tablist')
    .evaluateAll((lists) =>
      lists.map((list) =>
        [...list.querySelectorAll('[role=tab]')]
          .map((tab) => tab.textContent + (tab.ariaSelected === 'true' ? '*' : ''))
          .join(' '),
      ),
    );

test('what a tab shows goes on wherever the tab goes, with its scroll position and selection', async () => {
  const surface = page.getByRole('tabpanel', { name: 'Birch' });
  await surface.evaluate((element) => {
    element.scrollTop = 400;
    const line = element.querySelectorAll('p')[25];
    if (line) getSelection()?.selectAllChildren(line);
  });
  // Read by the content's own attribute, whichever pane or screen holds it. The scroll position
  // belongs to the surface around it, found by the start of its id.
  const state = () =>
    page.locator('[data-content=Birch]').evaluate((element) => ({
      count: Number(element.querySelector('output')?.textContent),
      scrollTop: element.closest('[id^=surface]')?.scrollTop,
      selection: getSelection()?.toString(),
    }));
  let { count } = await state();
  // The count rises every 100 ms and begins at 0 when the content is mounted anew. With 12 seen
  // last, a reading of 12 or 15 passes and a 3 fails. The poll afterwards proves that the timer
  // still runs, and raising count makes the next call compare with this one.
  const goesOn = async (what: string) => {
    const next = await state();
    expect(next, what).toMatchObject({ scrollTop: 400, selection: 'Birch, line 25' });
    expect(next.count, what).toBeGreaterThanOrEqual(count);
    count = next.count;
    await expect.poll(async () => (await state()).count, { message: what }).toBeGreaterThan(count);
  };
  // Reaches the functions which the page puts on window.page. An unknown name does nothing here
  // and shows up in the waits that follow.
  const call = (name: string, value: unknown) =>
    page.evaluate(
      ([name, value]) =>
        (window as never as { page: Record<string, (value: unknown) => void> }).page[
          name as string
        ]?.(value),
      [name, value],
    );

  await menu('Pane actions', 'Split right');
  await goesOn('split');
  await menu('Pane actions', 'Move tab to pane 2');
  await expect.poll(strips).toEqual(['New conversation Ash*', 'New conversation Birch*']);
  await goesOn('moved');
  await call('selectSite', 'w1');
  // Waiting for the surface to go first matters: otherwise the next wait could be met by the
  // surface that has not left yet.
  await surface.waitFor({ state: 'hidden' });
  await call('selectSite', 'general');
  await surface.waitFor();
  await goesOn('another website');
  await call('setVisible', false);
  await surface.waitFor({ state: 'hidden' });
  await call('setVisible', true);
  await surface.waitFor();
  await goesOn('another page');
  await call('embed', 'Birch');
  await page.locator('#setup').getByRole('region', { name: 'Setup chat' }).waitFor();
  await call('embed', undefined);
  await surface.waitFor();
  await goesOn('inside a setup screen');
});

test('tabs and panes by mouse', async () => {
  const tab = (name: string) => page.getByRole('tab', { name, exact: true });
  // Dropped on Ash, Birch takes its place and Ash moves one to the right.
  await tab('Birch').dragTo(tab('Ash'));
  await expect.poll(strips).toEqual(['New conversation Birch* Ash']);
  await button('Split workspace down').click();
  // 600 pixels along, the strip is empty, so the tab is added at the end of the second pane
  // instead of before another tab.
  await tab('Birch').dragTo(page.getByRole('tablist').nth(1), {
    targetPosition: { x: 600, y: 10 },
  });
  await expect.poll(strips).toEqual(['New conversation Ash*', 'New conversation Birch*']);
  // A middle click closes Birch; a double click on the empty strip then opens a new conversation
  // in its place.
  await tab('Birch').click({ button: 'middle' });
  await page
    .getByRole('tablist')
    .nth(1)
    .dblclick({ position: { x: 600, y: 10 } });
  await expect
    .poll(strips)
    .toEqual(['New conversation Ash*', 'New conversation New conversation*']);
  // On a tab, a double click opens nothing, unlike on the empty strip.
  await tab('Ash').dblclick();
  await expect.poll(async () => (await strips())[0]).toBe('New conversation Ash*');

  const handle = page.getByRole('separator', { name: 'Resize split 1' });
  const box = await handle.boundingBox();
  if (!box) throw new Error('The handle has no place.');
  // The window's 840 pixels less the 100 of the setup box leave 740 for the panes, so 74 pixels
  // are a tenth: 0.5 becomes 0.6. An arrow key then takes off 0.05, and End goes to the upper
  // limit of 0.8.
  await page.mouse.move(box.x + 50, box.y + 2);
  await page.mouse.down();
  await page.mouse.move(box.x + 50, box.y + 2 + 74);
  await page.mouse.up();
  expect(await handle.getAttribute('aria-valuenow')).toBe('0.6');
  await handle.press('ArrowUp');
  expect(await handle.getAttribute('aria-valuenow')).toBe('0.55');
  await handle.press('End');
  expect(await handle.getAttribute('aria-valuenow')).toBe('0.8');
});

test('a mouse wheel brings the tabs back that have no room', async () => {
  await page.setViewportSize({ width: 700, height: 600 });
  const birch = page.getByRole('tab', { name: 'Birch', exact: true });
  for (let opened = 0; opened < 4; opened++) await menu('Open new tab', 'New conversation');
  const strip = page.getByRole('tablist');
  // New tabs are added on the right and push Birch out on the left, so comparing the left edges is
  // enough.
  const isShown = async () =>
    ((await birch.boundingBox())?.x ?? 0) >= ((await strip.boundingBox())?.x ?? 0);
  expect(await isShown()).toBe(false);
  await strip.hover();
  // The wheel turns vertically, with no sideways part; the strip has to translate that into its
  // own direction.
  await page.mouse.wheel(0, -2000);
  await expect.poll(isShown).toBe(true);
});

test('a dragged tab shows where it will land', async () => {
  const tab = (name: string) => page.getByRole('tab', { name, exact: true });
  const strip = page.getByRole('tablist');
  const marked = page.locator('[data-landing]');
  await tab('Birch').hover();
  // The button is held by hand instead of using dragTo, so that the marks can be read in the
  // middle of the drag.
  await page.mouse.down();
  /** The page hears of each place with the next movement only. */
  const over = async (target: Locator, position: { x: number; y: number }) => {
    await target.hover({ position, force: true });
    await target.hover({ position: { ...position, y: position.y + 1 }, force: true });
  };
  // Over a tab that tab is marked, over the empty strip the strip itself, and over the content
  // nothing. Let go over its own pane's content, Birch stays where it was.
  await over(tab('Ash'), { x: 20, y: 10 });
  await expect.poll(() => marked.allTextContents()).toEqual(['Ash']);
  await over(strip, { x: 600, y: 10 });
  await expect.poll(() => marked.getAttribute('role')).toBe('tablist');
  await over(page.getByRole('tabpanel').last(), { x: 300, y: 100 });
  await expect.poll(() => marked.count()).toBe(0);
  await page.mouse.up();
  await expect.poll(strips).toEqual(['New conversation Ash Birch*']);
});

test('the Tab key goes from a pane’s tabs to what they show, and on to the next pane', async () => {
  await button('Split workspace right').click();
  await page.getByRole('tab', { name: 'Birch', exact: true }).focus();
  const places: (string | undefined)[] = [];
  while (places.length < 4) {
    await page.keyboard.press('Tab');
    // The role property reflects the written attribute, so a plain button gives null and is passed
    // over. The loop ends at the fourth element that has a role.
    const role = await page.evaluate(() => document.activeElement?.role);
    if (role) places.push(role);
  }
  expect(places).toEqual(['tabpanel', 'tab', 'tabpanel', 'separator']);
});

test('four panes are the most, and a narrow area shows one of them', async () => {
  // Three splits, each started from pane 1, make four panes with three separators between them.
  for (const name of ['Split workspace right', 'Split workspace down', 'Split workspace right'])
    await button(name).click();
  expect(await button('Split workspace right').isDisabled()).toBe(true);
  expect(await page.getByRole('separator').count()).toBe(3);
  // 620 pixels is the smallest width that still shows all four; one pixel less leaves a single
  // pane and no separator.
  await page.setViewportSize({ width: 620, height: 560 });
  await expect.poll(() => page.getByRole('tablist').count()).toBe(4);
  await page.setViewportSize({ width: 619, height: 560 });
  await expect.poll(() => page.getByRole('tablist').count()).toBe(1);
  expect(await page.getByRole('separator').count()).toBe(0);
  await menu('Pane actions', 'Show pane 1');
  await expect.poll(strips).toEqual(['New conversation Ash Birch*']);
});

test('the empty strip moves the window, from five pixels on', async () => {
  await page.evaluate(() => {
    // Puts a recording function where the page looks for the window's drag function.
    const phases: string[] = [];
    Object.assign(window, {
      phases,
      trellane: { tabStripWindowDrag: (phase: string) => phases.push(phase) },
    });
  });
  const phases = () =>
    page.evaluate(() => (window as never as { phases: string[] }).phases.splice(0).join(' '));
  const strip = await page.getByRole('tablist').boundingBox();
  if (!strip) throw new Error('The strip has no place.');
  const [x, y] = [strip.x + strip.width - 60, strip.y + 18];
  const drag = async (...distances: number[]) => {
    await page.mouse.move(x, y);
    await page.mouse.down();
    // Each distance counts from the starting point, not from the last position: 4, 5, 3 ends three
    // pixels from where it began.
    for (const distance of distances) await page.mouse.move(x + distance, y);
    await page.mouse.up();
  };
  await drag(4);
  expect(await phases()).toBe('begin end');
  await drag(4, 5, 3);
  expect(await phases()).toBe('begin move move move end');
  // 30 pixels from the left lies a tab, and a press there must not start moving the window.
  await page.mouse.dblclick(strip.x + 30, y);
  expect(await phases()).toBe('');
});
