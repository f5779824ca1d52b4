import type { Hosting } from '../../../../shared/cloud/index.ts';
import { providerOf } from '../../../../shared/hosting-providers.ts';
import { picked } from './picked.ts';

/** An account that its provider lets Trellane into has no server whose state the record could tell. */
const isAccountConnected = ({ provider, connection }: Hosting) =>
  providerOf(provider).listsWebsites === 'account' && connection.api?.connectedAt !== undefined;

/** What an agent reads of a workspace's hostings. */
export const hostingsFor = (hostings: readonly Hosting[]) =>
  hostings.map((hosting) =>
    picked(isAccountConnected(hosting) ? { ...hosting, status: 'verified' } : hosting, [
      'id',
      'name',
      'provider',
      'status',
      'verified_at',
    ]),
  );

/** The websites that only the provider's own pages, or people, list: as they were saved last. */
export function savedList({ provider, connection }: Hosting) {
  const { listsWebsites } = providerOf(provider);
  if (listsWebsites !== 'browser' && listsWebsites !== 'person') return;
  const { websites = [], observedAt = null } = connection.sitegroundInventory ?? {};
  return { websites, observedAt };
}
