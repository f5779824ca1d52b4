/*
 * Takes one change the whole way, from connecting GitHub in the app's window to an approved Action
 * whose result is compared on the website and in the repository. The app, its cloud, a local
 * GitHub and the example web servers run together, and the test moves between the window, a
 * visitor that opens the links meant for the person's browser, and direct requests. The order
 * matters: the repository has to exist before access to it can be given, and the theme is seeded
 * before the Action is approved. Without an SSH server nothing is started and the test is skipped.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../cloud/actions/index.ts';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { signInCookie } from '../cloud/test-cloud.ts';
import { actionRequests, websiteSourceRequests } from '../shared/cloud/index.ts';
import { freePort } from '../stand-ins/free-port.ts';
import { startGitHub } from '../stand-ins/services/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { connectAt, createVisitor } from './support/github.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const THEME = 'wp-content/themes/harbor';
const REPOSITORY = 'vale-studio/orchard-lane';

let gitHub: Awaited<ReturnType<typeof startGitHub>>;
let started: Awaited<ReturnType<typeof startSignedIn>>;
let websites: Awaited<ReturnType<typeof serveExampleWebsites>>;
beforeAll(async () => {
  if (!hasSshServer) return;
  // The port is picked first because the return address given to GitHub and the app itself must
  // agree on it.
  const port = await freePort();
  gitHub = await startGitHub({
    folder: mkdtempSync(join(tmpdir(), 'github-')),
    returnsTo: `http://localhost:${port}/github/connected`,
  });
  const { folder } = placeAiTools();
  const options = { port, gitHubApp: gitHub.settings };
  started = await startSignedIn({ ...startedOnce, TRELLANE_AI_TOOLS: folder }, options);
  websites = await serveExampleWebsites(started.cloud);
  await connectAiTool(started.app.page, 'Claude');
});
afterAll(async () => {
  // What was not started, because setup was left early or failed halfway, is passed over here.
  await started?.stop();
  await websites?.close();
  await gitHub?.close();
});

test.skipIf(!hasSshServer)(
  'a person connects GitHub, makes a repository there, lets Trellane in, and publishes a change by an Action',
  async () => {
    const { app, cloud } = started;
    const { page } = app;
    const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
    /** Where the app leads the person's own browser. */
    const leads = async (begin: () => Promise<void>) => {
      // The count is noted before the press, so that a link opened earlier is not taken for the
      // new one.
      const before = app.opened().length;
      await begin();
      await expect.poll(() => app.opened().length).toBeGreaterThan(before);
      return app.opened().at(-1) ?? '';
    };
    await press('Orchard Lane');
    await press('Get started');
    const visit = createVisitor();
    const { question } = await connectAt(
      visit,
      await leads(() => press('Connect GitHub')),
      'robin-vale',
    );
    expect(question).toContain(`Connect @robin-vale to ${EXAMPLE_ACCOUNT}?`);
    await press('Set up a website');
    await page.getByText('Orchard VPS connected').waitFor();
    await press('Continue');
    await page.getByRole('heading', { name: 'Choose your website', exact: true }).waitFor();
    await press('Continue');

    // This first attempt is meant to be refused, as nothing has been allowed for the vale-studio
    // account yet.
    await page.getByLabel('New private repository').fill(REPOSITORY);
    await press('Create private repository');
    await page
      .getByText('GitHub does not let Trellane make a repository in vale-studio.')
      .waitFor();
    const settings = await visit(await leads(() => press('Manage repository access')));
    // Allows selected repositories without naming one. That is enough to make a repository but not
    // to reach it, so the next press ends at the request for access.
    await visit(settings.address, { account: 'vale-studio', choice: 'selected' });
    await press('Create private repository');
    await page.getByText('Allow Trellane access').waitFor();
    // The id exists only now that the repository is made, which is why the same choice is sent a
    // second time with it.
    const [repository] = gitHub.world.records.repositories;
    const choice = { account: 'vale-studio', choice: 'selected', repository: `${repository?.id}` };
    await visit(settings.address, choice);
    await press('Check repository access');
    await page.getByText('Repository connected').waitFor();

    const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
    const { id: site, workspace_id: org } = await cloud.database
      .selectFrom('websites')
      .select(['id', 'workspace_id'])
      .where('name', '=', 'Orchard Lane')
      .executeTakeFirstOrThrow();
    const home = websites.servers['vps.orchardlane.example']?.home ?? '';
    const style = join(home, 'orchardlane.example/public_html', THEME, 'style.css');
    const content = readFileSync(style, 'base64');
    const files = [{ path: 'style.css', content, executable: false }];
    const body = { revision: null, files };
    await person.ask(websiteSourceRequests.seed, { org, site, body });
    // The Action is placed directly, already waiting for approval. The insert names no revision,
    // so the revision 1 in the decision below relies on what the table fills in.
    const { id: task } = await cloud.database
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
    await person.ask(actionRequests.decide, {
      org,
      task,
      body: { action: 'approve', revision: 1 },
    });
    const status = async () => (await person.ask(actionRequests.read, { org, task })).task.status;
    // Asked once a second for up to 240 seconds. That is less than the 400 seconds of the whole
    // test, so an Action that hangs fails here, with its last status.
    await expect.poll(status, { timeout: 240_000, interval: 1000 }).toBe('ready_for_review');

    const there = ['--git-dir', repository ? gitHub.world.folderOf(repository) : ''];
    // --git-dir is an option of git itself and has to stand before the command.
    const git = (...order: string[]) =>
      execFileSync('git', [...there, ...order], { encoding: 'utf8' });
    // git lists the newest commit first. Without trim the line break at the end would add an empty
    // third entry.
    expect(git('log', '--format=%an: %s', 'main').trim().split('\n')).toEqual([
      'Robin Vale: Warmer colours',
      'Robin Vale: Start from the website’s theme',
    ]);
    // Neither side is trimmed, so the file on the website and the committed one must agree to the
    // last line break.
    expect(readFileSync(style, 'utf8')).toBe(git('show', 'main:style.css'));
  },
  400_000,
);
