import { mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeOlderContext } from '../cloud/seed/index.ts';
import { bundle } from '../content/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { colleagueSaves } from './support/colleague.ts';
import { serveInstallers } from './support/installers.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';

const { folder, running, crash } = placeAiTools();
let started: Awaited<ReturnType<typeof startSignedIn>>;
let installers: Awaited<ReturnType<typeof serveInstallers>>;

beforeAll(async () => {
  const gitFolder = mkdtempSync(join(tmpdir(), 'repositories-'));
  installers = await serveInstallers();
  const environment = { TRELLANE_AI_TOOLS: folder, ...installers.environment };
  started = await startSignedIn(environment, { gitFolder });
  await placeOlderContext({ database: started.cloud.database, gitFolder });
});
afterAll(async () => {
  await started?.stop();
  installers?.close();
});

test.each([
  ['Claude', 'claude', 'Sign in with Claude Code to continue'],
  ['ChatGPT', 'codex', 'Sign in to Codex with ChatGPT'],
])(
  'one press installs and connects %s, and it can be signed out again',
  async (name, program, signedOut) => {
    const { page } = started.app;
    const place = join(folder, program);
    renameSync(place, `${place}.away`);
    await page.getByRole('button', { name: 'Choose workspace' }).click();
    await page.getByRole('menuitem', { name: 'Settings' }).click();
    const tool = page.getByRole('group', { name });
    for (const [answer, sentence] of [
      ['breaks', 'could not download the AI connection software'],
      ['leads elsewhere', 'returned an unexpected destination'],
    ] as const) {
      installers.next = answer;
      await tool.getByRole('button', { name: 'Connect' }).click();
      await page.getByRole('alert').getByText(sentence).waitFor();
    }
    installers.next = { script: `mv '${place}.away' '${place}'` };
    await tool.getByRole('button', { name: 'Connect' }).click();
    await tool.getByText(`${program}@stand-in.example`).waitFor();

    await tool.getByRole('button', { name: 'Sign out' }).click();
    await tool.getByRole('button', { name: 'Sign out' }).last().click();
    await tool.getByText(signedOut).waitFor();
    await expect.poll(running).toEqual([]);
  },
);

const WEBSITE = 'North Trail Outfitters';

/** Leads to the context of a website that follows an older template. */
async function openOlderContext() {
  const { page } = started.app;
  await started.cloud.database
    .updateTable('repositories')
    .set({ template_version: '0.9.0' })
    .execute();
  await page.getByRole('button', { name: WEBSITE, exact: true }).click();
  await page.getByRole('tab', { name: 'Website files' }).click();
  await page.getByRole('button', { name: 'Repository settings' }).click();
  await page.getByRole('tab', { name: 'Study', exact: true }).click();
  await page.getByText(/Version 0\.9\.0 · Version .* available/).waitFor();
  return page;
}

/** The AI that reads this context works until there is such a file. */
const thinksUntil = (file: string) =>
  colleagueSaves(started, 'trellane.md', (text) => `${text}\n#think ${file}\n`, WEBSITE);

test.each(['Claude', 'ChatGPT'] as const)(
  '%s brings an older context up to the newest template',
  async (connection) => {
    await connectAiTool(started.app.page, connection);
    const page = await openOlderContext();
    await page.getByRole('button', { name: 'Upgrade context' }).click();
    await page.getByText('Website context upgraded.').waitFor();
    await page.getByText(/· Up to date/).waitFor();
  },
);

test('an upgrade of a context goes on while its page is closed, and whoever comes back can cancel it', async () => {
  const go = join(mkdtempSync(join(tmpdir(), 'upgrade-')), 'go');
  const page = await openOlderContext();
  const version = page.getByRole('region', { name: 'Context version' });
  const cancel = version.getByRole('button', { name: 'Cancel upgrade' });
  const leaveAndReturn = async () => {
    await page.getByRole('tab', { name: 'Connections', exact: true }).click();
    await version.waitFor({ state: 'detached' });
    await page.getByRole('tab', { name: 'Study', exact: true }).click();
    // What stands above moves the upgrade down once it has been read, and a press would miss it.
    await page.getByRole('region', { name: 'Website study' }).getByRole('combobox').waitFor();
  };
  await thinksUntil(go);

  await page.getByRole('button', { name: 'Upgrade context' }).click();
  await cancel.waitFor();
  await leaveAndReturn();
  await cancel.click();
  await page.getByRole('button', { name: 'Upgrade context' }).click();
  await cancel.waitFor();
  await leaveAndReturn();
  await cancel.waitFor();
  writeFileSync(go, '');
  await page.getByText('Website context upgraded.').waitFor();
  await page.getByText(/· Up to date/).waitFor();
});

test('an AI tool that crashes on the way leaves an older context as it is', async () => {
  await thinksUntil(join(folder, 'never'));
  const page = await openOlderContext();
  const heads = () =>
    started.cloud.database.selectFrom('repositories').select(['id', 'head']).execute();
  const before = await heads();
  await page.getByRole('button', { name: 'Upgrade context' }).click();
  const version = page.getByRole('region', { name: 'Context version' });
  for (; !(await version.getByRole('alert').isVisible()); await pause(20)) crash();
  await page.getByText(/Version 0\.9\.0 · Version .* available/).waitFor();
  expect(await heads()).toEqual(before);

  // A colleague's upgrade leaves nothing to complain of.
  const { version: template_version } = bundle.template;
  await started.cloud.database.updateTable('repositories').set({ template_version }).execute();
  await page.getByRole('tab', { name: 'Connections', exact: true }).click();
  await page.getByRole('tab', { name: 'Study', exact: true }).click();
  await page.getByText(/· Up to date/).waitFor();
  // The app tells of the last one a moment later.
  await pause(500);
  expect(await version.getByRole('alert').isVisible()).toBe(false);
});
