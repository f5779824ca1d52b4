import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { startApp } from './support/app.ts';
import { untilKept } from './support/kept-words.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';

const SVG =
  '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><rect width="9" height="9"/></svg>';
const { folder, running } = placeAiTools();
const environment = { TRELLANE_AI_TOOLS: folder };
let cloudIsSilent = false;
let started: Awaited<ReturnType<typeof startSignedIn>>;

beforeAll(async () => {
  started = await startSignedIn(environment, {
    fault: () => (cloudIsSilent ? { kind: 'late', milliseconds: 30_000 } : undefined),
  });
  const { page } = started.app;
  await connectAiTool(page, 'Claude');
});
afterAll(async () => {
  await started?.app.stop();
  await started?.cloud.close();
});

const conversation = () => started.app.page.locator('.surface[data-shown]').last();
const button = (name: string) => started.app.page.getByRole('button', { name, exact: true });

async function say(text: string) {
  const field = conversation().getByLabel('Message Trellane');
  await field.fill(text);
  await field.press('Enter');
}

/** Asks to close the window, as its close button does. */
async function closeWindow() {
  const { page } = started.app;
  // Without a listener the test's own connection would answer the browser's question first.
  page.once('dialog', () => {});
  const session = await page.context().newCDPSession(page);
  void session.send('Page.close').catch(() => {});
}

/** The page may be gone before it can tell that it was pressed. */
const stopAndClose = () =>
  button('Stop and close')
    .click()
    .catch(() => {});

const ended = () => expect.poll(() => started.app.process.exitCode).not.toBe(null);

const newestReply = () =>
  started.cloud.database
    .selectFrom('messages')
    .select(['role', 'content', 'status'])
    .orderBy('position', 'desc')
    .limit(1)
    .executeTakeFirst();

/** The accesses to live websites that nobody has given back. */
const accesses = () => started.cloud.database.selectFrom('project_runs').select('id').execute();

test('a reply goes on while the page’s process dies and comes back', async () => {
  const { app } = started;
  await say('#slow\n#silent');
  await conversation().getByText('slow word 3').waitFor();
  const session = await app.page.context().newCDPSession(app.page);
  void session.send('Page.crash').catch(() => {});
  await app.rejoin();
  await conversation().getByText('slow word 8').waitFor();
  expect(await conversation().getByText('#silent').count()).toBe(1);
});

test('signing out asks before it stops a reply', async () => {
  const { page } = started.app;
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  await page.getByText('Replies and Actions at work: 1.').waitFor();
  await button('Stay signed in').click();
  await conversation().getByText('slow word 10').waitFor();
});

test('closing the window asks, and stops the reply only when told to', async () => {
  await closeWindow();
  await button('Keep open').click();
  await conversation().getByText('slow word 12').waitFor();
  await closeWindow();
  await stopAndClose();
  await ended();
  expect(await newestReply()).toMatchObject({ role: 'assistant', status: 'canceled' });
});

test('quitting asks the person, and waits until the stopped reply is saved', async () => {
  const { app, cloud } = started;
  started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  await conversation().getByText('Stopped', { exact: true }).waitFor();
  await say('#slow\n#silent');
  const reply = conversation().getByRole('article').last();
  await reply.getByText('slow word 3').waitFor();
  const { page } = started.app;
  await page.keyboard.press('Meta+q');
  await page.getByText('Replies and Actions at work: 1.').waitFor();
  await button('Keep open').click();
  await reply.getByText('slow word 5').waitFor();
  await page.keyboard.press('Meta+q');
  await stopAndClose();
  await ended();
  expect(await newestReply()).toMatchObject({ role: 'assistant', status: 'canceled' });
});

test('a system that ends the app waits for no answer', async () => {
  const { app, cloud } = started;
  started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  await conversation().getByText('Stopped', { exact: true }).last().waitFor();
  await say('#slow\n#silent');
  await conversation().getByRole('article').last().getByText('slow word 3').waitFor();
  await started.app.page.keyboard.press('Meta+q');
  await button('Keep open').waitFor();
  started.app.process.kill('SIGTERM');
  await ended();
  const reply = await newestReply();
  expect(reply).toMatchObject({ role: 'assistant', status: 'canceled' });
  expect(reply?.content).toContain('slow word 3');
});

const REPORT = '#report {"summary":"I looked."}';

/** A look at a website that waits for this computer, and goes on there until its file is written. */
async function addLook() {
  const { database } = started.cloud;
  const go = join(mkdtempSync(join(tmpdir(), 'look-')), 'go');
  const site = await database
    .selectFrom('websites')
    .innerJoin('workspaces', 'workspaces.id', 'workspace_id')
    .innerJoin('members', 'members.workspace_id', 'workspaces.id')
    .select(['websites.id', 'websites.workspace_id', 'user_id'])
    .where('websites.name', '=', 'Harbor Bakery')
    .where('role', '=', 'owner')
    .executeTakeFirstOrThrow();
  const { id } = await database
    .insertInto('tasks')
    .values({
      workspace_id: site.workspace_id,
      site_id: site.id,
      user_id: site.user_id,
      title: 'Links',
      origin: 'agent',
      phase: 'generate',
      status: 'queued',
      waiting: true,
      queued_at: new Date(),
      source: JSON.stringify({
        kind: 'skill',
        skill: { id: 'links', name: 'Links', version: 1, instructions: '# Links', files: {} },
        instance: { parameters: {}, extraContext: `#think ${go}\n${REPORT}` },
      }),
      selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const status = async () =>
    (
      await database
        .selectFrom('tasks')
        .select('status')
        .where('id', '=', id)
        .executeTakeFirstOrThrow()
    ).status;
  return { id, go, status };
}

test('a look at a website that the end of the app cuts off begins anew at its next start', async () => {
  const { app, cloud } = started;
  const { go, status } = await addLook();
  for (const isFirst of [true, false]) {
    started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
    await expect.poll(running).not.toEqual([]);
    if (!isFirst) writeFileSync(go, '');
    await expect.poll(status).toBe(isFirst ? 'in_progress' : 'complete');
    started.app.process.kill('SIGTERM');
    await ended();
    expect(await status()).toBe(isFirst ? 'queued' : 'complete');
  }
});

test('a look that is stopped while the cloud says nothing has ended for good, also after a restart', async () => {
  const { app, cloud } = started;
  const { id, status } = await addLook();
  const start = () => startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  started.app = await start();
  await expect.poll(running).not.toEqual([]);
  await started.app.page.evaluate((task) => {
    location.hash = `#/actions?section=${task}`;
  }, id);
  await button('Stop').waitFor();
  cloudIsSilent = true;
  await button('Stop').click();
  await started.app.page.getByText('Stopping…').waitFor();
  await expect.poll(running).toEqual([]);
  started.app.process.kill('SIGTERM');
  await ended();
  expect(await status()).toBe('in_progress');
  cloudIsSilent = false;
  started.app = await start();
  await expect.poll(status).toBe('backlog');
  expect(running()).toEqual([]);
  await started.app.stop();
});

test('a killed app loses no word that was on the screen, and leaves nothing running', async () => {
  const { app, cloud } = started;
  started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  await say('#say First\n#edit notes.md Hello\n#say Second\n#edit notes.md Hello\n#repeats');
  await conversation().getByText('I try it again and again.').waitFor();
  const shown = await conversation().getByRole('article').last().locator('.markdown').innerText();
  started.app.process.kill('SIGKILL');
  await expect.poll(() => started.app.process.signalCode).toBe('SIGKILL');
  expect(running()).toHaveLength(1);
  expect(await accesses()).toHaveLength(1);

  started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  const reply = conversation().getByRole('article').last();
  await reply.getByText('This response was interrupted.', { exact: false }).waitFor();
  await reply.getByRole('button', { name: 'Continue work' }).waitFor();
  expect(await reply.locator('.markdown').innerText()).toBe(shown);
  expect(shown).toMatch(/^First.*Second.*I try it again and again\.$/s);
  expect(await newestReply()).toMatchObject({ role: 'assistant', status: 'canceled' });
  await expect.poll(running).toEqual([]);
  await expect.poll(accesses).toEqual([]);

  await started.app.stop();
});

test('what was typed outlasts the end of everything, and a quit right after the last key', async () => {
  const start = async () => {
    const { app, cloud } = started;
    started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  };
  const field = () => conversation().getByLabel('Message Trellane');
  await start();
  await started.app.page.getByRole('button', { name: 'New conversation', exact: true }).click();
  const picture = { name: 'photo.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(SVG) };
  await conversation().locator('input[type=file]').setInputFiles(picture);
  await conversation().getByRole('button', { name: 'Remove photo.svg' }).waitFor();
  await field().fill('Half a');
  await untilKept(started.app.page, 'Half a');
  await untilKept(started.app.page, 'photo.svg');
  await started.app.kill();

  await start();
  await expect.poll(() => field().inputValue()).toBe('Half a');
  await conversation().getByRole('button', { name: 'Remove photo.svg' }).click();
  await field().press('End');
  await started.app.page.keyboard.type(' thought');
  await started.app.stop();
});

test('quitting while the cloud says nothing takes a moment, and asks nothing', async () => {
  const { app, cloud } = started;
  started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  const field = conversation().getByLabel('Message Trellane');
  await expect.poll(() => field.inputValue()).toBe('Half a thought');
  await say('#edit .trellane/context/late.md Written late.\n#stubborn');
  await conversation()
    .getByRole('article')
    .last()
    .getByText('I ignore the terminate signal')
    .waitFor();
  cloudIsSilent = true;
  started.app.process.kill('SIGTERM');
  await ended();
});

test('what an agent wrote before the quit reaches the cloud by itself', async () => {
  const { app, cloud } = started;
  cloudIsSilent = false;
  started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
  const written = () =>
    cloud.database
      .selectFrom('documents')
      .select('path')
      .where('content', 'like', '%Written late.%')
      .execute();
  await expect.poll(written).toEqual([{ path: 'late.md' }]);
});

test('whoever signs out while the cloud says nothing is out at once', async () => {
  const { page } = started.app;
  cloudIsSilent = true;
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  // The cloud’s answer would come after half a minute.
  const atOnce = { timeout: 10_000 };
  await expect.poll(() => page.getByText('Harbor Bakery').count(), atOnce).toBe(0);
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  expect(await page.getByRole('alert').count()).toBe(0);
});
