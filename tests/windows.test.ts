import { appendFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../cloud/actions/index.ts';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { signInCookie } from '../cloud/test-cloud.ts';
import { actionRequests, workspaceRequests } from '../shared/cloud/index.ts';
import { EXAMPLE_HOSTINGS } from '../shared/example-websites.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const [{ hostname }] = EXAMPLE_HOSTINGS;
const THEME = 'wp-content/themes/harbor';

let started: Awaited<ReturnType<typeof startSignedIn>>;
let example: Awaited<ReturnType<typeof serveExampleWebsites>>;
let person: ReturnType<typeof started.cloud.caller>;
/** A workspace without websites. */
let org: string;
beforeAll(async () => {
  if (!hasSshServer) return;
  const { folder } = placeAiTools();
  started = await startSignedIn({
    ...startedOnce,
    TRELLANE_PLATFORM: 'windows',
    TRELLANE_AI_TOOLS: folder,
  });
  example = await serveExampleWebsites(started.cloud);
  const { cloud, app } = started;
  await connectAiTool(app.page, 'Claude');
  person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const body = { name: 'New studio' };
  org = (await person.ask(workspaceRequests.create, { body })).id;
  await app.page.reload();
  await app.page.getByRole('button', { name: 'Choose workspace' }).click();
  await app.page.getByRole('menuitem', { name: body.name }).click();
});
afterAll(async () => {
  await started?.stop();
  await example?.close();
});

test.skipIf(!hasSshServer)(
  'on Windows a person connects their first website by its server, and a change of theirs goes live',
  async () => {
    const { page } = started.app;
    const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
    await press('Get started');
    await press('Website setup');
    await page.getByText('“Custom VPS / other hosting”').waitFor();
    await press('Connect hosting');
    await page.getByLabel('Hosting server address').fill(hostname);
    await page.getByLabel('SSH username').fill(example.servers[hostname]?.username ?? '');
    await press('Create Trellane access key');
    const key = await page.getByLabel(/^Add this public key/).inputValue();
    mkdirSync(join(example.home, '.ssh'), { recursive: true });
    appendFileSync(join(example.home, '.ssh/authorized_keys'), `${key}\n`);
    await press('Check server identity');
    await page.getByText(example.servers[hostname]?.fingerprint ?? '').waitFor();
    await page.getByRole('checkbox').check();
    await press('Verify access and find websites');
    await press('Continue');
    await page.getByRole('button', { name: 'Add website', exact: true }).waitFor();
    await page.getByText('has 5 websites now').waitFor();
    await press('Add website');
    await page.getByRole('button', { name: 'Continue', exact: true }).click();
    await page.getByLabel('New private repository').fill('robin-vale/harbor');
    await press('Create private repository');
    await page.getByText('Repository connected').waitFor();
    const routes = page.getByRole('radiogroup');
    expect(await routes.getByRole('radio').count()).toBe(2);
    await press('Set up workflow');
    await press('Proceed');
    await page.getByText('Active workflow: Direct to production.').waitFor({ timeout: 90_000 });
    await press('Continue');
    await page.getByRole('button', { name: 'Study website', exact: true }).click();
    await page.getByText('100% documentation coverage').waitFor({ timeout: 90_000 });

    const { id: site } = await started.cloud.database
      .selectFrom('websites')
      .select('id')
      .where('workspace_id', '=', org)
      .executeTakeFirstOrThrow();
    const { id: task } = await started.cloud.database
      .insertInto('tasks')
      .values({
        workspace_id: org,
        site_id: site,
        title: 'Warmer colours',
        details: `#edit source/style.css /* Warmer */\n#deploy ${THEME}`,
        target: 'style.css',
        status: 'needs_approval',
        origin: 'human',
        source: JSON.stringify(CONVERSATION_SOURCE),
        selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    await press('Actions');
    await page.getByText('No backup of the whole website is made before an Action').waitFor();
    await press('Approve');
    const status = async () => (await person.ask(actionRequests.read, { org, task })).task.status;
    await expect.poll(status, { timeout: 240_000, interval: 1000 }).toBe('ready_for_review');
    const folder = join(example.home, 'harborbakery.example/public_html', THEME);
    expect(readFileSync(join(folder, 'style.css'), 'utf8')).toContain('/* Warmer */');
    // Its database was copied there before.
    expect(readdirSync(join(example.home, 'db-backups'))).toEqual([
      expect.stringMatching(/^localhost-harborbakery_example-wp_-db-\d{8}\.sql\.gz$/),
    ]);
  },
  600_000,
);
