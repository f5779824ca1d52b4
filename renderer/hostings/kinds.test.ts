import { expect, test } from 'vitest';
import type { Hosting } from '../../shared/cloud/index.ts';
import { isHostingConnected, manualWebsiteInput } from './kinds.ts';

test.each([
  ['  www.Example.com ', { name: 'example.com', url: 'https://www.example.com/' }],
  [
    'http://ana:secret@shop.example:8080/eu?x=1#top',
    { name: 'shop.example', url: 'http://shop.example:8080/eu' },
  ],
  ['', null],
  ['localhost', null],
  ['ftp://example.com', null],
  ['https://', null],
])('the typed address "%s"', (typed, website) => {
  expect(manualWebsiteInput('h', typed)).toEqual(website && { hostingId: 'h', ...website });
});

const server = { hostname: 'h', username: 'u', port: 22, publicKey: 'k' };
const ssh = { ...server, method: 'trellane-key' };
const seen = { ...ssh, pendingFingerprint: 'SHA256:new' };
const inventory = { websites: ['one.example'], observedAt: '' };
test.each<[boolean, string, object, string?]>([
  [false, 'manual', { ssh: seen }],
  [true, 'manual', { ssh }, 'verified'],
  [false, 'adm-tools', {}, 'verified'],
  [true, 'adm-tools', { api: { connectedAt: 'now' } }],
  [false, 'adm-tools', { api: {} }],
  [false, 'siteground', { sitegroundInventory: inventory, ssh }],
  [true, 'siteground', { ssh: seen }],
  [true, 'siteground', { sitegroundAccess: { servers: { s: { ...server, verifiedAt: 'now' } } } }],
  [false, 'godaddy', { godaddy: { servers: { s: server } } }],
  [false, 'manual', { ssh }, 'revoked'],
])('connected is %s: %s with %j %s', (isConnected, provider, connection, status = 'new') => {
  expect(isHostingConnected({ provider, connection, status } as Hosting)).toBe(isConnected);
});
