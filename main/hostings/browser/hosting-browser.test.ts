import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BrowserBridge, BrowserBridgeError } from '../../browser-bridge/index.ts';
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
const page = { origin: 'https://host.godaddy.com' };

/** A person's browser whose page is refused this often before it has loaded. */
function browser(refusals: number) {
  const open = vi.fn<BrowserBridge['open']>(async () => ({
    extensionVersion: '0.1.11',
    async request(op) {
      if (refusals-- > 0) throw new BrowserBridgeError('refused', op);
      return page;
    },
    close: async () => {},
  }));
  const hosting = createHostingBrowser({ open } as Partial<BrowserBridge> as BrowserBridge);
  const context = {
    host: { provider: 'godaddy', status: 'pending' },
    connection: {},
    sites: [],
  };
  const place = { userId: 'robin', orgId: randomUUID() };
  /** What the agent of a conversation reads. */
  async function ask(chatId: string, operation: string) {
    const { signal } = new AbortController();
    const reply = { ...place, chatId, siteId: null, signal, api: async () => context };
    const answer = hosting.tools(reply).call('trellane_hosting_browser', { hostingId, operation });
    await vi.advanceTimersByTimeAsync(10_000);
    return answer;
  }
  return { ask, open, progress: () => hosting.progress({ ...place, hostingId }) };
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
