import { expect, test } from 'vitest';
import type { Hosting } from '../../../../shared/cloud/index.ts';
import { hostingsFor, savedList } from './hostings.ts';

const hosting = (provider: string, connection: object) =>
  ({ id: 'h', name: 'Studio', provider, status: 'not-connected', connection }) as Hosting;
const observedAt = '2026-01-01T00:00:00Z';
const sitegroundInventory = { websites: ['shop.example'], observedAt };

test.each([
  ['adm-tools', { api: { connectedAt: 'now' } }, 'verified', undefined],
  ['adm-tools', {}, 'not-connected', undefined],
  ['siteground', { sitegroundInventory }, 'not-connected', sitegroundInventory],
  ['godaddy', {}, 'not-connected', { websites: [], observedAt: null }],
  ['manual', {}, 'not-connected', undefined],
])(
  'an agent reads how a hosting of %s with %j really stands',
  (provider, connection, status, list) => {
    const one = hosting(provider, connection);
    expect(hostingsFor([one])).toEqual([{ id: 'h', name: 'Studio', provider, status }]);
    expect(savedList(one)).toEqual(list);
  },
);
