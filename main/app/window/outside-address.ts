import { PRODUCTION_ORIGIN, SUPPORT_ADDRESS } from '../../../shared/product.ts';

/** Whether an address that the page wants to open may be handed to the system's browser or mail program. */
export function opensOutside(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password, pathname } = new URL(address);
  if (username || password) return false;
  return (
    protocol === 'https:' ||
    protocol === 'http:' ||
    (protocol === 'mailto:' && pathname === SUPPORT_ADDRESS)
  );
}

/** The page names the released cloud service; this build may work with another one. */
export const inCloud = (apiOrigin: string, address: string) =>
  address.startsWith(`${PRODUCTION_ORIGIN}/`)
    ? apiOrigin + address.slice(PRODUCTION_ORIGIN.length)
    : address;
