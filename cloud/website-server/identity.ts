import { connect } from 'node:net';
import ssh2 from 'ssh2';
import { fingerprintOf } from './place.ts';
import { InnerAddress, type Reach } from './reach.ts';

/** The identity that a server shows. Nobody signs in: the connection ends as soon as it is known. */
export function identityOf(
  reach: Reach,
  address: { hostname: string; port: number },
  limit = 15_000,
): Promise<string | undefined> {
  const client = new ssh2.Client();
  return new Promise((resolve, reject) => {
    let fingerprint: string | undefined;
    const end = () => {
      client.end();
      resolve(fingerprint);
    };
    client.on('error', (error) => (error instanceof InnerAddress ? reject(error) : end()));
    client.on('close', end);
    client.connect({
      sock: connect(reach.to(address.hostname, address.port)),
      // Never sent: the verifier refuses the server before.
      username: 'trellane',
      readyTimeout: limit,
      hostVerifier(key: Buffer) {
        fingerprint = fingerprintOf(key);
        return false;
      },
    });
  });
}
