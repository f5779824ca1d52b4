import { connect } from 'node:net';
import ssh2 from 'ssh2';
import { Dropped, despiteDrops } from './connections.ts';
import { fingerprintOf } from './place.ts';
import { InnerAddress, type Reach } from './reach.ts';

/** The identity that a server shows. Nobody signs in: the connection ends as soon as it is known. */
export const identityOf = (...order: Parameters<typeof shownOnce>) =>
  despiteDrops(() => shownOnce(...order)).catch((error) => {
    if (!(error instanceof Dropped)) throw error;
    return undefined;
  });

function shownOnce(
  reach: Reach,
  address: { hostname: string; port: number },
  limit = 15_000,
): Promise<string | undefined> {
  const client = new ssh2.Client();
  return new Promise((resolve, reject) => {
    let fingerprint: string | undefined;
    let isThere = false;
    const end = (error?: Error & { level?: string }) => {
      client.end();
      if (error instanceof InnerAddress) reject(error);
      const isDropped = isThere && !fingerprint && error?.level !== 'client-timeout';
      if (isDropped) reject(new Dropped());
      else resolve(fingerprint);
    };
    client.on('connect', () => {
      isThere = true;
    });
    client.on('error', end);
    client.on('close', () => end());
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
