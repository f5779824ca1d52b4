/*
 * Plays ADM Tools runs against scripted browser pages and cloud answers, and checks what the
 * person is told, which controls are pressed and what is saved. `scene` builds a run from a list
 * of pages, and the tests read its records once `ended` has settled. Timers and date are faked, so
 * a test in which the connector pauses has to move the timers before it awaits the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectAdmTools } from './adm-tools.ts';
import { refused, runConnector } from './test-run.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The connector parses observations with a strict schema, so a page needs all six fields and no
 * other.
 */
const page = (more: object = {}) => ({
  stage: 'api',
  tokenReady: false,
  canActivate: false,
  consentRequired: false,
  canReveal: false,
  canOpenApi: false,
  ...more,
});
const ready = page({ tokenReady: true });
const TOKEN = 'token-of-the-account';

/** The pages in their order; the last one stays. */
function scene(pages: unknown[], token: unknown = { token: TOKEN }, connected = true) {
  const run = runConnector(connectAdmTools, {
    provider: 'adm-tools',
    // `inspect` takes the next page off the list until one is left; a request that is neither
    // `inspect` nor the token gets `false`.
    browser: (op) =>
      op === 'inspect'
        ? pages.length > 1
          ? pages.shift()
          : pages[0]
        : op === 'adm-tools-token' && token,
    // The connector reads the context again after the save and wants `connectedAt` there. With
    // `connected` false the save is confirmed but nothing is written, which has to end as an
    // unconfirmed authorization.
    cloud() {
      const connectedAt = new Date().toISOString();
      const api = { connectedAt, websiteDiscoverySupported: true, services: [], websites: [] };
      if (connected) Object.assign(run.connection, { api });
      return { connected: true };
    },
  });
  const pressed = () => run.asked.filter((request) => request.startsWith('adm-tools-act'));
  return { ...run, pressed };
}

// `canActivate` shows up before and after the consent, yet the presses expected below hold one
// `activate-token`.
test('the token goes to the cloud and nowhere else, and is activated once', async () => {
  const run = scene([
    page({ stage: 'sign-in' }),
    page({ stage: 'unsupported', canOpenApi: true }),
    page({ canActivate: true }),
    page({ consentRequired: true }),
    page({ canActivate: true }),
    page({ canReveal: true }),
    ready,
  ]);
  await vi.runAllTimersAsync();
  await run.ended;
  expect(run.pressed()).toEqual(
    ['open-api', 'activate-token', 'reveal-token'].map((action) => `adm-tools-act ${action}`),
  );
  expect(run.told.at(-1)).toMatchObject({ status: 'complete', completed: [0, 1, 2] });
  expect(run.asked.at(-1)).toBe('finish');
  expect(JSON.stringify(run.told)).not.toContain(TOKEN);
});

// The last column is fake time in seconds. A standstill has to exceed 45 seconds and pages are
// read once a second, so it is noticed at 46. A sign-in keeps restarting that clock and ends after
// 900 readings with 899 pauses between them.
test.each<[string, unknown[], string, number]>([
  ['a page that stands still', [page()], 'ADM Tools did not finish authorization.', 46],
  ['a page that cannot be read', [refused(true)], 'ADM Tools could not be checked.', 46],
  ['a tab that was closed', [refused(false)], 'ADM Tools could not be checked.', 0],
  ['another page', [page({ stage: 'unsupported' })], 'ADM Tools changed its page.', 0],
  ['an endless sign-in', [page({ stage: 'sign-in' })], 'ADM Tools sign-in timed out.', 899],
])('%s ends the run with a sentence', async (_, pages, message, seconds) => {
  const run = scene(pages);
  const began = Date.now();
  await vi.runAllTimersAsync();
  await run.ended;
  expect(run.told.at(-1)).toMatchObject({
    status: 'failed',
    message: expect.stringContaining(message),
  });
  expect(Math.round((Date.now() - began) / 1000)).toBe(seconds);
  expect(run.pressed()).toEqual([]);
});

// The sign-in pages are read at seconds 0 to 59, and each restarts the standstill clock. The
// refusal at second 60 is thus one second old and is retried.
test('a page that moves on right after a long sign-in is read again', async () => {
  const run = scene([...Array(60).fill(page({ stage: 'sign-in' })), refused(true), ready]);
  await vi.runAllTimersAsync();
  await run.ended;
  expect(run.told.at(-1)).toMatchObject({ status: 'complete' });
});

test('where our own service is silent, nobody blames the account', async () => {
  const pages = [page({ consentRequired: true }), page({ canActivate: true })];
  const run = runConnector(connectAdmTools, {
    provider: 'adm-tools',
    browser: () => pages.shift(),
    isSilent: () => pages.length === 0,
  });
  await vi.runAllTimersAsync();
  await run.ended;
  const { status, message } = run.told.at(-1) ?? {};
  expect(status).toBe('failed');
  expect(message).not.toContain('ADM Tools could not authorize');
});

// The first two runs find the token at the first reading, so no timer has to be moved. The third
// is stopped before anything was saved.
test('what became of a token is told as far as it is known', async () => {
  const hidden = scene([ready], { token: '*'.repeat(32) });
  await hidden.ended;
  expect(hidden.told.at(-1)?.message).toContain('did not provide a usable token');
  const unsaved = scene([ready], { token: TOKEN }, false);
  await unsaved.ended;
  expect(unsaved.told.at(-1)?.message).toContain('Authorization could not be confirmed.');
  const stopped = scene([page({ stage: 'sign-in' })]);
  await vi.advanceTimersByTimeAsync(5000);
  stopped.stop();
  await stopped.ended;
  expect(stopped.told.at(-1)).toMatchObject({ status: 'stopped', message: 'Connection stopped.' });
});

// `sent` lists the `isMeant` of each save: the first goes without it, and a second with `true`
// follows the answer `connect`.
test.each([
  ['connect', 'complete', [undefined, true]],
  ['keep', 'failed', [undefined]],
])(
  'another account than expected is saved only for whoever means it: %s',
  async (answer, status, sent) => {
    const saved: unknown[] = [];
    const run = runConnector(connectAdmTools, {
      provider: 'adm-tools',
      browser: (op) => (op === 'inspect' ? ready : { token: TOKEN }),
      cloud(_, body) {
        const { isMeant } = body as { isMeant?: boolean };
        saved.push(isMeant);
        if (!isMeant) return { connected: false, question: 'Another account.' };
        const connectedAt = new Date().toISOString();
        const api = { connectedAt, websiteDiscoverySupported: true, services: [], websites: [] };
        Object.assign(run.connection, { api });
        return { connected: true };
      },
      choose: () => answer,
    });
    await run.ended;
    expect(saved).toEqual(sent);
    expect(run.told).toContainEqual(
      expect.objectContaining({ status: 'waiting', message: 'Another account.' }),
    );
    expect(run.told.at(-1)).toMatchObject({ status });
  },
);
