/*
 * Checks which found websites are joined with the workspace's records, which of them can be
 * connected, and how accounts are ordered. The inventory helper builds a hosting and a matching
 * snapshot from short descriptions, and rows reduces the result to id, linked record and
 * canConnect. The expected arrays also fix the order, as accounts and their websites come back
 * sorted.
 */
import { expect, test } from 'vitest';
import type { Hosting, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { addWebsiteChoices, hostingInventory } from './inventory.ts';

/**
 * Also serves as a server id below, because a website without an environment counts as lying on a
 * server with the hosting's own id.
 */
const H = 'hosting';
type Sites = { id: string; url: string; connection?: object; status?: string; server?: string }[];

function inventory(
  provider: string,
  connection: object,
  sites: Sites = [],
  servers: { id: string; provider_account_id?: string; legacy?: boolean }[] = [],
) {
  const hosting = { id: H, name: 'Studio', provider, status: 'verified', connection };
  // The given fields are spread last and override the defaults. A site's name is its id, and that
  // name is what the list sorts by.
  const data = {
    sites: sites.map((site) => ({ hosting_id: H, name: site.id, connection: {}, ...site })),
    hosting_servers: servers.map((server) => ({ hosting_id: H, legacy: false, ...server })),
    site_environments: sites.flatMap(({ id, server }) =>
      server ? [{ site_id: id, hosting_id: H, server_id: server }] : [],
    ),
  };
  return [hosting as unknown as Hosting, data as unknown as WorkspaceSnapshot] as const;
}
/** Each website with the record it is linked to, and whether it can be connected. */
const rows = (...given: Parameters<typeof inventory>) =>
  hostingInventory(...inventory(...given)).flatMap(({ websites }) =>
    websites.map(({ id, site, canConnect }) => [id, site?.id, canConnect]),
  );

const api = (...websites: [string, string][]) => ({
  api: {
    connectedAt: 'now',
    websiteDiscoverySupported: true,
    services: [],
    websites: websites.map(([id, url]) => ({
      id,
      accountId: '1',
      url,
      hostname: new URL(url).host,
    })),
  },
});

test('a provider’s website is one of the workspace’s only where no other could be meant', () => {
  const shop = 'https://shop.example/';
  expect(
    rows('adm-tools', api(['1', shop]), [{ id: 'a', url: 'http://www.shop.example' }]),
  ).toEqual([['discovered:1', 'a', true]]);
  const twice = [
    { id: 'a', url: shop },
    { id: 'b', url: shop },
  ];
  // Two records share the address, so neither is linked and the found website can't be connected.
  // Both records are listed after it, in the account that is sorted last.
  expect(rows('adm-tools', api(['1', shop]), twice)).toEqual([
    ['discovered:1', undefined, false],
    ['site:a', 'a', true],
    ['site:b', 'b', true],
  ]);
  // Here two found websites share the address. The record can't be given to either, but each can
  // still be connected as a new one.
  expect(
    rows('adm-tools', api(['1', shop], ['2', 'http://shop.example']), [{ id: 'a', url: shop }]),
  ).toEqual([
    ['discovered:1', undefined, true],
    ['discovered:2', undefined, true],
    ['site:a', 'a', true],
  ]);
});

/**
 * The website was found at revision r1; passing another current revision makes that finding stale,
 * and changes overrides single fields of the website.
 */
const explored = (changes: object = {}, current = 'r1') => ({
  ssh: { fingerprint: 'SHA256:x', verifiedAt: 'now' },
  customDiscovery: {
    current: { sourceRevision: current },
    lastSuccess: {
      sourceRevision: 'r1',
      websites: [
        {
          id: 'c',
          serverId: H,
          hostname: 'shop.example',
          url: 'https://shop.example',
          aliases: ['shop.example'],
          sitePath: '/srv/shop',
          source: 'nginx',
          ...changes,
        },
      ],
    },
  },
});

test('a website that was found on a server is connected while what is known of it holds', () => {
  expect(rows('manual', explored())).toEqual([['custom:c', undefined, true]]);
  // The server's source has moved on to r2 since the exploration, so the folder may no longer
  // hold.
  expect(rows('manual', explored({}, 'r2'))).toEqual([['custom:c', undefined, false]]);
  expect(rows('manual', explored({ sitePath: null }))).toEqual([['custom:c', undefined, false]]);
  const moved = { id: 'a', url: 'https://shop.example', connection: { sitePath: '/srv/old' } };
  // Linked all the same, but the saved folder /srv/old differs from the found /srv/shop, which
  // rules out connecting.
  expect(rows('manual', explored(), [moved])).toEqual([['custom:c', 'a', false]]);
  // The same address on another server is another website.
  const elsewhere = { id: 'a', url: 'https://shop.example', server: 's2' };
  // The record sits on s2 and the finding on the hosting's own server, so they stay two rows. The
  // name "a" sorts before "shop.example".
  expect(rows('manual', explored(), [elsewhere], [{ id: 's2' }])).toEqual([
    ['site:a', 'a', false],
    ['custom:c', undefined, true],
  ]);
  const choices = addWebsiteChoices(...inventory('manual', explored()));
  expect(choices.ready.map(({ customWebsiteId }) => customWebsiteId)).toEqual(['c']);
});

test('a website seen at SiteGround is connected over the one server that is its own', () => {
  // Each host name becomes a verified server whose id is its position, so the same name given
  // twice makes two servers.
  const seen = (...hosts: string[]) => ({
    sitegroundInventory: { websites: ['shop.example'], observedAt: 'now' },
    sitegroundAccess: {
      servers: Object.fromEntries(
        hosts.map((hostname, id) => [id, { hostname, verifiedAt: 'now' }]),
      ),
    },
  });
  expect(rows('siteground', seen('ssh.shop.example'))).toEqual([
    ['observed:shop.example', undefined, true],
  ]);
  // Two verified servers answer to the expected name, and nothing tells which one is meant.
  expect(rows('siteground', seen('ssh.shop.example', 'ssh.shop.example'))).toEqual([
    ['observed:shop.example', undefined, false],
  ]);
  const site = { id: 'a', url: 'https://www.shop.example' };
  expect(rows('siteground', seen('ssh.shop.example'), [site])).toEqual([['site:a', 'a', false]]);
});

test('accounts are counted as people count', () => {
  const services = ['10', '2'].map((id) => ({ id, name: '' }));
  const given = inventory('adm-tools', { api: { services, websites: [] } }, [
    { id: 'a', url: 'https://a.example' },
  ]);
  // Numbers in names are compared by value, which puts 2 before 10. The site without an account
  // lands in the connection's account, which comes last whatever its name.
  expect(hostingInventory(...given).map(({ id }) => id)).toEqual(['2', '10', 'connection']);
});
