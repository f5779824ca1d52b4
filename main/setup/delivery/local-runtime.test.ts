/*
 * Tests how workflow setups start, keep and pin the local website, against a real temporary folder
 * but with a fake Local app and a fake cloud. `computer` builds all of it around one mutable
 * `state` object, which the fakes read anew at each call. A test therefore changes `state` to play
 * an event, such as Local being halted or the setup being replaced, and then looks at
 * `state.runs`, `state.steps` and the answers.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DeliverySetup } from '../../../shared/cloud/index.ts';
import {
  type LocalPreparationResult,
  type LocalWordPress,
  localAuthority,
} from '../../local/app/index.ts';
import { signedIn } from '../../test-session.ts';
import { createWorkflowSetups } from './index.ts';
import { resolveSkillLocal } from './local-binding.ts';

const orgId = randomUUID();
const siteId = randomUUID();
const chatId = randomUUID();
const website = { id: siteId, url: 'https://bakery.example' };
const URL = 'http://bakery.local/';
const signal = new AbortController().signal;

let home: string;
beforeEach(async () => {
  // The system's temporary folder can be a symbolic link, as on macOS. It is resolved here because
  // paths are compared as plain strings below, for example in `isLeft`.
  home = await realpath(await mkdtemp(join(tmpdir(), 'runtime-')));
});
afterEach(() => rm(home, { recursive: true }));

/** A computer whose website has its own copy in the Local app, with its source in there. */
async function computer(keepsCopies = true) {
  const wordpress = join(home, 'bakery/app/trellane-prepared');
  const path = join(wordpress, 'wp-content/themes/harbor');
  await mkdir(path, { recursive: true });
  await writeFile(join(wordpress, 'wp-load.php'), '');
  const source = {
    bound: true,
    path,
    repository: 'robin/bakery',
    branch: 'main' as string | null,
    revision: 'a1',
  } as const;
  const setup: DeliverySetup = {
    id: randomUUID(),
    revision: 3,
    state: 'active',
    owned: true,
    chatId,
    target: { mode: 'local-production', stagingSiteId: null, instructions: '' },
  };
  // Starts as the plain good case: an active setup, a bound source, and a site that Local shows as
  // running while the app does not run it yet (`runs` is false).
  const state = {
    setup: setup as DeliverySetup | null,
    pendingLocal: false,
    source: source as Omit<typeof source, 'revision'> & { revision: string },
    runs: false,
    starts: false,
    /** What Local says of it. */
    local: 'running',
    /** Why the website can't be started. */
    note: undefined as string | undefined,
    steps: [] as string[],
  };
  // Built from the same person, organization, website and setup that the tests use, so `running`
  // answers true only if the code under test derives exactly the same value.
  const authority = localAuthority({ userId: 'robin', orgId, website, setupId: setup.id });
  const site = { id: 'a1', path: join(home, 'bakery'), url: URL };
  const localWordPress: LocalWordPress = {
    discover: async () => ({
      provider: 'local',
      ready: false,
      ...(state.local === 'closed'
        ? { state: 'not-running', candidates: [], note: 'Open Local and retry.' }
        : {
            state: 'available',
            candidates: [{ ...site, name: 'bakery', state: state.local, match: 'marker' }],
            note: '',
          }),
    }),
    running: (asked) => state.runs && asked === authority,
    // Left means that Local shows the site as running although this app does not run it. Both
    // sides change in the tests: halting Local or starting the runtime makes this false.
    isLeft: async (folder) => folder === path && state.local === 'running' && !state.runs,
    async provision({ action }, _signal, admit, keepAlive) {
      // Admission comes before the step is recorded, so a refused call leaves no trace in
      // `state.steps`.
      await admit();
      state.steps.push(action);
      // A second call that arrives during the pause of 20 ms below fails. Two callers that each
      // started the site would thus be noticed, where an instant fake would let both pass.
      if (state.starts) throw new Error('This Local runtime is already starting.');
      state.starts = true;
      await pause(20);
      state.starts = false;
      const found = { provider: 'local', ready: false, state: 'created', site } as const;
      // Comes before the look at `state.note`, so a site that is still starting answers as pending
      // even where a note is set.
      if (state.local === 'starting')
        return { provider: 'local', ready: false, state: 'pending', note: 'Not finished.' };
      // A status call reports the site but does not set `runs`, so only the other actions can
      // bring it up.
      if (action === 'status') return { ...found, note: '' };
      // The site runs only if nothing stands against it and the caller passed the right to keep it
      // running. Without `keepAlive` the note is 'No right.'
      if (state.note || !keepAlive) return { ...found, note: state.note ?? 'No right.' };
      state.runs = true;
      const http = { home: true, login: true, checkedAt: new Date().toISOString() } as const;
      return {
        ...found,
        destination: { name: 'bakery', domain: 'bakery.local', path: site.path },
        configuration: { state: 'prepared', url: URL, importJobId: 'job' },
        localRuntime: { state: 'running', url: URL, http },
        note: 'Running.',
      } satisfies LocalPreparationResult;
    },
  };
  const { account } = signedIn(async (address) => {
    // Read at each request, so a test can swap the setup between two calls. Only the address for
    // the active runtime gets `pendingLocal`; the others get the website instead.
    const { setup, pendingLocal } = state;
    return address.includes('/active-runtime') ? { setup, pendingLocal } : { setup, website };
  });
  const setups = createWorkflowSetups({
    processes: { read: async () => undefined } as never,
    deviceId: async () => 'device',
    appStart: async () => ({ id: 'start' }),
    session: account.session,
    isAnswering: () => false,
    startRun: async () => {},
    sources: {
      status: async () => state.source,
      folders: async () => [{ orgId, siteId, path }],
    } as never,
    backups: keepsCopies ? ({} as never) : undefined,
    localWordPress,
    localFolder: home,
  });
  const tools = setups.localRuntimeTools({ orgId, siteId, signal, showStep() {} });
  return {
    state,
    account,
    setup,
    wordpress,
    /** The route was checked with this very website. */
    async assess() {
      const selection = { provider: 'local', siteId: 'a1' } as const;
      const sought = { website, source: state.source, localWordPress, signal };
      // The binding comes from the real resolver and the current `state`, not from a hand-written
      // object, so it matches what a later check computes from the same site and source.
      const { binding: localBinding } = await resolveSkillLocal(selection, sought);
      const observedAt = new Date().toISOString();
      state.setup = {
        ...setup,
        assessment: {
          id: randomUUID(),
          skillVersion: '1',
          outcome: 'ready',
          criteria: [{ id: 'home', status: 'pass', observedAt, observation: 'It answers.' }],
          localBinding,
        },
      };
    },
    ask: () => tools.call('trellane_local_runtime', {}),
    cancel: () =>
      setups.handle({ action: 'cancel', orgId, siteId, operationId: randomUUID(), revision: 1 }),
    folder: () => setups.folder(orgId, siteId),
    pin: () => setups.actionRuntime(orgId, siteId, signal),
    bringBackLeft: setups.bringBackLeft,
  };
}

test.each([true, false])(
  'the next question finds the website running again, which is started once (assessed: %s)',
  async (isAssessed) => {
    const { state, ask, assess, folder, wordpress } = await computer();
    if (isAssessed) await assess();
    expect(await folder()).toBe(wordpress);
    // Asking for the folder must not start anything; only the question on the next line does.
    expect(state.runs).toBe(false);
    await ask();
    expect(state.runs).toBe(true);
    // The count splits the steps of the first question from those of the second. With an
    // assessment the second may still make other steps, but no further 'resume-runtime'.
    const { length } = state.steps;
    await ask();
    if (isAssessed) expect(state.steps.slice(length)).not.toContain('resume-runtime');
    // Local was quit and opened again.
    state.local = 'halted';
    // `state.runs` is still true here from the first start. What tells the code to resume is the
    // state that Local reports, and the last step shows that it did.
    await ask();
    expect(state.steps.at(-1)).toBe('resume-runtime');
  },
);

test('the website runs on when a change to another local route is canceled', async () => {
  const { state, cancel } = await computer();
  await cancel();
  // Starting the website may go on after `cancel` has settled, so the state is polled rather than
  // read once.
  await vi.waitFor(() => expect(state.runs).toBe(true));
});

test('a website that Local shows comes back after a restart of the app, also while an Action asks for it', async () => {
  const { state, assess, bringBackLeft, pin } = await computer();
  await assess();
  // The person has switched it off.
  state.local = 'halted';
  await bringBackLeft();
  // With the site halted `isLeft` is false, so nothing is asked of Local: a site that was switched
  // off stays off.
  expect(state.steps).toEqual([]);
  state.local = 'running';
  // Both ask at the same time on purpose. The fake throws on overlapping calls, so they pass only
  // if they share one start or wait for each other; the count below then rules out a second start.
  await Promise.all([bringBackLeft(), pin()]);
  expect(state.runs).toBe(true);
  expect(state.steps.filter((step) => step === 'resume-runtime')).toHaveLength(1);
});

test('where no route of this computer is in force, no website is started', async () => {
  const { state, setup, ask, folder, pin } = await computer();
  // The setup itself is still a good one here, so the refusal comes from the pending flag alone.
  state.pendingLocal = true;
  expect(await ask()).toMatchObject({ note: expect.stringContaining('is being prepared') });
  await expect(pin()).rejects.toThrow('Finish the pending Local workflow setup');
  state.pendingLocal = false;
  // No setup at all, a setup that is not owned here, and one whose route is staging rather than
  // local. Each has to be refused by itself, as the other fields stay good.
  for (const other of [
    null,
    { ...setup, owned: false },
    { ...setup, target: { ...setup.target, mode: 'staging' as const } },
  ]) {
    state.setup = other;
    expect(await ask()).toMatchObject({ running: false });
    expect(await folder()).toBeUndefined();
    await expect(pin()).rejects.toThrow('is not active on this computer');
  }
  // Checked once at the end for all the cases above, the pending one included: not even a status
  // call reached Local.
  expect(state.steps).toEqual([]);
});

test.each([
  [true, 'Use Publishing to prepare one'],
  [false, 'only on a Mac'],
])('without a route an agent reads what can be done here (copies: %s)', async (keeps, said) => {
  const { state, ask } = await computer(keeps);
  state.setup = null;
  expect(await ask()).toEqual({ running: false, note: expect.stringContaining(said) });
});

test.each([true, false])(
  'an Action keeps to the website that it began with (assessed: %s)',
  async (isAssessed) => {
    const { state, account, assess, pin, wordpress } = await computer();
    if (isAssessed) await assess();
    // The expected values after this are those of the moment of pinning; each `recheck` compares
    // the present state with them.
    const runtime = await pin();
    expect(runtime).toMatchObject({
      provider: 'local',
      mode: 'local-production',
      url: URL,
      wordpressPath: wordpress,
    });
    expect(await runtime.recheck()).toBe(URL);
    const { setup, source } = state;
    // The person goes on working in their copy.
    state.source = { ...source, revision: 'b2', branch: 'redesign' };
    // A new commit ('a1' to 'b2') and another branch in the same folder are ordinary work and must
    // not end the Action.
    expect(await runtime.recheck()).toBe(URL);
    // Only the setup's revision moves, from 3 to 4, and that is enough to end it.
    state.setup = setup && { ...setup, revision: 4 };
    await expect(runtime.recheck()).rejects.toThrow('source binding changed during this Action');
    state.setup = setup;
    // Once the old setup is back the same pinned runtime passes again, so a failed check does not
    // use it up. This also makes sure that the next failure comes from the account alone.
    expect(await runtime.recheck()).toBe(URL);
    account.confirm('june', 'another');
    await expect(runtime.recheck()).rejects.toThrow('The local Action account changed.');
  },
);

test('an Action does not begin on a website that can’t be started, and says why', async () => {
  const { state, assess, pin, ask } = await computer();
  state.note = 'Start only this separate blank site in Local.';
  // The note of the fake comes through both ways: as the rejection of an Action and, below, as an
  // error that the agent can read.
  await expect(pin()).rejects.toThrow(state.note);
  expect(await ask()).toEqual({ error: state.note });
  await assess();
  // The same again with an assessment saved, as a saved binding must not hide the reason.
  await expect(pin()).rejects.toThrow(state.note);
  // `state.note` is still set, but the fake looks at 'starting' first, so the expected text is the
  // pending one.
  state.local = 'starting';
  await expect(pin()).rejects.toThrow('Not finished.');
});

test('an agent reads that Local is closed', async () => {
  const { state, assess, ask } = await computer();
  await assess();
  state.local = 'closed';
  // This text stands only in the answer of `discover`, so the reason has to be carried over from
  // there.
  expect(await ask()).toEqual({ error: 'Open Local and retry.' });
});
