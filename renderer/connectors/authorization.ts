import type { AuthorizationAttempt } from '../../shared/cloud/index.ts';
import { t } from '../language/index.ts';

const GOOGLE = 'https://accounts.google.com';
const SIGN_IN_ORIGINS: Readonly<Record<string, string>> = {
  figma: 'https://www.figma.com',
  'google-analytics': GOOGLE,
  'google-search-console': GOOGLE,
};

/** Only a service's own sign-in page is opened for its accounts. */
export function accountAuthorizationUrl(provider: string, link: string): string {
  const url = URL.canParse(link) ? new URL(link) : undefined;
  if (!url || url.origin !== SIGN_IN_ORIGINS[provider] || url.username || url.password)
    throw new Error(t('connections.accountsSignInCouldNotOpen'));
  return url.href;
}

/** Why a sign-in has ended without a connection. */
export function attemptMessage(
  { status, code }: AuthorizationAttempt,
  reconnecting?: string,
): string {
  if (status === 'expired') return t('connections.accountsSignInExpired');
  if (status === 'cancelled') return t('connections.accountsSignInCancelled');
  if (code === 'different_account' && reconnecting)
    return t('connections.accountsDifferentAccount', { account: reconnecting });
  if (code === 'account_changed') return t('connections.accountsAccountChanged');
  if (code === 'manager_required') return t('connections.accountsManagersOnly');
  return t('connections.accountsSignInFailed');
}
