/*
 * Checks what becomes of a provider id that the list lacks: in an answer it turns into `manual`,
 * in a request it is refused.
 */
import { expect, test } from 'vitest';
import { hostingRequests } from './cloud/index.ts';
import { type HostingProvider, offeredProviders, providerOf } from './hosting-providers.ts';

test('an app that is older than a provider works with its hostings as with any other server', () => {
  const answer = {
    host: { provider: 'newer-than-this', status: 'verified' },
    connection: {},
    sites: [],
  };
  const { host } = hostingRequests.connectionContext.answer.parse(answer);
  expect(host.provider).toBe('manual');
  // The window takes answers as they come.
  expect(providerOf('newer-than-this' as HostingProvider)).toBe(providerOf('manual'));
  const body = { name: 'Studio', provider: 'newer-than-this' };
  expect(hostingRequests.create.body.safeParse(body).success).toBe(false);
});

test('people choose a brand once', () => {
  // All three GoDaddy ids share one family, and `godaddy` alone equals it; were the others offered
  // too, the set would be smaller than the list.
  const names = offeredProviders.map((provider) => providerOf(provider).name);
  expect(names).toContain('GoDaddy');
  expect(new Set(names).size).toBe(names.length);
});
