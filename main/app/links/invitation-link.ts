import { PRODUCTION_ORIGIN } from '../../../shared/product.ts';

/** Only invitations to the released cloud service may be copied, whichever one this app talks to. */
export function isInvitationLink(address: string): boolean {
  const { origin, pathname, hash } = new URL(address);
  return (
    origin === PRODUCTION_ORIGIN && pathname === '/sign-in' && /^#invite=[0-9a-f]{64}$/.test(hash)
  );
}
