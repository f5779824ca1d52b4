import tls from 'node:tls';
import type { Session } from 'electron';
import { SystemAgent } from '../../../shared/system-agent.ts';

/** The types are those of an older Node than the shell brings. */
const certificates = (from: 'default' | 'system') =>
  (tls as unknown as { getCACertificates(from: string): string[] }).getCACertificates(from);

/** For connections that the shell's own network doesn't offer: they go where its requests would go. */
export const createSystemAgent = (network: Pick<Session, 'resolveProxy'>) =>
  new SystemAgent({
    resolveProxy: (address) => network.resolveProxy(address),
    authorities: () => [...certificates('default'), ...certificates('system')],
  });
