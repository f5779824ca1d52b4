import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';

/** AI tools keep names with KEY, TOKEN or SECRET from the shells that they start. */
export const PROOF = 'TRELLANE_WORKPLACE';

const secret = randomBytes(32);
const proofOf = (folder: string) => createHmac('sha256', secret).update(folder).digest('hex');

/**
 * What a program inherits that the app starts to work in a folder. The files that lead to a website can be read by every
 * program of the account, so the relay lets in only what brings this along.
 */
export const workplaceEnvironment = (folder: string) => ({ [PROOF]: proofOf(folder) });

export const workplaceNames = [PROOF];

export function provesWorkplace(folder: string, shown: string): boolean {
  const [own, other] = [Buffer.from(proofOf(folder)), Buffer.from(shown)];
  return own.length === other.length && timingSafeEqual(own, other);
}
