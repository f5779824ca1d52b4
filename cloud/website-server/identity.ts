import ssh2 from 'ssh2';
import { fingerprintOf } from './place.ts';

/** The identity that a server shows. Nobody signs in: the connection ends as soon as it is known. */
export function identityOf(
  address: { hostname: string; port: number },
  limit = 15_000,
): Promise<string | undefined> {
  const client = new ssh2.Client();
  return new Promise((resolve) => {
    let fingerprint: string | undefined;
    const end = () => {
      client.end();
      resolve(fingerprint);
    };
    client.on('error', end);
    client.on('close', end);
    client.connect({
      host: address.hostname,
      port: address.port,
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
