import { newPasswordToken } from '../../shared/cloud/index.ts';

/** What the page's address says about the sign-in that it belongs to. */
export const pageQuery = (): Record<string, string> =>
  Object.fromEntries(new URLSearchParams(window.location.search));

export const invitationInAddress = ({ hash }: Pick<Location, 'hash'>) =>
  new URLSearchParams(hash.slice(1)).get('invite') ?? '';

/** Whether the address continues a sign-in that even a signed-in person must see to its end. */
export function hasAuthContinuation(address: Pick<Location, 'pathname' | 'search' | 'hash'>) {
  const { pathname, search } = address;
  if (pathname === '/onboarding' || pathname === '/sign-up') return true;
  if (pathname !== '/sign-in') return false;
  if (newPasswordToken(address)) return true;
  const query = new URLSearchParams(search);
  return query.has('client_id') || query.has('joined') || invitationInAddress(address) !== '';
}

export type Mode = 'sign-in' | 'sign-up';

export function startingMode(): Mode {
  const { signup, client_id } = pageQuery();
  if (signup !== undefined) return signup === '1' ? 'sign-up' : 'sign-in';
  const { pathname } = window.location;
  const isNew =
    invitationInAddress(window.location) !== '' ||
    pathname === '/sign-up' ||
    // Whoever follows the mail that proves their address has an account.
    (client_id !== undefined && pathname !== '/onboarding');
  return isNew ? 'sign-up' : 'sign-in';
}

/** Keeps the mode for a reload. */
export function rememberMode(mode: Mode) {
  const address = new URL(window.location.href);
  address.searchParams.set('signup', mode === 'sign-up' ? '1' : '0');
  window.history.replaceState(null, '', address);
}
