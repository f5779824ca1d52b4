/*
 * Builds a hosting from the provider, connection and status of each table row and compares the
 * text that hostingStatus gives with the first column.
 */
import { expect, test } from 'vitest';
import type { Hosting } from '../../shared/cloud/index.ts';
import { hostingStatus } from './hosting-status.ts';

const ssh = { hostname: 'h', username: 'u', port: 22, method: 'trellane-key' };
const customDiscovery = { lastSuccess: { websites: [{ id: 'w' }] } };
const sitegroundInventory = { websites: ['one.example'], observedAt: 'now' };

// The fourth column may be left out and then counts as not-connected, so the first two rows differ
// in nothing but their status.
test.each<[string, string, object, string?]>([
  ['Access saved', 'cloudways', { ssh, customDiscovery }, 'verified'],
  // Its server refuses Trellane, whatever was found there before.
  ['Needs verification', 'cloudways', { ssh, customDiscovery }],
  ['Account connected', 'adm-tools', { api: { connectedAt: 'now' } }],
  ['Website setup needed', 'adm-tools', { api: {} }, 'verified'],
  ['Server setup needed', 'siteground', { sitegroundInventory }],
  ['Not connected', 'manual', {}],
])('"%s" stands beside %s with %j', (text, provider, connection, status = 'not-connected') => {
  expect(hostingStatus({ provider, connection, status } as Hosting).text).toBe(text);
});
