import type { HostingConnection } from '../../shared/cloud/index.ts';
import { formatDateTime } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type Proof = Pick<
  NonNullable<HostingConnection['ssh']>,
  'verifiedAt' | 'refusedAt' | 'pendingFingerprint'
>;

const MONTH = 30 * 24 * 3_600_000;

/** Since when a server lets nobody in, or for how long it did lately. */
export function RefusedAccess({ access }: { access: Proof }) {
  const t = useT();
  const { refusedAt, verifiedAt, pendingFingerprint } = access;
  // Another identity waits for a person.
  if (
    !refusedAt ||
    pendingFingerprint ||
    (verifiedAt && Date.now() - Date.parse(verifiedAt) > MONTH)
  )
    return;
  const since = formatDateTime(refusedAt);
  return (
    <p role="note" className="text-muted text-small">
      {verifiedAt
        ? t('websites.serverWasAway', { since, until: formatDateTime(verifiedAt) })
        : t('websites.serverRefuses', { since })}
    </p>
  );
}
