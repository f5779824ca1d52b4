/*
 * Turns the stored facts about a website, its grant, its key and its last check into the labels
 * and notes that screens show, and passes on the folder's components. `checkFreshness` and
 * `websiteBadge` feed `websiteHealth`, and the other health functions and `websiteChatNote` build
 * on its result. Access outranks the check: the outcome of a check chooses the label only once the
 * badge says connected. Nothing here changes a record; some texts go through translation and
 * others are returned as plain English.
 */
import type { Hosting, Website, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { formatDateWithAge } from '../kit/index.ts';
import { ownedCopy, t } from '../language/index.ts';

export { AwaitsAccess } from './awaits-access.tsx';
export { ExistingWebsite, NewPasswordNeeded, notConnected } from './existing-website.ts';
export { Followed } from './followed.tsx';
export { MembersOnly } from './members-only.tsx';
export { NoWebsites } from './no-websites.tsx';
export { LacksOwnKey, useOwnKey } from './own-key.tsx';
export { RunsLive } from './runs-live.tsx';

// What every screen says about a website's access, its last check, its platform and its key.

type Grant = WorkspaceSnapshot['website_grants'][number];
type WebsiteKey = WorkspaceSnapshot['website_keys'][number];

const FRESH_CHECK_MS = 24 * 60 * 60_000;

/**
 * `satisfies` checks the values as label keys yet keeps the literal property names, from which
 * `HealthLabel` is derived. A new label is added here first.
 */
const healthLabels = {
  Disabled: 'websites.WebsiteHealthDisabled',
  'Access revoked': 'websites.WebsiteHealthAccessRevoked',
  'Access removal in progress': 'websites.WebsiteHealthAccessRemovalInProgress',
  'Connection incomplete': 'websites.WebsiteHealthConnectionIncomplete',
  'Last check failed': 'websites.WebsiteHealthLastCheckFailed',
  'Last check passed': 'websites.WebsiteHealthLastCheckPassed',
  'Last check passed, out of date': 'websites.WebsiteHealthLastCheckPassedOutOfDate',
  'Access saved': 'websites.WebsiteHealthAccessSaved',
} satisfies Record<string, LabelKey>;

type HealthLabel = keyof typeof healthLabels;
type Freshness = 'unknown' | 'future' | 'fresh' | 'stale';
export type WebsiteHealth = {
  label: HealthLabel;
  check: 'passed' | 'failed' | 'stale' | 'unknown' | 'unusable';
  /**
   * False for a disabled website too, even while its grant is still active.
   */
  savedAccess: boolean;
};

/**
 * A missing or unreadable time is "unknown", and one ahead of `now` is "future", so a clock that
 * is off does not pass as fresh. The limit is inclusive: a check exactly 24 hours old is fresh,
 * and one a millisecond older is stale.
 */
export function checkFreshness(at: string | null | undefined, now = Date.now()): Freshness {
  const time = at ? Date.parse(at) : Number.NaN;
  if (Number.isNaN(time)) return 'unknown';
  if (time > now) return 'future';
  return now - time <= FRESH_CHECK_MS ? 'fresh' : 'stale';
}

/**
 * A grant, where there is one, decides alone: "active" or "rotating" is usable whatever the
 * status. Without a grant the status has to be "verified".
 */
export const accessStatus = (grant: Grant | undefined, status: string) => ({
  usable: grant ? grant.state === 'active' || grant.state === 'rotating' : status === 'verified',
});

export function websiteBadge(grant: Grant | undefined, status: string) {
  // Both revocation states come before the status, so a website still marked "verified" is not
  // called connected once its access is being taken away.
  if (grant?.state === 'revoked') return { label: 'Access revoked', connected: false } as const;
  if (grant?.state === 'revocation-pending')
    return { label: 'Access removal in progress', connected: false } as const;
  // Needs both: an active grant on an unverified website is incomplete, and so is a verified one
  // whose grant is in some other state. A verified website without a grant is connected.
  return status === 'verified' && accessStatus(grant, status).usable
    ? ({ label: 'Connected', connected: true } as const)
    : ({ label: 'Connection incomplete', connected: false } as const);
}

/**
 * A check dated in the future proves nothing about now, so it becomes "unusable" and is labelled
 * "Access saved", like a website with no known check.
 */
const checks = { fresh: 'passed', future: 'unusable', stale: 'stale', unknown: 'unknown' } as const;

const connectedLabels: Record<WebsiteHealth['check'], HealthLabel> = {
  failed: 'Last check failed',
  passed: 'Last check passed',
  stale: 'Last check passed, out of date',
  unknown: 'Access saved',
  unusable: 'Access saved',
};

export function websiteHealth(
  site: Pick<Website, 'status' | 'last_check_at' | 'last_check_error'>,
  grant: Grant | undefined,
  now = Date.now(),
): WebsiteHealth {
  // A recorded error outweighs the age of the check: an error from three days ago gives "failed",
  // not "stale".
  const check = site.last_check_error ? 'failed' : checks[checkFreshness(site.last_check_at, now)];
  if (site.status === 'disabled') return { label: 'Disabled', check, savedAccess: false };
  const badge = websiteBadge(grant, site.status);
  return badge.connected
    ? { label: connectedLabels[check], check, savedAccess: true }
    : { label: badge.label, check, savedAccess: false };
}

export const healthLabel = (label: HealthLabel) => t(healthLabels[label]);

/**
 * A check that is unknown is not held against the website, while a stale, failed or future-dated
 * one is. Two websites labelled "Access saved" can therefore differ here.
 */
export const healthIsCurrent = ({ savedAccess, check }: WebsiteHealth) =>
  savedAccess && (check === 'passed' || check === 'unknown');

export const healthBadgeVariant = (health: WebsiteHealth) =>
  healthIsCurrent(health) ? 'secondary' : 'outline';

export const checkTimeText = (at: string | null | undefined) =>
  checkFreshness(at) === 'future'
    ? t('websites.WebsiteHealthCheckTimeAhead')
    : formatDateWithAge(at);

export function healthSummary(health: WebsiteHealth, at: string | null | undefined) {
  // Without saved access the time is left out, and the label stands alone without the dot.
  const time = health.savedAccess ? checkTimeText(at) : '';
  return time ? `${healthLabel(health.label)} · ${time}` : healthLabel(health.label);
}

/** What an AI can do about the website now. */
export function websiteChatNote(
  site: Website,
  grant: Grant | undefined,
  key?: WebsiteKey | undefined,
): string {
  if (site.status === 'disabled')
    return 'This website is disabled. Restore it in its settings to go on.';
  const { label, check, savedAccess } = websiteHealth(site, grant);
  // The order sets what is said first: missing access hides a key that keeps work out, and that
  // key in turn hides a failed check.
  if (!savedAccess) return `${label}. Chat can help restore website access; saved context is kept.`;
  if (key?.keepsOut) return t('problems.websiteLoginNone');
  if (check === 'failed')
    return 'The last website check failed. Chat can diagnose it using saved access; keys stay private.';
  return `Saved access for ${site.name}. Website commands check access when they run; keys stay private.`;
}

/**
 * A website with no recorded kind counts as WordPress.
 */
export const websiteKind = ({ kind }: Pick<Website, 'kind'>) =>
  kind && kind !== 'wordpress' ? 'other' : 'wordpress';

export function websitePlatform(site: Website): string {
  const version = site.platform_version;
  // The recorded version comes before the one found at verification: "6.5" gives "WordPress 6.5",
  // and with neither the name stands alone.
  if (websiteKind(site) === 'wordpress')
    return ['WordPress', version || site.verification.wordpress].filter(Boolean).join(' ');
  const platform = [site.platform || 'Platform not identified yet', version]
    .filter(Boolean)
    .join(' ');
  const confidence = site.identification_confidence;
  // With the confidence "high" the ending is "identified by AI (high confidence)"; without one the
  // brackets are dropped.
  if (site.identified_by === 'ai')
    return `${platform} · identified by AI${confidence ? ` (${confidence} confidence)` : ''}`;
  return site.identified_by === 'markers' ? `${platform} · from folder markers` : platform;
}

export function addressProofLabel(site: Website): string {
  if (site.address_proof === 'marker') return 'A marker file was fetched at the website address';
  return site.address_proof === 'wp-cli'
    ? 'WP-CLI confirmed the website address'
    : 'Not proven yet';
}

const HOSTING_KEY = 'Work uses the hosting key.';

/** The state of the website's own key; `available` when its hosting offers one. */
export function websiteKeyStatus(key: WebsiteKey | undefined, available: boolean) {
  // No key record and the state "none" read the same; `available` changes the label, not the
  // detail.
  if (!key || key.state === 'none')
    return {
      label: available ? 'Not created yet' : 'Not available for this hosting yet',
      detail: HOSTING_KEY,
    };
  switch (key.state) {
    case 'verified':
      return {
        label: 'Verified',
        detail: key.reaches || "Only this website's folder and its database.",
      };
    case 'checking':
      return {
        label: 'Checking…',
        detail: key.reason || 'Work uses the hosting key until the check passes.',
      };
    case 'not-isolated':
      // `reaches` tells two cases apart: with it the key opens more than this website, and the
      // detail says what. Without it the key is "Not needed", and the detail names the hosting
      // key.
      return {
        label: key.reaches ? 'Opens more than this website' : 'Not needed',
        detail: [key.reason, key.reaches || HOSTING_KEY].filter(Boolean).join(' '),
      };
    // Takes in each state not named above, so a state added later reads as "Failed" until it has
    // its own case.
    default:
      return {
        label: 'Failed',
        detail: [key.reason || 'The website key did not pass its check.', HOSTING_KEY].join(' '),
      };
  }
}

/** The hosting's name with its provider, unless the name says it already. */
export function hostingLabel({ name, provider }: Pick<Hosting, 'name' | 'provider'>): string {
  const providerName = providerOf(provider).name;
  // Compares letters and digits alone, so "My-Host" and "myhost" count as the same name and the
  // provider is not said twice. Characters outside a to z and 0 to 9 are dropped, accented letters
  // included.
  const plain = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '');
  const says = [providerName, provider].some((known) => plain(known) === plain(name));
  return says ? ownedCopy(providerName) : `${name} · ${ownedCopy(providerName)}`;
}
