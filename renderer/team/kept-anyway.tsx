/*
 * Shows a fixed sentence about backups at once, and adds a warning with the joined `reachesAnyway`
 * names when the member's access has been read and that list isn't empty; without a value only the
 * first sentence stands.
 */
import { teamRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** Before somebody is removed: what that doesn't take from them. */
export function KeptAnyway({ userId }: { userId: string }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { value } = useRemote(teamRequests.memberAccess, { org: orgId, user: userId });
  return (
    <>
      <p>{t('common.backupsKeptAnyway')}</p>
      {value?.reachesAnyway.length ? (
        <p className="wrap-anywhere text-warn">
          {t('common.codeReachedAnyway', { names: value.reachesAnyway.join(', ') })}
        </p>
      ) : null}
    </>
  );
}
