import { createHash, X509Certificate } from 'node:crypto';

/** A server that plays outside names on this computer, and the certificate that it shows. */
export interface PlayedServer {
  /** "accounts.google.com:443" to "127.0.0.1:40123". */
  names: Readonly<Record<string, string>>;
  cert: string;
}

/** The Local app leads its websites' names to its router. */
const LOCAL_WEBSITES = ['*.local', '127.0.0.1'];

/** With these a Chromium finds what is played here. */
export const browserSwitches = (...servers: readonly PlayedServer[]) => [
  `--host-resolver-rules=${[
    ...servers.flatMap(({ names }) => Object.entries(names)),
    LOCAL_WEBSITES,
  ]
    .map(([name, place]) => `MAP ${name} ${place}`)
    .join(',')}`,
  `--ignore-certificate-errors-spki-list=${servers.map(({ cert }) => fingerprintOf(cert)).join(',')}`,
];

const fingerprintOf = (cert: string) =>
  createHash('sha256')
    .update(new X509Certificate(cert).publicKey.export({ type: 'spki', format: 'der' }))
    .digest('base64');
