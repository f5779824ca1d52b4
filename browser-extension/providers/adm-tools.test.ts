import { expect, test, vi } from 'vitest';
import type { Mark } from '../page.ts';
import { ProviderTab } from '../provider-tab.ts';
import { admTools } from './adm-tools.ts';

/** The account’s own pages lead to its API. Nothing else tells them from a page that asks for a code. */
test('an unlisted page is a part of the sign-in until a page of the account was seen', async () => {
  let shown = { path: '/', isAccount: false };
  const count = (marks: Record<string, Mark>) =>
    Object.fromEntries(
      Object.keys(marks).map((name) => [name, Number(shown.isAccount && name === 'openApi')]),
    );
  vi.stubGlobal('chrome', {
    tabs: {
      create: async () => ({ id: 1 }),
      get: async () => ({ id: 1, status: 'complete', url: `https://adm.tools${shown.path}` }),
    },
    scripting: {
      executeScript: async ({ args: [order] = [] }: { args?: { values: [never] }[] }) => [
        { result: order && count(order.values[0]) },
      ],
    },
  });
  vi.stubGlobal('URLPattern', function (this: { test: unknown }, pattern: string) {
    this.test = (url: string) => url.startsWith(pattern.replace(/\*$/, ''));
  });
  const tab = new ProviderTab(admTools, {});
  await tab.open();
  const stages = [];
  for (shown of [
    { path: '/user/login/', isAccount: false },
    { path: '/user/code/', isAccount: false },
    { path: '/', isAccount: true },
    { path: '/user/news/', isAccount: false },
  ])
    stages.push(Object(await admTools.operations.inspect?.(tab, {})).stage);
  expect(stages).toEqual(['sign-in', 'sign-in', 'unsupported', 'unsupported']);
  vi.unstubAllGlobals();
});
