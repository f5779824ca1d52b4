/*
 * Sorts what an updater throws into a key of updateFailures, trying the patterns of REASONS in
 * order and falling back to 'unknown'.
 */
import type { updateFailures } from '../../../shared/updates.ts';

type FailureKind = keyof typeof updateFailures;

/** The first row that fits is the reason; an error's words are all that the updater tells of it. */
const REASONS: readonly [FailureKind, RegExp][] = [
  ['certificate', /err_(proxy_)?cert|does not trust the certificate/],
  ['proxy', /err_\w*(proxy|tunnel)|^the proxy in this computer/],
  [
    'verification',
    /code signature|code requirement|signature.*(valid|match|reject)|checksum|sha512/,
  ],
  ['preparation', /not prepared in time/],
  ['storage', /enospc|not enough (free )?(disk )?space|disk.*full/],
  ['permission', /eacces|eperm|permission denied|authorization.*(denied|cancell?ed)/],
  [
    'unavailable',
    /net::err_|network|fetch failed|enotfound|econn|etimedout|timed out|timeout|release policy unavailable|http.*\b[45]\d\d\b|\b[45]\d\d\b.*(not found|unavailable)/,
  ],
];

/**
 * Anything thrown that is no Error gives an empty text, which fits no row.
 */
export const messageOf = (error: unknown) => (error instanceof Error ? error.message : '');

export function classifyUpdateFailure(error: unknown): FailureKind {
  const message = messageOf(error).toLowerCase();
  // A dot doesn't match a line break, so breaks become spaces first. "net::ERR_CERT_DATE_INVALID"
  // would fit 'unavailable' too, but 'certificate' stands earlier.
  return REASONS.find(([, words]) => words.test(message.replaceAll('\n', ' ')))?.[0] ?? 'unknown';
}
