/*
 * Drives the app's terminals through its page: keys go in through the keyboard, and the drawn rows
 * are polled until the expected text stands there. One signed-in app, its AI tools and, where
 * there is an SSH server, one website server are started once and shared. The tests run in file
 * order and build on each other: the shell of the first goes on into later ones, and the Claude
 * Code conversation begun midway is stopped and resumed after it. The terminal helpers act on
 * whichever tab is shown, so a test has to leave the right one in front.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const tools = placeAiTools();
let started: Awaited<ReturnType<typeof startSignedIn>>;
let server: Awaited<ReturnType<typeof serveExampleWebsites>> | undefined;

beforeAll(async () => {
  started = await startSignedIn({ ...startedOnce, TRELLANE_AI_TOOLS: tools.folder });
  if (hasSshServer) server = await serveExampleWebsites(started.cloud);
  const { page } = started.app;
  for (const connection of ['Claude', 'ChatGPT'] as const) await connectAiTool(page, connection);
});
afterAll(async () => {
  // Runs even when beforeAll has thrown, so either of the two may still be unset.
  await started?.stop();
  server?.close();
});

const tab = (name: string) => started.app.page.getByRole('tab', { name, exact: true });
const terminal = () =>
  started.app.page.locator('.surface[data-shown]').getByLabel('Local website terminal');
const button = (name: string) => terminal().getByRole('button', { name, exact: true });
const status = (text: string) => terminal().getByRole('status').getByText(text).waitFor();
/**
 * Only the rows xterm has drawn: what has scrolled away is not found here, and text of an earlier
 * command counts until it is cleared.
 */
const lines = () => terminal().locator('.xterm-rows').innerText();
const says = (text: string) => expect.poll(lines).toContain(text);
async function type(line: string) {
  await started.app.page.keyboard.type(line);
  await started.app.page.keyboard.press('Enter');
}
/**
 * The typed line shows `shell=$$=`, which has no digits, so the pattern matches only once the
 * shell has answered. The closing sign makes sure that the number is whole: `shell=4312=` gives
 * 4312, while a half-drawn `shell=43` is waited out. The first match on the screen counts, so
 * clear an older answer before asking again.
 */
async function shellNumber() {
  await type('echo "shell=$$="');
  await says('shell=');
  await expect.poll(lines).toMatch(/shell=\d+=/);
  return Number((await lines()).match(/shell=(\d+)=/)?.[1]);
}
const runs = (pid: number) => {
  try {
    // Signal 0 is not delivered: it only asks whether the process is there, and throws when it is
    // not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('a terminal opens in the website’s folder, and a reload finds it as it was', async () => {
  const { page } = started.app;
  await page.getByRole('button', { name: 'Open new tab' }).click();
  await page.getByRole('menuitem', { name: 'Terminal' }).click();
  await tab('Shell').click();
  await status('Shell');
  await type("PS1='$ '; clear; head -1 AGENTS.md trellane.md .trellane/terminal-ssh.md");
  await says('# Trellane website terminal');
  await says('# Website context entry point');
  await says('# Saved website SSH');
  const heard = terminal().locator('[aria-live]').filter({ hasText: '# Saved website SSH' });
  await heard.waitFor({ state: 'attached' });
  // As dictation writes: without a key.
  await page.keyboard.insertText('echo "Привіт, $((40 + 2))"');
  await page.keyboard.press('Enter');
  // The line break tells the answer from the typed command, where a quotation mark stands before
  // the word.
  await says('\nПривіт, 42');
  // Somebody else’s command may hold signs that end the paste, so that the shell would run the rest at once.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'echo Pasted\u001b[201~\recho $((40 + 3))\r');
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(event);
  });
  await says('echo Pasted');
  // That something stays away cannot be polled for, since the check would pass at once. Had the
  // second line run, 43 would start a row by now; as pasted text it still reads `$((40 + 3))`.
  await page.waitForTimeout(500);
  expect(await lines()).not.toContain('\n43');
  await page.keyboard.press('Control+c');
  const shell = await shellNumber();

  await page.reload();
  await status('Shell');
  await says(`shell=${shell}=`);
  // The old number on the screen would otherwise answer for the shell. Asked again, the same
  // number shows that the process itself has outlived the reload, not just its text.
  await type('clear');
  expect(await shellNumber()).toBe(shell);
});

test.skipIf(!hasSshServer)('a long command reaches the website’s server', async () => {
  // Turns 100000 zero bytes into as many x. The double quotes in the next line let the local shell
  // fill in `$long`, so the whole length travels in the command; `echo` adds a line break, hence
  // 100001.
  await type('clear; long=$(head -c 100000 /dev/zero | tr "\\0" x)');
  await type('ssh -F .trellane/ssh-config trellane-site -- "echo $long | wc -c"');
  await says('100001');
});

test('the command key of the app belongs to the shell while one types in it', async () => {
  const { page } = started.app;
  await page.keyboard.type('echo kept lost');
  // Five steps back pass over ` lost`, so Control+K in the shell cuts just that, and the sum typed
  // next follows `kept`.
  for (let step = 0; step < 5; step++) await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Control+k');
  await type(' "$((20 + 1))"');
  await says('kept 21');
  await page.keyboard.press('Control+Tab');
  await expect.poll(() => tab('Shell').getAttribute('aria-selected')).toBe('false');
  await page.keyboard.press('Control+Shift+Tab');
  await status('Shell');
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test('an AI tool has a folder of its own, and goes on with its conversation after a stop', async () => {
  await tab('Claude Code').click();
  await status('Claude Code');
  await says('The stand-in for Claude Code');
  await type('#permission head -1 trellane.md > seen.txt');
  await says('Allow head');
  await type('y');
  const folder = join(started.app.profile, 'provider-workspace/terminal-conversations');
  const own = () => join(folder, readdirSync(folder)[0] ?? '');
  await expect
    .poll(
      () =>
        readdirSync(own()).includes('seen.txt') && readFileSync(join(own(), 'seen.txt'), 'utf8'),
    )
    .toBe('# Website context entry point\n');
  // Files like seen.txt stay in the conversation's own folder, but its `.trellane` leads to the
  // one of the website.
  expect(realpathSync(join(own(), '.trellane'))).toContain('/websites/');

  await button('Stop').click();
  await status('Terminal stopped');
  await expect.poll(tools.running).toEqual([]);
  await button('Resume Claude Code').click();
  await says('We go on after: #permission head');
});

test('what an AI tool writes into the website’s documents is in the cloud once it has ended', async () => {
  await says('Write #help');
  await type('#edit .trellane/context/design.md Written in a terminal.');
  await says('Allow a change');
  await type('y');
  await says('Added a line');
  await button('Stop').click();
  await status('Terminal stopped');
  const documents = started.cloud.database
    .selectFrom('documents')
    .select('path')
    .where('content', 'like', '%Written in a terminal.%');
  // Polled, as the text may arrive after the terminal has stopped. The cloud counts the path from
  // the context folder: `.trellane/context/design.md` is found as `design.md`.
  await expect.poll(() => documents.execute()).toEqual([{ path: 'design.md' }]);
  await button('Resume Claude Code').click();
  await says('We go on after: #edit');
});

/** The accesses to websites' servers, as the cloud knows them. */
const accesses = () => started.cloud.database.selectFrom('project_runs').select('id').execute();
const onServer = (command: string) => `ssh -F .trellane/ssh-config trellane-site -- ${command}`;
/** The folder that the terminals' way to the server has on this computer. */
function relayFolder() {
  const websites = join(started.app.profile, 'provider-workspace/websites');
  const [folder = ''] = readdirSync(websites);
  // Follows the config to where it really lies. This throws once the file is gone, so ask only
  // while a terminal holds the way open.
  return dirname(realpathSync(join(websites, folder, '.trellane/ssh-config')));
}

test.skipIf(!hasSshServer)(
  'terminals of one website share the way to its server, and the last one closes it',
  async () => {
    await type(`#permission ${onServer('wp option get blogname')}`);
    await says('Allow ssh');
    await type('y');
    await says('Harbor Bakery');
    // Noted while Claude Code uses it. Its stop must leave the way open for the Shell tab, so the
    // same folder and a single access are expected below.
    const relay = relayFolder();
    await button('Stop').click();
    await status('Terminal stopped');

    await tab('Shell').click();
    await type(`clear; ${onServer('wp core version')}`);
    await says('6.9.1');
    expect(relayFolder()).toBe(relay);
    expect(await accesses()).toHaveLength(1);

    await button('Stop').click();
    await expect.poll(accesses).toEqual([]);
    await expect.poll(() => existsSync(relay)).toBe(false);

    // The tests after this one count on a running shell and a running Claude Code, the latter in
    // front.
    await button('Open shell').click();
    await status('Shell');
    await tab('Claude Code').click();
    await button('Resume Claude Code').click();
    await status('Claude Code');
  },
);

test.skipIf(!hasSshServer)(
  'Codex reaches the website’s server whatever its person keeps from shells',
  async () => {
    await button('Codex').click();
    await status('Codex');
    await says('The stand-in for Codex');
    await type(
      `#permission ${onServer('wp option get blogname')}; echo "home=$HOME logname=$LOGNAME"`,
    );
    await says('Allow ssh');
    await type('y');
    // The typed request cannot match by itself: after `logname=` it goes on with `$LOGNAME`, where
    // the pattern wants white space. So HOME has to be filled in and LOGNAME empty.
    await expect.poll(lines).toMatch(/Harbor Bakery\s+home=\S+ logname=\s/);
    await button('Stop').click();
    await status('Terminal stopped');
    await tab('Claude Code').click();
    await status('Claude Code');
  },
);

test('closing a tab ends its program, and signing out ends all others', async () => {
  const { page } = started.app;
  await tab('Shell').click();
  await type('clear');
  const shell = await shellNumber();
  expect(tools.running()).toHaveLength(1);
  await page.getByRole('button', { name: 'Close Claude Code' }).click();
  await page.getByRole('button', { name: 'Stop and close' }).click();
  await expect.poll(tools.running).toEqual([]);
  expect(runs(shell)).toBe(true);
  const sleep = 'sleep 86399';
  // Searches the command lines of this whole computer, so the local ssh client counts as well as
  // the sleep it has started; both must be gone for false.
  const sleeps = () => execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).includes(sleep);
  if (hasSshServer) {
    await terminal().locator('.xterm').click();
    await type(onServer(`'${sleep}; true'`));
    await expect.poll(sleeps).toBe(true);
    await page.keyboard.press('Control+c');
    await expect.poll(sleeps).toBe(false);
    await type(onServer(`'${sleep}; true'`));
    await expect.poll(sleeps).toBe(true);
  }

  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  const question = page.getByRole('alertdialog', { name: 'Sign out and stop what runs here?' });
  await question.getByText('Open terminals').waitFor();
  await question.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('button', { name: 'Continue in browser' }).waitFor();
  await expect.poll(() => runs(shell)).toBe(false);
  await expect.poll(accesses).toEqual([]);
  await expect.poll(sleeps).toBe(false);
});
