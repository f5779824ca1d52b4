import { expect, test } from 'vitest';
import { describeCloneSource, isOf } from './source.ts';

const site = { id: 's', name: 'Bakery', url: 'https://bakery.example', status: 'verified' };

/** What the cloud says of the website, marked like this. */
const marked = (environment: string, revision: number, url = site.url) =>
  describeCloneSource(
    async (path) => {
      if (path.endsWith('/snapshot'))
        return {
          role: 'owner',
          sites: [{ ...site, url, hosting_id: 'h' }],
          hosting: [{ id: 'h', name: 'Host', provider: 'manual' }],
          site_environments: [{ site_id: 's', environment, revision, server_id: 'v' }],
          website_grants: [],
        };
      if (path.endsWith('/repository')) return { repository: null, branch: null };
      return path.endsWith('/connection') ? { connected: false } : { settings: [] };
    },
    'ann',
    'o',
    's',
  );

test('choosing a workflow marks a website as live, which leaves its copies the website’s', async () => {
  const before = await marked('unclassified', 1);
  expect([
    isOf(before, await marked('production', 2)),
    isOf(before, await marked('staging', 3)),
    isOf(before, await marked('production', 2, 'https://other.example')),
  ]).toEqual([true, false, false]);
});
