import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Fault } from '../../cloud/http/faults.ts';
import { placeExampleRepositories } from '../../cloud/seed/index.ts';
import { placeAiTools } from './ai-tools.ts';
import { startApp } from './app.ts';
import { connectAiTool, startSignedIn } from './signed-in-app.ts';
import { talkIn } from './talk.ts';
import { hasSshServer, serveExampleWebsites } from './website-server.ts';

/** The agent of this connection steers the app and records its work, as people ask it to. */
export function testAgentWork(connection: 'Claude' | 'ChatGPT') {
  // Runs while tests are being registered, before beforeAll, and also points HOME and TMPDIR of
  // this process at fresh folders. The folder is kept in the environment because the restart test
  // must start the app again with the same tools.
  const { folder } = placeAiTools();
  const environment = { TRELLANE_AI_TOOLS: folder };
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let server: Awaited<ReturnType<typeof serveExampleWebsites>> | undefined;
  /** How the next request to such a path fails. */
  let fault: { path: RegExp; fault: Fault } | undefined;
  // Both stay empty until beforeAll has read them, so use them inside tests or in functions that
  // tests call, not while tests are being registered.
  let [org, bakery] = ['', ''];

  beforeAll(async () => {
    started = await startSignedIn(environment, {
      // Decides for a request whether it fails. Requests other than POST, and paths that do not
      // match, pass untouched and leave the prepared fault waiting.
      fault(method, path) {
        if (method !== 'POST' || !fault?.path.test(path)) return;
        const { fault: kind } = fault;
        // Cleared before it is returned, so one prepared fault hits one request and a repeat of
        // that request gets through.
        fault = undefined;
        return kind;
      },
    });
    await placeExampleRepositories(started.cloud);
    if (hasSshServer) server = await serveExampleWebsites(started.cloud);
    const { page } = started.app;
    await connectAiTool(page, connection);
    // The parentheses are needed: without them the line would begin a block instead of assigning
    // to the two outer variables.
    ({ workspace_id: org, id: bakery } = await started.cloud.database
      .selectFrom('websites')
      .select(['workspace_id', 'id'])
      .where('name', '=', 'Harbor Bakery')
      .executeTakeFirstOrThrow());
  });
  // The app stops before the cloud it talks to. The optional calls let this run even when setup
  // failed before there was an app or a server.
  afterAll(async () => {
    await started?.app.stop();
    await started?.cloud.close();
    server?.close();
  });

  // Takes a function rather than the value, since nothing has started yet at this point.
  const { conversation, button, say, savedReply } = talkIn(() => started);
  // Looks up the page at each call, so it also works on the app that replaces a killed one. The
  // exact name keeps longer button names that contain this one from matching.
  const choose = (name: string) =>
    started.app.page.getByRole('button', { name, exact: true }).click();
  // Builds one line of a message, for example #tool trellane_navigate {"page":"team"}. JSON
  // escapes line breaks inside values, so a call stays on a single line and several can be joined
  // into one message.
  const tool = (name: string, args: object) => `#tool ${name} ${JSON.stringify(args)}`;
  // Sends the lines as one message and resolves to the text of its saved reply, which is looked up
  // by that same message. Where a reply stops to ask for permission, callers keep the promise and
  // await it after answering the dialog.
  const told = async (...lines: string[]) => {
    const message = lines.join('\n');
    await say(message);
    return (await savedReply(message)).content;
  };

  test('an asked-for page opens when the reply has ended, unless the person went elsewhere', async () => {
    const { page } = started.app;
    const settings = { workspaceId: org, siteId: bakery, section: 'repositories' };
    await say(`${tool('trellane_website_settings', settings)}\n#silent`);
    await conversation().getByText('trellane_website_settings answered').waitFor();
    // count() does not wait, so this means something only because the tool's answer is already on
    // screen. The reply is still open here, and the page must not have changed yet.
    expect(await page.getByRole('tab', { name: 'Repository' }).count()).toBe(0);
    await button('Stop response').click();
    await page.getByRole('tab', { name: 'Repository', selected: true }).waitFor();

    await choose('Back to conversation');
    await say(`${tool('trellane_navigate', { page: 'team' })}\n#silent`);
    await conversation().getByText('trellane_navigate answered').waitFor();
    // Leaving for another website and coming back ends where it began, yet it must count as having
    // gone elsewhere.
    await choose('Pinewood Dental');
    await choose('Harbor Bakery');
    await button('Stop response').click();
    await page.locator('.status-bar').getByText('Ready').waitFor();
    // Whoever is led elsewhere is so within a moment.
    await page.waitForTimeout(1000);
    // Absence cannot be waited for, hence the pause before this single look.
    expect(await page.getByRole('heading', { name: 'Team' }).count()).toBe(0);
  });

  test('what the agent can put right it reads, and does right in the same reply', async () => {
    const note = (message: string) =>
      tool('trellane_report_progress', { kind: 'working', message });
    const ask = (...answers: string[]) =>
      tool('trellane_ask', { question: 'Which colour?', answers });
    // Three calls that break a rule, each followed later by its corrected form: 300 characters
    // where 240 are allowed, a module that is not in the guide, and one answer where two to four
    // are needed.
    const text = await told(
      note('x'.repeat(300)),
      tool('trellane_help', { path: 'colours.md' }),
      ask('Green'),
      note('Looking for colours'),
      tool('trellane_help', { path: 'trellane.md' }),
      ask('Green', 'Blue'),
    );
    expect(text).toMatch(/refused: \{"error":"A progress note has .+1 to 240 characters/);
    expect(text).toContain('refused: {"error":"Choose an exact module from trellane.md."}');
    expect(text).toContain('refused: {"error":"Give two to four answers');
    expect(text).toContain('answered: {"path":"trellane.md","content":"# Trellane app guide');
    // Six calls less three refusals leaves three answers, which also shows that a refusal does not
    // end the reply.
    expect(text.match(/answered/g)).toHaveLength(3);
    // Blue was offered only in the corrected question, so its button proves that this one reached
    // the person.
    await conversation().getByRole('button', { name: 'Blue', exact: true }).waitFor();
  });

  test('a rename that crosses the person’s own is refused, and theirs stays', async () => {
    const { database } = started.cloud;
    const chat = await database
      .selectFrom('chats')
      .select(['id', 'title'])
      .where('site_id', '=', bakery)
      .orderBy('created_at', 'desc')
      .executeTakeFirstOrThrow();
    // Changes the title behind the agent's back. The title read above is now out of date, and the
    // rename passes exactly that one as expectedTitle.
    await database
      .updateTable('chats')
      .set({ title: 'The person’s own' })
      .where('id', '=', chat.id)
      .execute();
    const rename = { workspaceId: org, chatId: chat.id, title: 'The agent’s' };
    const text = await told(tool('trellane_chat_rename', { ...rename, expectedTitle: chat.title }));
    expect(text).toContain('renamed elsewhere');
    const { title } = await database
      .selectFrom('chats')
      .select('title')
      .where('id', '=', chat.id)
      .executeTakeFirstOrThrow();
    expect(title).toBe('The person’s own');
  });

  test.skipIf(!hasSshServer)(
    'from a website’s conversation a command runs on another server, for whoever may work there',
    async () => {
      const { database } = started.cloud;
      const other = await database
        .selectFrom('websites')
        .select('hosting_id')
        .where('name', '=', 'Pinewood Dental')
        .executeTakeFirstOrThrow();
      // A function, so that each call carries a fresh requestId and counts as a new request, not
      // as a repeat of an earlier one. The command prints 42, a number that its own text does not
      // contain, so finding it shows that a shell worked it out; exit 3 shows that the exit code
      // comes back too.
      const command = () =>
        tool('trellane_app_operation', {
          workspaceId: org,
          requestId: randomUUID(),
          operation: 'hosting.server.execute',
          resourceId: other.hosting_id,
          data: { command: 'echo "It is $((40 + 2))"; exit 3' },
        });
      const { page } = started.app;
      const asked = page.getByRole('dialog', { name: 'Permission requested' });
      const answered = (answer: string) =>
        asked.getByRole('button', { name: answer, exact: true }).click();
      // Not awaited yet: the reply cannot end before the dialog is answered below.
      const declined = told(command());
      await asked.getByText('work on another server in this conversation').waitFor();
      await answered('Deny');
      expect(await declined).toContain('declined what would reach');
      const allowed = told(command());
      await answered('Allow');
      // The output sits inside JSON, so its line break appears as a backslash and an n, which is
      // what the doubled backslash matches.
      expect(await allowed).toMatch(/"exitCode":3,"stdout":"It is 42\\n"/);
      // Asked once, for this conversation and server.
      expect(await told(command())).toMatch(/"exitCode":3/);
      // Has no condition, so it changes each member in this cloud. The permission given above
      // still stands for the conversation, yet the next command must be refused because of the
      // role.
      await database.updateTable('members').set({ role: 'reviewer', all_sites: true }).execute();
      expect(await told(command())).toMatch(/refused: \{"error":"This hosting is not available/);
      // Later tests work as an owner again, so this must follow the refusal.
      await database.updateTable('members').set({ role: 'owner', all_sites: false }).execute();
    },
  );

  // Codex itself asks about each command first.
  test.skipIf(!hasSshServer || connection !== 'Claude')(
    'whoever lets a command into another website of the server has read whose that is, and is asked once',
    async () => {
      const { page } = started.app;
      const asked = page.getByRole('dialog', { name: 'Permission requested' });
      const answered = (answer: string) =>
        asked.getByRole('button', { name: answer, exact: true }).click();
      const ssh = '#command ssh -F .trellane/ssh-config trellane-site';
      const trail = '../../northtrail.example/public_html';
      // The single quotes keep the local shell from splitting at &&, so both cd and pwd run on the
      // server.
      const look = `${ssh} -- 'cd ${trail} && pwd'`;

      const declined = told(look);
      await asked.getByText('https://northtrail.example').waitFor();
      await asked.getByText(`cd ${trail} && pwd`).waitFor();
      await answered('Deny');
      expect(await declined).toContain('declined what would reach https://northtrail.example');

      // The same command, now handed to a remote bash through its input instead of as an argument.
      // It must be noticed there too, and asked about again, since the first request was denied.
      const byInput = told(
        `#command echo 'cd ${trail} && pwd' | ssh -F .trellane/ssh-config trellane-site bash`,
      );
      await asked.getByText('https://northtrail.example').waitFor();
      await answered('Allow');
      expect(await byInput).toMatch(/northtrail\.example\/public_html\n/);

      const { hosting_id: resourceId } = await started.cloud.database
        .selectFrom('websites')
        .select('hosting_id')
        .where('id', '=', bakery)
        .executeTakeFirstOrThrow();
      const operation = tool('trellane_app_operation', {
        workspaceId: org,
        requestId: randomUUID(),
        operation: 'hosting.server.execute',
        resourceId,
        data: { command: 'cd northtrail.example/public_html && pwd' },
      });
      // Nobody answers a dialog from here on, so another question would leave this reply hanging.
      // The trailing shell comment changes nothing in what runs, but gives the message a text of
      // its own, apart from the first one.
      expect(await told(`${look} # once more`)).toMatch(/northtrail\.example\/public_html\n/);
      // The permission also covers the app's own operation. Its output is JSON with an escaped
      // line break, while the command above gives a real one.
      expect(await told(operation)).toMatch(/northtrail\.example\/public_html\\n/);
    },
  );

  test('the agent reads the website’s repository, and gets its files to this computer', async () => {
    const gitHub = (operation: string, rest = {}) =>
      tool('trellane_github', { workspaceId: org, siteId: bakery, operation, ...rest });
    const text = await told(
      gitHub('status'),
      gitHub('files'),
      gitHub('checkout'),
      gitHub('seed', { sourcePath: 'theme' }),
    );
    expect(text).toMatch(/"binding":\{"repository":"[^"]+\/harbor-bakery"/);
    expect(text).toMatch(/"bound":true,"repository":"[^"]+","path":"[^"]+"/);
    expect(text).toContain('refused: {"error":"Choose a theme folder inside');
  });

  test('a repository that another website uses is taken only by whoever has read so', async () => {
    const { page } = started.app;
    const { database } = started.cloud;
    const known = await database
      .selectFrom('website_repositories')
      .selectAll()
      .where('site_id', '=', bakery)
      .executeTakeFirstOrThrow();
    const dental = await database
      .selectFrom('websites')
      .select('id')
      .where('name', '=', 'Pinewood Dental')
      .executeTakeFirstOrThrow();
    // Copies the bakery's row for the other website under a different name, which makes that
    // repository one that is already in use.
    const code = { ...known, site_id: dental.id, name: 'pinewood-dental' };
    await database.insertInto('website_repositories').values(code).execute();
    const repository = `${code.owner}/${code.name}`;
    const place = { workspaceId: org, siteId: bakery };
    const text = told(tool('trellane_github', { ...place, operation: 'select', repository }));
    const asked = page.getByRole('dialog', { name: 'Permission requested' });
    await asked.getByText('It holds the code of https://pinewooddental.example').waitFor();
    await asked.getByRole('button', { name: 'Deny', exact: true }).click();
    expect(await text).toContain('declined this repository');
    const bound = database.selectFrom('website_repositories').select('name');
    // The refusal must leave the earlier choice in place, so the bakery still has its one row with
    // the old name.
    expect(await bound.where('site_id', '=', bakery).execute()).toEqual([{ name: known.name }]);
  });

  test('a reply runs a skill once, waits for it and names the Actions that it proposed', async () => {
    const operate = (operation: string, rest: object) =>
      tool('trellane_app_operation', {
        workspaceId: org,
        requestId: randomUUID(),
        operation,
        siteId: bakery,
        ...rest,
      });
    const data = {
      name: 'Tidy up',
      description: 'Looks for what can go.',
      instructions: '# Tidy up\n\nName what nobody uses.',
      defaults: {},
      files: {},
      suggestedCadence: 'weekly',
    };
    // Needs a reply of its own, because the next message is built from the ids that this one
    // returns.
    const found = await told(
      tool('trellane_app_capabilities', {}),
      operate('skill.create', { data }),
    );
    const deviceId = /"deviceId":"([^"]+)"/.exec(found)?.[1];
    const skill = /"result":\{"id":"([^"]+)"/.exec(found)?.[1];
    // Reads up to the first pair of closing braces, so it relies on currentDesktop ending with a
    // nested object. Without a match the fallback gives an undefined selection, which JSON then
    // leaves out of the call.
    const { selection } = JSON.parse(/"currentDesktop":(\{.*?\}\})/.exec(found)?.[1] ?? '{}');
    const text = await told(
      operate('skill.run-once', {
        resourceId: skill,
        data: { deviceId, selection, requireApproval: true },
      }),
      tool('trellane_tasks', {}),
    );
    expect(text).toMatch(/"assessment":\{"id":"[^"]+","finished":true\}/);
    // With no match the optional chain gives undefined, and the comparison fails instead of
    // passing unnoticed.
    expect(text.match(/"status":"needs_approval"[^}]*"origin":"agent"/g)?.length).toBeGreaterThan(
      0,
    );
  });

  test('a report of the app’s failure is there while the reply runs, and goes out once', async () => {
    const { page } = started.app;
    const problem = (observed: string) =>
      tool('trellane_report_problem', {
        operation: 'website',
        failure: 'unexpected',
        recovery: ['checked-current-state'],
        evidence: { observed },
      });
    // Two reports in one message; the last line keeps the reply running while the cards are used.
    await say(`${problem('The page stays white.')}\n${problem('The menu is gone.')}\n#slow`);
    const card = (text: string) =>
      conversation()
        .getByRole('status', { name: 'Report an app problem' })
        .filter({ hasText: text });
    const white = card('The page stays white.');
    // The double click is the point: two quick presses must still send one report.
    await white.getByRole('button', { name: 'Send report to developer' }).dblclick();
    await white.getByText('Report sent. Reference:').waitFor();
    await card('The menu is gone.').getByRole('button', { name: 'Dismiss' }).click();
    await button('Stop response').click();
    await page.locator('.status-bar').getByText('Ready').waitFor();
    const reports = await started.cloud.database
      .selectFrom('problem_reports')
      .select(['reference', 'dismissed'])
      .orderBy('created_at')
      .execute();
    // Exactly two rows, oldest first: the sent one has a reference, the dismissed one has none. A
    // second row from the double click would fail here.
    expect(reports).toEqual([
      { reference: expect.any(String), dismissed: false },
      { reference: null, dismissed: true },
    ]);
  });

  test('an Action that a killed app left in progress is found again and finished', async () => {
    const action = {
      requestId: randomUUID(),
      fields: {
        title: 'Write the new menu',
        details: 'Soups first.',
        priority: 'high',
        acceptance: 'The menu names five soups.',
        risks: '',
      },
    };
    await told(tool('trellane_task_create', action));
    const { app, cloud } = started;
    const task = await cloud.database
      .selectFrom('tasks')
      .select(['id', 'revision'])
      .where('title', '=', 'Write the new menu')
      .executeTakeFirstOrThrow();
    // Each update names the revision it builds on, so callers must read the latest one before they
    // record progress again.
    const progress = (revision: number, status: string, note: string) =>
      tool('trellane_task_progress', { id: task.id, revision, status, note });
    const begun = progress(task.revision, 'in_progress', 'One soup stands.');
    await say(begun);
    // The AI is sent on by itself, until it records nothing more.
    expect((await savedReply(begun)).tool_activity.map(({ name }) => name)).toEqual(
      expect.arrayContaining(['Continue remaining work', 'Unfinished work']),
    );
    // What is unfinished at the end of a reply waits for the person, who has the agent go on.
    const left = cloud.database
      .selectFrom('tasks')
      .select('revision')
      .where('id', '=', task.id)
      .where('status', '=', 'waiting_for_user');
    await expect.poll(() => left.execute()).toHaveLength(1);
    // The revision has moved on since the task was created, so it is read afresh after the wait.
    const { revision: latest } = await left.executeTakeFirstOrThrow();
    await say(`${progress(latest, 'in_progress', 'Three soups stand.')}\n#silent`);
    // The note must be recorded before the kill, or there would be no work in progress to find
    // again.
    await conversation().getByText('"result":"Three soups stand."').waitFor();
    // SIGKILL cannot be caught, so the app gets no chance to tidy up or to change the Action's
    // status.
    app.process.kill('SIGKILL');
    // The old process must be gone before a new one opens the same profile.
    await expect.poll(() => app.process.signalCode).toBe('SIGKILL');

    // Stored in the shared variable so that the helpers follow. The local app still means the
    // killed one, which is why the page is read from started.app further down.
    started.app = await startApp({ apiOrigin: cloud.origin, profile: app.profile, environment });
    const found = await told(tool('trellane_tasks', {}));
    // Takes the first revision that follows the first waiting Action. That status was in_progress
    // at the kill, so the restarted app has set it back to waiting by itself.
    const [, revision] = /"status":"waiting_for_user".*?"revision":(\d+)/.exec(found) ?? [];
    expect(found).toContain('"result":"Three soups stand."');
    const finished = await told(progress(Number(revision), 'complete', 'Five soups stand.'));
    expect(finished).toContain('"status":"complete"');
    await conversation().getByText('Report sent. Reference:').waitFor();
    // The wait above shows that the old cards are drawn again, so a count of zero here means that
    // the dismissed report stayed away.
    expect(await conversation().getByText('The menu is gone.', { exact: true }).count()).toBe(0);
    await choose('Actions');
    await started.app.page.getByText('Write the new menu', { exact: true }).waitFor();
    await choose('Back to conversation');
  });

  test('from General the agent begins a conversation in another workspace, once, and it opens there', async () => {
    const { page } = started.app;
    const { database } = started.cloud;
    const { user_id } = await database
      .selectFrom('members')
      .select('user_id')
      .where('workspace_id', '=', org)
      .executeTakeFirstOrThrow();
    const { id: workspaceId } = await database
      .insertInto('workspaces')
      .values({ name: 'Second studio' })
      .returning('id')
      .executeTakeFirstOrThrow();
    await database
      .insertInto('members')
      .values({ workspace_id: workspaceId, user_id, role: 'owner' })
      .execute();

    await choose('General workspace');
    // Built once, unlike the commands above, so both lines of the message carry the same
    // requestId.
    const create = tool('trellane_chat_create', {
      workspaceId,
      requestId: randomUUID(),
      siteId: null,
      title: 'Autumn plans',
      context: 'The menu changes in October.',
    });
    fault = { path: /from-chat$/, fault: { kind: 'lost' } };
    const text = await told(create, create);
    // The first call meets the lost request and the second gets through. The s flag lets the dot
    // cross the line breaks between them.
    expect(text).toMatch(/refused.*answered/s);
    await page.getByRole('tab', { name: 'Autumn plans', selected: true }).waitFor();
    await conversation().getByText('The menu changes in October.').waitFor();
    await conversation().getByText('written this in the General conversation').waitFor();
    expect(await button('Continue work').count()).toBe(0);
    await page.getByText('Second studio', { exact: true }).waitFor();
    const made = database.selectFrom('chats').select('id').where('title', '=', 'Autumn plans');
    // Two calls with one requestId must leave a single conversation.
    expect(await made.execute()).toHaveLength(1);
  });
}
