/*
 * Measures two ratios against a real browser and a test cloud: how long the Actions page takes to
 * open with many Actions as against few, and how long a repeated read of it takes. Each size gets
 * its own person and workspace, filled beforehand; the functions handed to ratioOf then do only
 * the repeated part.
 */
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { startTestCloud } from '../../cloud/test-cloud.ts';
import { actionRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { openWindow, signInWindow } from '../../tests/support/window.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { ratioOf, timed } from '../measuring.ts';

const OPENINGS = 15;
const LIMIT = 2;
const READS = 100;
const READ_LIMIT = 1.5;
/** Long before the page was opened. */
const LONG_AGO = new Date(Date.UTC(2026, 0, 1));

/** Years of Actions open like those of a month, and cost as little while their page stays open. */
export async function measure() {
  const cloud = await startTestCloud({
    webFolder: fileURLToPath(new URL('../../dist/renderer', import.meta.url)),
  });
  const browser = await chromium.launch({ executablePath: process.env.TRELLANE_CHROMIUM });

  async function workspaceWith(actions: number) {
    const email = `with-${actions}@example.com`;
    const person = await cloud.person(email);
    const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
    const sites = await fillWorkspace(cloud, org, person.user.id, { websites: 5, chats: 1 });
    // Every third Action needs approval, so 3,000 hold 1,000 of them and 30 hold 10. The shares
    // stay alike, and only the amount differs.
    const rows = Array.from({ length: actions }, (_, index) => ({
      workspace_id: org,
      site_id: sites[index % sites.length] ?? '',
      title: `Action ${index}`,
      details: 'Every plugin, one after the other. '.repeat(30),
      status: index % 3 ? ('complete' as const) : ('needs_approval' as const),
      origin: 'agent',
      source: JSON.stringify({ kind: 'skill', skill: { id: 's', name: 'Updates', version: 1 } }),
      changed_at: LONG_AGO,
    }));
    // In portions, as 20,000 rows of eight values would otherwise put 160,000 values into one
    // statement.
    for (let start = 0; start < actions; start += 1000)
      await cloud.database
        .insertInto('tasks')
        .values(rows.slice(start, start + 1000))
        .execute();
    return { email, person, org };
  }

  /** The same page again, as it reads it every few seconds. */
  async function readingWith(actions: number) {
    const { person, org } = await workspaceWith(actions);
    const query = { agentSources: '1', only: 'recent' } as const;
    // This first read is not timed. It yields the moment that the timed reads send as since, and
    // as all rows changed long before, they ask for changes where there are none.
    const { recent } = await person.ask(actionRequests.list, { org, query });
    const again = { org, query: { ...query, since: recent?.until } };
    return () => timed(() => person.ask(actionRequests.list, again));
  }

  async function windowWith(actions: number) {
    const { email } = await workspaceWith(actions);
    const { page, context } = await openWindow(browser, cloud);
    await signInWindow({ page, context }, cloud, email);
    // Leaves for another page first, so that Actions is not already open when its button is
    // pressed. Switching and reloading stay outside the time, which openActions takes itself.
    return async () => {
      await page.getByRole('button', { name: 'Team', exact: true }).first().click();
      await page.getByRole('button', { name: 'Invite a teammate' }).waitFor();
      // What was read before would show at once.
      await page.reload();
      await page.getByRole('button', { name: 'Invite a teammate' }).waitFor();
      const button = page.getByRole('button', { name: 'Actions', exact: true });
      return button.first().evaluate(openActions);
    };
  }

  const ratio = await ratioOf(await windowWith(3000), await windowWith(30), OPENINGS);
  const again = await ratioOf(await readingWith(20_000), await readingWith(100), READS);
  await browser.close();
  await cloud.close();
  return [
    { name: 'opening Actions with 3,000, to 30', ratio, limit: LIMIT },
    { name: 'the same Actions page again with 20,000, to 100', ratio: again, limit: READ_LIMIT },
  ];
}

/** Runs in the page, and answers how long it took until the first rows were laid out. */
async function openActions(button: Element) {
  // The function is sent to the page as text, so it can use nothing from this module. It looks
  // once a frame for a first title, then asks for a measurement, which forces the layout before
  // the clock is read.
  const start = performance.now();
  (button as HTMLElement).click();
  while (!document.querySelector('.action-title')) await new Promise(requestAnimationFrame);
  document.body.getBoundingClientRect();
  return performance.now() - start;
}
