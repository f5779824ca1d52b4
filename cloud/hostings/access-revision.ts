import type { HostingConnection } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';

type Ssh = NonNullable<HostingConnection['ssh']>;
type Discovery = HostingConnection['customDiscovery'];

/** Another one for another server, another account there or another key; the same one wherever the server moves. */
export const accessRevision = ({ fingerprint, username, method, publicKey }: Ssh) =>
  hashOf(JSON.stringify([fingerprint, username, method, publicKey]));

export const isOpen = (exploration?: { status: string }) =>
  exploration?.status === 'queued' || exploration?.status === 'running';

const CHANGED = 'The access to this server has changed. Explore its websites again.';

/** Other access ends an exploration, and leaves what earlier ones have found out of date. */
export function discoveryAfter(discovery: Discovery, ssh: Ssh | undefined): Discovery {
  const { current } = discovery ?? {};
  const sourceRevision = ssh ? accessRevision(ssh) : '';
  if (!current || current.sourceRevision === sourceRevision) return discovery;
  const ended = { status: 'failed', error: CHANGED, finishedAt: new Date().toISOString() } as const;
  return { ...discovery, current: { ...current, sourceRevision, ...(isOpen(current) && ended) } };
}
