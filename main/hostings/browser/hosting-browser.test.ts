import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BrowserBridge, BrowserBridgeError } from '../../browser-bridge/index.ts';
import { browserFailureMessage } from './failure.ts';
import { createHostingBrowser } from './index.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const hostingId = randomUUID();
const links = ['My Products', 'Delegate Access', 'Manage willowpost.example', 'cPanel Admin'];
const buttons = ['Delete account', 'Renew all', 'My Products', 'Manage'];
const page = {
  snapshot: randomUUID(),
  origin: 'https://host.godaddy.com',
  title: 'Products',
  controls: [
    ...links.map((label) => ({ kind: 'a', label })),
    ...buttons.map((label) => ({ kind: 'button', label })),
    { kind: 'a', label: 'Manage willowpost.example renewals' },
  ].map((control, index) => ({ ...control, reference: `${index + 1}` })),
};

/** A person's browser whose page is refused this often before it has loaded. */
function browser(refusals: number) {
  const pressed: unknown[] = [];
  const permits = vi.fn(async (_: { name: string }) => false);
  const open = vi.fn<BrowserBridge['open']>(async () => ({
    extensionVersion: '0.1.11',
    async request(op, fields) {
      if (op === 'page-click') pressed.push(fields);
      if (refusals-- > 0) throw new BrowserBridgeError('refused', op);
      return page;
    },
    close: async () => {},
  }));
  const hosting = createHostingBrowser({
    available: true,
    open,
  } as Partial<BrowserBridge> as BrowserBridge);
  const context = {
    host: { provider: 'godaddy', status: 'pending' },
    connection: {},
    sites: [],
  };
  const place = { userId: 'robin', orgId: randomUUID() };
  /** What the agent of a conversation reads. */
  async function ask(chatId: string, operation: string, fields: object = {}) {
    const { signal } = new AbortController();
    const reply = {
      ...place,
      chatId,
      siteId: null,
      incidentId: chatId,
      signal,
      permits,
      api: async () => context,
    };
    const asked = { hostingId, operation, ...fields };
    const answer = hosting.tools(reply).call('trellane_hosting_browser', asked);
    await vi.advanceTimersByTimeAsync(10_000);
    return answer;
  }
  return { ask, open, pressed, permits, progress: () => hosting.progress({ ...place, hostingId }) };
}

test('a page that loads slowly is observed later, in the same session', async () => {
  const { ask, open, progress } = browser(8);
  expect(await ask('one', 'start')).toMatchObject({ started: true, observation: null });
  expect(await ask('one', 'observe')).toEqual(page);
  expect(progress()).toEqual({ signedIn: true, hostingFound: true, cpanelOpen: false });
  expect(await ask('one', 'start')).toEqual({ started: true, observation: page });
  expect(await ask('two', 'start')).toEqual({
    error: 'Another hosting browser session is active',
  });
  expect(open).toHaveBeenCalledOnce();
});

test('a session whose page stays away is opened anew, and none lasts for ever', async () => {
  const { ask, open, progress } = browser(8 + 3);
  await ask('one', 'start');
  expect(await ask('one', 'start')).toEqual({ started: true, observation: page });
  expect(open).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  expect(progress()).toBeNull();
  expect(await ask('two', 'start')).toEqual({ started: true, observation: page });
});

test('an agent presses the links that lead to a website’s cPanel, and anything else once the person allows it', async () => {
  const { ask, pressed, permits } = browser(0);
  await ask('one', 'start');
  const { snapshot, controls } = page;
  const press = (reference: string) => ask('one', 'click', { snapshot, reference });
  for (const { reference } of controls) await press(reference);
  expect(pressed).toHaveLength(links.length);
  expect(permits.mock.calls.map(([{ name }]) => name)).toEqual([
    ...buttons,
    'Manage willowpost.example renewals',
  ]);

  permits.mockResolvedValueOnce(true);
  await press('5');
  expect(pressed.at(-1)).toEqual({ snapshot, reference: '5' });
  // Of another page nobody knows what it is called.
  expect(await ask('one', 'click', { snapshot: randomUUID(), reference: '1' })).toEqual({
    error: 'Observe the control before clicking',
  });
});

test.each([
  ['a service that is silent', new TypeError('fetch failed'), true],
  ['a service that is late', new DOMException('Late.', 'TimeoutError'), true],
  ['a reply that was stopped', new DOMException('Stopped.', 'AbortError'), false],
])('an agent reads what to do after %s: %s', (_, error, isTold) => {
  expect(browserFailureMessage(error)).toEqual(
    isTold ? expect.stringContaining('Retry in a moment') : undefined,
  );
});
