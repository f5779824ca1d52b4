import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { refused } from '../test-run.ts';
import { discoverWebsites } from './discovery.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// What has left the account leaves the list, unless no page of it can be read any more.
test.each<[string, string[][], string[], boolean]>([
  ['the last shared website has left', [['rookery.example']], [], true],
  ['the second page is built in another way', [['rookery.example'], []], [], false],
  ['every own website has left', [[]], ['sharedbarn.example'], true],
  ['no list shows a website', [[]], [], false],
])('%s', async (_, owned, shared, isWhole) => {
  let view = 'owned';
  let page = 0;
  // The person takes a minute to sign in, and the page that follows moves on as it is read.
  let signIn = 40;
  const request = async (op: string, fields?: { action: string }) => {
    if (fields?.action === 'next-page') page++;
    else if (op === 'siteground-act') view = fields?.action ?? '';
    if (signIn-- === 1) throw refused(true);
    return {
      signedIn: signIn < 0,
      inList: true,
      loading: false,
      view,
      domains: view === 'owned' ? (owned[page] ?? []) : shared,
      actions:
        view !== 'owned'
          ? ['websites']
          : page < owned.length - 1
            ? ['next-page']
            : ['collaborations'],
    };
  };
  const found = discoverWebsites({
    browser: { request } as never,
    signal: new AbortController().signal,
    tell: () => {},
    checkpoint: async () => {},
    choose: async (_observation, action) => action,
  });
  await vi.runAllTimersAsync();
  expect(await found).toEqual({ websites: [...owned.flat(), ...shared], isWhole });
});
