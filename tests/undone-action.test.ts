/*
 * Updates a plugin on an example website and then undoes that twice from the backup: the first
 * time its processes are killed midway, the second time it runs to the end. What counts is read
 * from the website's own files and from the status a visitor gets, beside the words in the window.
 * It is one long test because each stage starts from what the one before has left.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { REAL_WEBSITE } from '../shared/example-websites.ts';
import { talkIn } from './support/talk.ts';
import { canWorkOnWebsite, startWorkOnWebsite } from './support/work-on-website.ts';

describe.skipIf(!canWorkOnWebsite)('an Action that a person undoes', () => {
  let started: Awaited<ReturnType<typeof startWorkOnWebsite>>;
  beforeAll(async () => {
    started = await startWorkOnWebsite();
  });
  afterAll(() => started?.stop());

  /** Ends all that brings the website back, as a restart of its server does. */
  function cutOff() {
    // Under /proc the folders with a number for a name are the running processes, which ties this
    // test to Linux.
    for (const id of readdirSync('/proc').filter((name) => /^\d+$/.test(name)))
      try {
        const values = readFileSync(`/proc/${id}/environ`, 'utf8').split('\0');
        // The entries are compared whole and both must be there, so processes with another home
        // are left alone. SIGKILL cannot be caught, so none of them gets to tidy up.
        if (values.includes(`HOME=${started.example.home}`) && values.includes('undo='))
          process.kill(Number(id), 'SIGKILL');
      } catch {
        // It has ended by itself.
      }
  }

  test('leaves the website open, also where its server was cut off, and is gone in the end', async () => {
    const { app, example } = started;
    const { page } = app;
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    const patience = { timeout: 240_000 };
    const title = 'Update the plugin Simple Forms';
    const website = join(example.home, 'harborbakery.example/public_html');
    // Reads the plugin's file anew at every call and gives undefined where it has no version line.
    const version = () =>
      /^Version: (.*)$/m.exec(
        readFileSync(join(website, 'wp-content/plugins/simple-forms/simple-forms.php'), 'utf8'),
      )?.[1];
    const isClosed = () => existsSync(join(website, '.maintenance'));
    const visitors = () =>
      new Promise((seen) => {
        // Goes to this machine directly and names the website in the Host header, so its name need
        // not resolve. The body is drained, as otherwise the response would stay open.
        const { host, port } = new URL(example.addressOf(REAL_WEBSITE));
        get({ host: '127.0.0.1', port, headers: { host } }, (page) => {
          page.resume();
          seen(page.statusCode);
        });
      });
    async function undo() {
      await button('Actions').first().click();
      // The Action may still be open from the time before; pressing its title is needed only where
      // the button is not there yet.
      if (!(await button('Undo with the backup').count())) await button(title).first().click();
      await button('Undo with the backup').dblclick(patience);
      await page.getByText('The whole website', { exact: true }).click(patience);
      await button('Continue').click();
    }

    const former = version();
    await button('Actions').first().click();
    await page
      .locator('li')
      .filter({ hasText: title })
      .getByText('Approve', { exact: true })
      .click();
    await expect.poll(version, patience).not.toBe(former);
    // Younger than the backup, so the undo has to announce it as something that is there now, and
    // its fate shows whether files were touched.
    writeFileSync(join(website, 'later.txt'), 'written since');

    await undo();
    await page.getByText('now:  ./later.txt').waitFor();
    // Looks every 20 milliseconds, since the website may be closed only briefly and the cut has to
    // fall into that time.
    await expect.poll(isClosed, { ...patience, interval: 20 }).toBe(true);
    cutOff();
    // It opens by itself.
    await page.getByText('Harbor Bakery is open, as it was before.').waitFor(patience);
    expect(await visitors()).toBe(200);
    // The undo that was cut off has changed nothing: the updated version and the later file are
    // both still there.
    expect(version()).not.toBe(former);
    expect(existsSync(join(website, 'later.txt'))).toBe(true);

    await undo();
    await page.getByText(/is as the backup has it\. For 30 days/).waitFor(patience);
    expect(await visitors()).toBe(200);
    expect(version()).toBe(former);
    // No Action names it any more: whoever wants another day after all finds it in the conversation.
    await talkIn(() => started).say('#command cat website-context.md');
    await page.getByText(/"backupsHere": \[\s*\{\s*"at": "20/).waitFor(patience);

    // It is done again only once its person says so, and has a backup of its own then.
    await button('Actions').first().click();
    // The row offers Approve again, but the undo must be gone from it: that backup belonged to the
    // run that was taken back.
    const row = page.locator('li').filter({ hasText: title });
    await row
      .getByText(/The website was brought back from a backup on .*, after this was done\./)
      .waitFor();
    expect(await row.getByRole('button', { name: 'Approve', exact: true }).count()).toBe(1);
    await row.getByRole('button', { name: title, exact: true }).click();
    // What the page knew before may stand there for a moment.
    await expect.poll(() => button('Undo with the backup').count()).toBe(0);
  }, 600_000);
});
