import type { AuthorizationAttempt } from '../../shared/cloud/index.ts';
import { CONTENTSQUARE, FIGMA, GOOGLE_ACCOUNTS } from '../../shared/outside-origins.ts';
import { t } from '../language/index.ts';

const SIGN_IN_ORIGINS: Readonly<Record<string, string>> = {
  figma: FIGMA,
  'google-analytics': GOOGLE_ACCOUNTS,
  'google-search-console': GOOGLE_ACCOUNTS,
};

/** Only a service's own sign-in page is opened for its accounts. */
export function accountAuthorizationUrl(provider: string, link: string): string {
  const url = pageOf(SIGN_IN_ORIGINS[provider], link);
  if (!url) throw new Error(t('connections.accountsSignInCouldNotOpen'));
  return url.href;
}

/** The same for the person's own Figma. */
export function authorizationUrl(link: string): string {
  const url = pageOf(FIGMA, link);
  if (url?.pathname !== '/oauth')
    throw new Error(t('connections.clientFigmaAuthorizationCouldNotBeOpened'));
  return url.href;
}

/** The same for Contentsquare, and only for an attempt that nobody else can finish. */
export function contentsquareAuthorizationUrl(link: string): string {
  const url = pageOf(CONTENTSQUARE, link);
  if (
    url?.pathname !== '/authorize' ||
    !url.searchParams.get('state') ||
    url.searchParams.get('code_challenge_method') !== 'S256'
  )
    throw new Error(t('connections.ContentsquareDetailsInvalidAuthorizationURL'));
  return url.href;
}

function pageOf(origin: string | undefined, link: string): URL | undefined {
  const url = URL.canParse(link) ? new URL(link) : undefined;
  return url && url.origin === origin && !url.username && !url.password ? url : undefined;
}

/** On the desktop the person's browser shows it. The web page gives way to it, and they come back later. */
export function openAuthorization(address: string) {
  if (window.trellane) window.open(address, '_blank', 'noopener,noreferrer');
  else window.location.assign(address);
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
