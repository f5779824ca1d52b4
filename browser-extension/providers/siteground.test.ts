import { expect, test } from 'vitest';
import type { ProviderTab } from '../provider-tab.ts';
import { siteGround } from './siteground.ts';

/** The account's own list of websites: its frame is there before the websites are. */
const list = (isLoading: boolean) =>
  ({
    asksToSignIn: async () => false,
    isAt: async () => false,
    count: async () => ({ busy: Number(isLoading), owned: 1, toCollaborations: 1 }),
    act: async () => (isLoading ? [] : ['quayside.example Site Tools']),
  }) as unknown as ProviderTab;

test.each([
  ['is left alone while it loads', true, []],
  ['leads to the tools of the website', false, ['site-tools', 'collaborations']],
])('the list in which a website is looked for %s', async (_case, isLoading, actions) => {
  const seen = await siteGround.operations.inspect?.(list(isLoading), {
    target: 'quayside.example',
  });
  expect(seen).toMatchObject({ page: 'account', actions });
});
