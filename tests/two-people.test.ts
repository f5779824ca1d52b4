/*
 * Gives two people an app each on one cloud and one example web server, and checks what the work
 * of one does to the other's window. The tests share both windows and run in order; the first even
 * replaces one of them. addAction writes an Action straight into the database and opens it in both
 * windows, say types into its discussion, and standing reads its status as june sees it. A reply
 * is held by naming a file that does not exist yet, and goes on once the test writes that file.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../cloud/actions/index.ts';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { type Person, signInCookie } from '../cloud/test-cloud.ts';
import { serverOf } from '../cloud/website-server/index.ts';
import {
  actionRequests,
  documentRequests,
  scheduleRequests,
  skillRequests,
} from '../shared/cloud/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { connectAiTool, startSignedIn, startSignedInApp } from './support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

describe.skipIf(!hasSshServer)('two people with an app each', () => {
  const environment = { TRELLANE_AI_TOOLS: placeAiTools().folder };
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let server: Awaited<ReturnType<typeof serveExampleWebsites>>;
  let robins: RunningApp;
  let junes: RunningApp;
  let june: Person;
  let site: { id: string; workspace_id: string };

  beforeAll(async () => {
    started = await startSignedIn(environment);
    const { cloud } = started;
    server = await serveExampleWebsites(cloud);
    robins = started.app;
    site = await cloud.database
      .selectFrom('websites')
      .select(['id', 'workspace_id'])
      .where('name', '=', 'Harbor Bakery')
      .executeTakeFirstOrThrow();
    // Without a server or a secret the fallbacks yield empty objects, so reading signIn and
    // privateKey does not throw here.
    const { signIn } = (await serverOf(cloud, site.id)) ?? {};
    // With a login of its own, so that others can work on it alone.
    const { privateKey } = Object(signIn?.secret);
    // The key goes into the table sealed by this cloud's own secrets, never as plain text.
    const login = { username: signIn?.username ?? null, sealed: cloud.secrets.seal(privateKey) };
    await cloud.database
      .insertInto('website_keys')
      .values({ site_id: site.id, state: 'verified', ...login })
      .execute();
    june = await cloud.person('june@example.com');
    // june joins the workspace that owns the website, so both people meet the same Actions there.
    const member = { workspace_id: site.workspace_id, user_id: june.user.id };
    await cloud.database
      .insertInto('members')
      .values({ ...member, role: 'admin' })
      .execute();
    // Clears the tasks of the whole database, so that the ones met later are those that addAction
    // makes.
    await cloud.database.deleteFrom('tasks').execute();
    junes = await startSignedInApp(cloud.origin, environment, june.user.email);
    for (const { page } of [robins, junes]) await connectAiTool(page, 'Claude');
  });
  afterAll(async () => {
    // The question marks matter when beforeAll failed halfway and some of these were never set.
    // The app in robins is started.app and gets no stop of its own here.
    await junes?.stop();
    await started?.stop();
    server?.close();
  });

  // Leaves both windows standing on the new Action, which say relies on, because it looks for the
  // discussion's text field in whatever the window shows. Titles must differ between tests, as the
  // Action is found by its title alone.
  async function addAction(title: string, details: string) {
    const { id } = await started.cloud.database
      .insertInto('tasks')
      .values({
        workspace_id: site.workspace_id,
        site_id: site.id,
        ...{ title, details, status: 'backlog', origin: 'human' },
        source: JSON.stringify(CONVERSATION_SOURCE),
        selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    for (const { page } of [robins, junes]) {
      // The row was written past both apps, so a focus event plays the person who comes back to
      // the window before the list is looked at.
      await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
      await page.getByRole('button', { name: 'Actions', exact: true }).first().click();
      await page.getByRole('tab', { name: /^Backlog/ }).click();
      await page.getByRole('button', { name: title, exact: true }).click();
    }
    return id;
  }
  // Asks the service rather than a window, so a status is seen even if no page has caught up with
  // it.
  const standing = async (task: string) =>
    (await june.ask(actionRequests.read, { org: site.workspace_id, task })).task.status;
  async function say({ page }: RunningApp, text: string) {
    const field = page.locator('.task-discussion textarea');
    // Filling puts the whole text in at once, line breaks included; typing it key by key would
    // press Enter at the first line's end and send too early.
    await field.fill(text);
    await field.press('Enter');
  }

  // Robin's agent is kept in the middle of its work while june first gets a whole reply and then
  // loses one to a killed app. The Action has to stay in progress through both and move on only
  // when Robin's own reply ends.
  test('talk about an Action, and neither’s reply ends what the other’s agent does of it', async () => {
    const task = await addAction('Write the menu', 'Soup.');
    const progress = { id: task, revision: 1, status: 'in_progress', note: 'I begin.' };
    // Only the folder is made here. The file named over is missing until the test writes it, and
    // so long the reply hangs before its last words.
    const thought = join(mkdtempSync(join(tmpdir(), 'thoughts-')), 'over');
    await say(
      robins,
      `#tool trellane_task_progress ${JSON.stringify(progress)}\n#think ${thought}\n#say Written.`,
    );
    await expect.poll(() => standing(task)).toBe('in_progress');

    await say(junes, '#say It needs bread.');
    await junes.page.getByText('It needs bread.', { exact: true }).waitFor();
    // Her reply has ended once the stop button is gone. Reading the status sooner would not show
    // what the end of a reply does to it.
    await junes.page.getByRole('button', { name: 'Stop response' }).waitFor({ state: 'hidden' });
    expect(await standing(task)).toBe('in_progress');

    const asked = `And wine? ${randomUUID()}`;
    await say(junes, `#say I look for it.\n#silent ${asked}`);
    await junes.page.getByText('I look for it.', { exact: true }).waitFor();
    // The profile is noted before the app is killed, so that the next one starts from the same
    // data, as after a crash.
    const { profile } = junes;
    await junes.kill();
    // Put back into the shared variable, so the later tests and afterAll deal with the running app
    // and not with the killed one.
    junes = await startApp({ apiOrigin: started.cloud.origin, profile, environment });
    // Finds the reply and not the message that asked for it, since that one begins with #say. The
    // comparison wants exactly one row, so a second copy of the reply would fail it as well.
    const interrupted = () =>
      started.cloud.database
        .selectFrom('messages')
        .select('status')
        .where('content', 'like', 'I look for it.%')
        .execute();
    await expect.poll(interrupted).toEqual([{ status: 'canceled' }]);
    expect(await standing(task)).toBe('in_progress');

    // Lets Robin's reply go on to its end, and with it the Action leaves in_progress for
    // waiting_for_user.
    writeFileSync(thought, '');
    await expect.poll(() => standing(task)).toBe('waiting_for_user');
  });

  test('answer what an Action asks on the other’s computer', async () => {
    // The details script the agent: the question is "Which prices?", and its answers are "All" and
    // "Only bread", split at the comma.
    const task = await addAction('Raise the prices', '#question Which prices? All, Only bread');
    const { revision } = (await june.ask(actionRequests.read, { org: site.workspace_id, task }))
      .task;
    // The approval names the revision that was read just before, so it speaks of the Action as it
    // stands now.
    const body = { action: 'approve', revision } as const;
    await june.ask(actionRequests.decide, { org: site.workspace_id, task, body });
    // Looked for in Robin's window although june's computer does the work; that the question
    // crosses over is the point of the test.
    const question = robins.page.getByRole('group', { name: 'Which prices?' });
    await question.getByText('june’s computer asks:').waitFor({ timeout: 120_000 });
    await question.getByRole('button', { name: 'All', exact: true }).click();
    // The group has to leave the page after the answer, so that nobody is asked a second time.
    await question.waitFor({ state: 'detached' });
    await robins.page.getByText('You chose: All').first().waitFor();
  });

  test('go on with their own reply when the other has the Action carried out, whose worker gets what waits there', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'thoughts-'));
    // Two files hold two separate things: counted keeps Robin's reply waiting, baked keeps the
    // worker that carries out the Action waiting. Writing them one after the other fixes the order
    // in which they end.
    const [counted, baked] = [join(folder, 'counted'), join(folder, 'baked')];
    const task = await addAction('Bake more', `#think ${baked}`);
    await say(robins, `#say I count.\n#think ${counted}\n#say Ten loaves.`);
    await robins.page.getByText('I count.', { exact: true }).waitFor();
    // Sent while the reply before it still hangs, so this message has to wait, and is what can be
    // handed over further down.
    await say(robins, '#say Rye, too.');
    await junes.page.getByRole('button', { name: 'Queue', exact: true }).click();
    await robins.page.getByText('A computer works on this Action now.').waitFor(LATER);
    await robins.page.getByRole('button', { name: 'Stop response' }).waitFor();
    await robins.page.getByText('I count.', { exact: true }).waitFor();
    await robins.page.getByRole('button', { name: 'Give them to the computer that works' }).click();
    // Only the worker is let go. The file counted is still missing, so "Rye, too." reaches june's
    // window while Robin's own reply is unfinished.
    writeFileSync(baked, '');
    await junes.page.getByText('Rye, too.', { exact: true }).waitFor(LATER);
    expect(await standing(task)).toBe('in_progress');
    writeFileSync(counted, '');
    await robins.page.getByText('Ten loaves.').waitFor(LATER);
    await expect.poll(() => standing(task), LATER).not.toBe('in_progress');
  });

  /** Every dialog that the window shows from now on, in its words. */
  async function dialogsIn({ page }: RunningApp) {
    // The handle points to a set that lives in the page and goes on growing there, so dialogs that
    // close before the test looks are still counted. A reload of the page would lose it.
    const dialogs = await page.evaluateHandle(() => {
      const shown = new Set<string>();
      const look = () => {
        // The selector goes by the end of the role and so takes dialog and alertdialog alike. The
        // set keeps equal texts once, but a dialog whose words change is entered again with the
        // new ones.
        for (const dialog of document.querySelectorAll('[role$=dialog]'))
          shown.add(dialog.textContent);
      };
      new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
      return shown;
    });
    // Copies the set into an array at the time of the call, because a set itself does not come
    // across from the page as a list.
    return () => dialogs.evaluate((shown) => [...shown]);
  }
  /** Somebody with this website alone. */
  async function client(name: string) {
    const person = await started.cloud.person(`${name}@example.com`);
    await started.cloud.share({ org: site.workspace_id, site: site.id }, person);
    return person;
  }

  // A client's document and an editor's words for a skill must both be readable for the agent on
  // Robin's computer, without a dialog asking about them. After that the client rewords the Action
  // and answers its question, too.
  test('have their AI follow at once what a client and an editor write, and are asked nothing but what the work needs', async () => {
    const place = { org: site.workspace_id, site: site.id };
    const clara = await client('clara');
    const ed = await started.cloud.editorOf(place, 'ed@example.com');
    // Watching starts before anything is written, so the check at the end covers the whole test.
    const dialogs = await dialogsIn(robins);
    const task = await addAction('Order flour', '');

    const note = { path: 'clara.md', title: 'Flour', content: 'We bake with rye.' };
    await clara.ask(documentRequests.save, { ...place, body: note });
    const skill = await june.ask(skillRequests.create, {
      org: place.org,
      body: {
        ...{ name: 'Opening hours', description: 'Compares them.', changeNote: '' },
        ...{ instructions: 'Compare the opening hours.', defaults: {}, files: {} },
        ...{ suggestedCadence: 'weekly', siteId: null },
      },
    });
    await june.ask(skillRequests.setActive, {
      ...{ org: place.org, skill: skill.id },
      body: { active: true },
    });
    // The skill has to exist and be active before the editor sets it up for this website. Version
    // 1 is the one just created, and revision 0 stands for settings not saved before.
    await ed.ask(skillRequests.configure, {
      ...{ ...place, skill: skill.id },
      body: {
        ...{ revision: 0, version: 1, enabled: true, parameters: {}, autoAccept: false },
        extraContext: 'Closed on Mondays.',
        schedule: { cadence: 'off', timezone: 'UTC' },
      },
    });
    // Searches the files under .trellane, takes one match and puts "Read: " before it. In the
    // command itself that word and the searched ones stand apart, so only the output can satisfy
    // the wait below, not the message that asks for it.
    const read = ['We bake with rye', 'Closed on Mondays'].map(
      (words) => `#command grep -Rhom1 "${words}" .trellane | head -1 | sed "s/^/Read: /"`,
    );
    await say(robins, read.join('\n'));
    for (const words of ['Read: We bake with rye', 'Read: Closed on Mondays'])
      await robins.page.getByText(words).first().waitFor(LATER);

    // Read afresh, since the change below has to name the revision it is based on.
    const { revision } = (await june.ask(actionRequests.read, { org: place.org, task })).task;
    const details = '#question How much flour? Ten bags, Twelve bags';
    const reworded = { action: 'update', revision, details } as const;
    await clara.ask(actionRequests.decide, { org: place.org, task, body: reworded });
    await robins.page.evaluate(() => void window.dispatchEvent(new Event('focus')));
    // Robin's window has to show the new wording before Queue is pressed, or the press could still
    // be meant for the old, empty details.
    await robins.page.getByText('How much flour?').first().waitFor(LATER);
    await robins.page.getByRole('button', { name: 'Queue', exact: true }).click();
    const asking = async () => await clara.ask(actionRequests.activity, { org: place.org, task });
    await expect.poll(async () => (await asking()).question?.text, LATER).toBe('How much flour?');
    // Read again after the poll, which gives back no value to work with. The answer needs the
    // attempt, the question's id and the revision from one and the same reading.
    const { attempt, question, ...feed } = await asking();
    const answer = { id: randomUUID(), text: 'Twelve bags', attempt, revision: feed.revision };
    await clara.ask(actionRequests.write, {
      ...{ org: place.org, task },
      body: { ...answer, question: question?.id ?? '' },
    });
    await robins.page.getByText('You chose: Twelve bags').first().waitFor(LATER);
    // Both states are excluded in one pattern; a check against in_progress alone would already
    // pass while the Action is queued.
    await expect.poll(() => standing(task), LATER).not.toMatch(/queued|in_progress/);
    // One entry, and it holds the question: a second dialog with other words, whoever caused it,
    // makes the list longer and fails the test.
    expect(await dialogs()).toEqual([expect.stringContaining('How much flour?')]);
  });

  test('find done in the morning what was planned for the night after a client’s note', async () => {
    const { cloud } = started;
    const place = { org: site.workspace_id, site: site.id };
    // The schedule is saved in the name of the account whose computer is to do the work, hence a
    // caller of its own beside june.
    const robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
    const dialogs = await dialogsIn(robins);
    const task = await addAction('Count the orders', '#say Nine orders.');
    // Picks the device registered for that account, as june's computer may stand in the same
    // table.
    const { id: deviceId } = await cloud.database
      .selectFrom('runner_devices')
      .innerJoin('users', 'users.id', 'user_id')
      .select('runner_devices.device_id as id')
      .where('email', '=', EXAMPLE_ACCOUNT)
      .executeTakeFirstOrThrow();
    // Saved while the Action still says "Nine orders." The client's note and the new details come
    // only afterwards, and the planned run has to take them up.
    await robin.ask(scheduleRequests.save, {
      org: place.org,
      body: {
        ...{ revision: 0, siteId: place.site, target: { kind: 'task', id: task } },
        ...{ cadence: 'daily', timezone: 'UTC', enabled: true, requestId: randomUUID() },
        ...{ deviceId, selection: { provider: 'claude-code', model: 'sonnet' } },
      },
    });
    const clara = await client('lea');
    const note = { path: 'orders.md', title: 'Orders', content: 'Count the cakes, too.' };
    await clara.ask(documentRequests.save, { ...place, body: note });
    const { revision } = (await clara.ask(actionRequests.read, { org: place.org, task })).task;
    const details = '#say Nine orders and two cakes.';
    const reworded = { action: 'update', revision, details } as const;
    await clara.ask(actionRequests.decide, { org: place.org, task, body: reworded });

    // Moves the time one second into the past instead of waiting for the next day. The update has
    // no condition and so makes each schedule in the database due.
    const due = { next_due: new Date(Date.now() - 1000) };
    await cloud.database.updateTable('schedules').set(due).execute();
    // Turned into text so that the words are found wherever they stand in the outcome. "Nine
    // orders." alone, from the old details, would not contain the expected sentence.
    const done = async () =>
      JSON.stringify((await june.ask(actionRequests.read, { org: place.org, task })).task.outcome);
    await expect.poll(done, LATER).toContain('Nine orders and two cakes.');
    expect(await dialogs()).toEqual([]);
  });

  test('study a website in a new conversation where the former one was removed', async () => {
    const { page } = robins;
    const button = (name: string | RegExp) => page.getByRole('button', { name }).first();
    // The button is called differently depending on how far a study has come, and the second round
    // meets another state than the first.
    const begins = /^(Study Basic coverage|(Resume|Continue) Study in chat|Update docs)$/;
    // Gives one row for each message a person has in a conversation of that title, so a length of
    // 1 means one study with one request.
    const studied = () =>
      started.cloud.database
        .selectFrom('chats')
        .innerJoin('messages', 'chat_id', 'chats.id')
        .select(['chats.id', 'content'])
        .where('title', '=', 'Study website')
        .where('role', '=', 'user')
        .execute();
    const study = async () => {
      await button(/^Settings for Harbor Bakery|Website settings/).click();
      await page.getByRole('tab', { name: 'Study', exact: true }).click();
      await button(begins).click();
    };
    await study();
    await expect.poll(studied, LATER).toHaveLength(1);
    // The defaults only satisfy the types; the poll before has made sure that there is a row.
    const [{ id: lost = '' } = {}] = await studied();
    await button('Stop response').click();
    // After this the query finds nothing, so the next row it finds must come from the second
    // study. The comparison of the ids confirms that it is a new conversation.
    await started.cloud.database.deleteFrom('chats').where('id', '=', lost).execute();
    await study();
    await expect.poll(studied, LATER).toHaveLength(1);
    expect((await studied())[0]?.id).not.toBe(lost);
  });
});

/**
 * May stand below its users, because only the bodies of tests read it and they run after the
 * module is loaded. Two minutes, in a shape that both waitFor and expect.poll take.
 */
const LATER = { timeout: 120_000 };
