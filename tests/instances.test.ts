/*
 * Runs a cloud of two server instances against a real PostgreSQL, keeps simulated clients busy,
 * and checks that what the server confirmed can still be read after instances are killed or
 * replaced. The setup hook fills the module-level cloud, call, org and sites, which the helpers
 * and both tests then use. A test starts the client loops, disturbs the instances one at a time,
 * then stops the loops and compares the confirmed ids and file names with a new read from the
 * server. Without a database address the hooks do nothing and the tests are skipped.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, inject, onTestFinished, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, signInCookie } from '../cloud/test-cloud.ts';
import { ask, createCloudCall } from '../main/cloud/call/index.ts';
import {
  saveContextRepository,
  syncContextRepository,
} from '../main/repositories/context/index.ts';
import { chatRequests, repositoryAddress, workspaceRequests } from '../shared/cloud/index.ts';
import { startCloudInstances } from './support/cloud-instances.ts';
import { launchBrowser } from './support/launch-browser.ts';
import { openWindow, signInWindow } from './support/window.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** Where there is PostgreSQL. */
    databaseServer?: string;
  }
}
const databaseServer = inject('databaseServer');

/** A thorough run ends the instances more often, and updates them. */
const isThorough = Boolean(process.env.TRELLANE_TEST_INSTANCES);
/**
 * Any non-empty value of the variable makes a run thorough, even "0".
 */
const KILLS = isThorough ? 30 : 3;

let cloud: Awaited<ReturnType<typeof startCloudInstances>>;
let browser: Browser;
let call: ReturnType<typeof createCloudCall>;
let org: string;
let sites: { id: string }[];

beforeAll(async () => {
  if (!databaseServer) return;
  cloud = await startCloudInstances(databaseServer, 2, ({ database, signIn }) =>
    seedExample(database, signIn, PASSWORD),
  );
  const { origin } = cloud;
  const cookie = await signInCookie(origin, EXAMPLE_ACCOUNT);
  call = createCloudCall({
    apiOrigin: origin,
    cookie: () => cookie,
    startBrowserBridge: async () => ({ ready: false }),
  });
  // The workspace comes first, because the snapshot that supplies the sites is requested for it.
  org = (await ask(call, workspaceRequests.list, {})).workspaces[0]?.id ?? '';
  sites = (await ask(call, workspaceRequests.snapshot, { org })).sites;
});
afterAll(async () => {
  // Both are optional: a skipped run sets neither, and the browser is launched by only one of the
  // tests.
  await browser?.close();
  await cloud?.close();
});

/** People who write and read until `stop` is called, which answers what was confirmed to them and what failed. */
async function startPeople(alsoDo = async () => {}) {
  let isOver = false;
  // A test that fails must not leave them behind.
  onTestFinished(() => {
    // This only raises the flag; each loop still finishes the work it has begun.
    isOver = true;
  });
  const messages: string[] = [];
  const notes: string[] = [];
  const failures: unknown[] = [];
  const chat = await ask(call, chatRequests.create, {
    org,
    body: { title: 'Notes', siteId: null },
  });
  const copy = mkdtempSync(join(tmpdir(), 'context-'));
  const site = sites[0]?.id ?? '';
  const endpoint = repositoryAddress({ org, site, kind: 'context' });
  await syncContextRepository(copy, endpoint, call);

  const again = async (work: () => Promise<unknown>) => {
    // A failed round is recorded and the loop goes on, so these promises do not reject and stop()
    // can wait for all of them.
    while (!isOver) await work().catch((error) => failures.push(String(error)));
  };
  const people = [
    ...Array.from({ length: 4 }, () =>
      again(async () => {
        const id = randomUUID();
        const body = {
          id,
          role: 'user' as const,
          content: `Note ${id}`,
          provider: null,
          status: 'complete' as const,
        };
        await ask(call, chatRequests.saveMessage, { org, chat: chat.id, body });
        // Reached only once the server has answered. A message whose request broke off is not
        // counted, even if it was stored.
        messages.push(id);
      }),
    ),
    again(async () => {
      // The count stays the same after a failed save, so the random part is what keeps names
      // distinct.
      const name = `note-${notes.length}-${randomUUID()}.md`;
      writeFileSync(join(copy, name), `# ${name}\n`);
      await saveContextRepository(copy, endpoint, call, []);
      notes.push(name);
    }),
    again(() => ask(call, workspaceRequests.snapshot, { org })),
    again(async () => {
      // Extra work runs about ten times a second at most, and whatever it throws ends up in
      // failures.
      await pause(100);
      await alsoDo();
    }),
  ];
  // messages and failures are the live arrays, so a test can watch them grow while the loops run.
  return {
    messages,
    failures,
    async stop() {
      isOver = true;
      // The last rounds must settle before the server is read, or an id could be confirmed after
      // the list it is checked against was fetched.
      await Promise.all(people);
      const saved = await ask(call, chatRequests.messages, { org, chat: chat.id });
      const known = new Set(saved.messages.map(({ id }) => id));
      // A new empty folder holds only what the sync brings; the working copy would also show files
      // that were never confirmed.
      const fresh = mkdtempSync(join(tmpdir(), 'context-'));
      await syncContextRepository(fresh, endpoint, call);
      const files = new Set(readdirSync(fresh));
      return {
        lost: [
          ...messages.filter((id) => !known.has(id)),
          ...notes.filter((name) => !files.has(name)),
        ],
        confirmed: [messages.length, notes.length],
      };
    },
  };
}

/** A window with conversations in its list that it has not opened yet. */
async function openConversations(titles: string[]) {
  for (const title of titles) {
    const chat = await ask(call, chatRequests.create, { org, body: { title, siteId: null } });
    const body = {
      id: randomUUID(),
      role: 'user' as const,
      content: `Words of ${title}`,
      provider: null,
      status: 'complete' as const,
    };
    // The words are stored before the browser starts, so the window has to fetch them when a
    // conversation is first opened.
    await ask(call, chatRequests.saveMessage, { org, chat: chat.id, body });
  }
  browser = await launchBrowser();
  const window = await openWindow(browser, cloud);
  await window.page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await signInWindow(window, cloud, EXAMPLE_ACCOUNT);
  return window.page;
}

test.runIf(databaseServer)(
  'whatever was confirmed outlives the sudden end of either instance, and people go on',
  { timeout: 900_000 },
  async () => {
    const { running, start } = cloud;
    const titles = ['Plan A', 'Plan B', 'Plan C'];
    const page = await openConversations(titles);
    const people = await startPeople();
    for (let kill = 0; kill < KILLS; kill++) {
      // Instances alternate while titles rotate by three: kill 0 takes instance 0 and Plan A, kill
      // 1 takes 1 and Plan B, kill 2 takes 0 and Plan C, kill 3 takes 1 and Plan A after a reload.
      const ended = running[kill % 2];
      const title = titles[kill % titles.length];
      if (!ended || !title) return;
      // It would show again what it has read.
      if (kill && title === titles[0]) await page.reload();
      await page.getByRole('button', { name: title, exact: true }).waitFor();
      // SIGKILL leaves the process no chance to finish or clean up, and the click follows at once,
      // so the conversation is opened with that instance gone.
      ended.child.kill('SIGKILL');
      await page.getByRole('button', { name: title, exact: true }).click();
      await page.getByText(`Words of ${title}`).waitFor();
      const { length } = people.messages;
      // At least nine more messages must be confirmed before the replacement starts: from 20, the
      // poll waits for 29.
      await expect.poll(() => people.messages.length).toBeGreaterThan(length + 8);
      // The replacement takes over the same port and slot, so a later round finds a live process
      // to end.
      running[kill % 2] = await start(ended.port);
    }
    const { lost, confirmed } = await people.stop();
    if (isThorough)
      console.log(`${confirmed} confirmed, ${people.failures.length} broken off by ${KILLS} ends`);
    expect(lost).toEqual([]);
    // Checks the smaller of the two counts, since an empty lost list proves nothing if no message
    // or no note was ever confirmed: 40 and 0 fails.
    expect(Math.min(...confirmed)).toBeGreaterThan(0);
  },
);

/** The same program with other names for the files of its window, as every version has them. */
function nextVersion() {
  const folder = mkdtempSync(join(tmpdir(), 'next-'));
  for (const name of ['package.json', 'node_modules'])
    symlinkSync(resolve(name), join(folder, name));
  // The copied build sits beside links to package.json and node_modules, the same layout as in the
  // project folder.
  const build = join(folder, 'dist');
  cpSync('dist', build, { recursive: true });
  const page = readFileSync(join(build, 'renderer/index.html'), 'utf8');
  const [, script = ''] = /assets\/(index-[^"]+\.js)"/.exec(page) ?? [];
  // The file and the page's references to it change together: index-ab12.js would become
  // index-next.js in both, and the old name no longer exists in this build.
  renameSync(join(build, 'renderer/assets', script), join(build, 'renderer/assets/index-next.js'));
  writeFileSync(join(build, 'renderer/index.html'), page.replaceAll(script, 'index-next.js'));
  return build;
}

test.runIf(databaseServer && isThorough)(
  'nobody reads an error while one instance after the other is updated',
  { timeout: 600_000 },
  async () => {
    const { running, start, origin } = cloud;
    const build = nextVersion();
    const people = await startPeople(async () => {
      const page = await (await fetch(origin)).text();
      // The match keeps the assets/ folder, so it can be appended to the origin. Page and script
      // are separate requests, and an update can fall between them.
      const [script = ''] = /assets\/index-[^"]+\.js/.exec(page) ?? [];
      const { status } = await fetch(`${origin}/${script}`);
      if (status !== 200) throw new Error(`${script}: ${status}`);
    });
    for (const [index, { child, port }] of running.entries()) {
      child.kill('SIGTERM');
      // The old process must have exited before its port is used again, and the next instance is
      // not touched until this one's replacement has started.
      await once(child, 'exit');
      running[index] = await start(port, build);
    }
    const { lost, confirmed } = await people.stop();
    console.log(`${confirmed} confirmed during an update`);
    // Stricter than the test with sudden ends, which tolerates broken-off requests: here a single
    // failed round of any loop fails the test.
    expect(people.failures).toEqual([]);
    expect(lost).toEqual([]);
  },
);
