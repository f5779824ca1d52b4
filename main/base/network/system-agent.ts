import tls from 'node:tls';
import type { Session } from 'electron';
import { certificateNotTrusted, proxyInTheWay } from '../../../shared/errors/index.ts';
import { ProxyFailed, SystemAgent } from '../../../shared/system-agent.ts';

/** The types are those of an older Node than the shell brings. */
const certificates = (from: 'default' | 'system') =>
  (tls as unknown as { getCACertificates(from: string): string[] }).getCACertificates(from);

/** For connections that the shell's own network doesn't offer: they go where its requests would go. */
export const createSystemAgent = (network: Pick<Session, 'resolveProxy'>) =>
  new SystemAgent({
    resolveProxy: (address) => network.resolveProxy(address),
    authorities: () => [...certificates('default'), ...certificates('system')],
  });

const REFUSALS = {
  kind: 'This computer’s network settings name a SOCKS proxy, through which Trellane can’t run commands on websites’ servers. An HTTP proxy would do.',
  password:
    'The proxy in this computer’s network settings asks for a password, which Trellane can’t give it for commands on websites’ servers.',
} as const;

/** By which Node names what is wrong with a certificate. */
const CERTIFICATE = /CERT|LEAF_SIGNATURE/;

/** What of this computer's network stood in the way of such a connection; `lasts` where another try gets no further. */
export function connectionObstacle(error: Error): { sentence: string; lasts: boolean } | undefined {
  const { code = '' } = (error.cause ?? error) as NodeJS.ErrnoException;
  if (CERTIFICATE.test(code)) return { sentence: certificateNotTrusted, lasts: true };
  if (!(error instanceof ProxyFailed)) return;
  const { refusal } = error;
  return { sentence: refusal ? REFUSALS[refusal] : proxyInTheWay, lasts: refusal !== undefined };
}
