/*
 * Turns a hosting's record into a short text and, for a recent verification, a look. The checks
 * run one after another and the first that holds decides, so moving one renames hostings that fit
 * several.
 */
import { type Hosting, ownAccesses } from '../../shared/cloud/index.ts';
import { formatAge } from '../kit/index.ts';
import { t } from '../language/index.ts';
import {
  hasHostingInventory,
  isAccountConnected,
  isListedInBrowser,
  verifiedAccess,
} from './kinds.ts';

export interface HostingStatus {
  text: string;
  look?: string | undefined;
}

const DAY = 24 * 3_600_000;

/** How well the hosting is connected, in a few words. */
export function hostingStatus(hosting: Hosting): HostingStatus {
  const { connection } = hosting;
  const { isVerified, at: verifiedAt } = verifiedAccess(hosting);
  if (isVerified) {
    // Minus one stands for a missing time. A time ahead of this computer's clock is negative too,
    // and both get the text without an age.
    const age = verifiedAt ? Date.now() - Date.parse(verifiedAt) : -1;
    if (age < 0) return { text: t('websites.HostingRowAccessSaved') };
    const text = t('websites.HostingRowAccessSavedVerified', { age: formatAge(verifiedAt) });
    return { text, look: age <= DAY ? 'text-success' : undefined };
  }
  const accesses = [connection.ssh, ...Object.values(ownAccesses(connection))];
  // One refused access among several is enough, but a refusal doesn't count while that same access
  // has a pending fingerprint.
  if (accesses.some((access) => access?.refusedAt && !access.pendingFingerprint))
    return { text: t('websites.hostingRefused') };
  if (isAccountConnected(hosting)) return { text: t('websites.HostingRowAccountConnected') };
  if (isListedInBrowser(hosting) && hasHostingInventory(hosting))
    return { text: t('websites.HostingRowServerSetupNeeded') };
  if (connection.api) return { text: t('websites.HostingRowWebsiteSetupNeeded') };
  const isBegun = connection.ssh || connection.siteground;
  return {
    text: t(isBegun ? 'websites.HostingRowNeedsVerification' : 'websites.HostingRowNotConnected'),
  };
}
