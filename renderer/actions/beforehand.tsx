import { actionRequests } from '../../shared/cloud/index.ts';
import { useOnDisk } from '../backups/index.ts';
import { asActionsChange, useRemote } from '../cloud/index.ts';
import { WithAi } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** More names than these tell nobody anything. */
const MOST_NAMES = 10;

/** Says, to whoever is about to approve Actions on these websites, what their own computers can't do for them. */
export function Beforehand({ siteIds }: { siteIds: readonly string[] }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { value } = useRemote(actionRequests.beforehand, { org: orgId }, asActionsChange);
  const asked = [...new Set(siteIds)].sort();
  // A computer that keeps no backups is named by the service.
  const withoutRoom = useOnDisk(() => window.trellane?.withoutBackupRoom(asked), asked.join());
  const named = (ids: readonly string[]) =>
    data.sites.filter(({ id }) => ids.includes(id) && siteIds.includes(id)).map(({ name }) => name);
  const withoutCopy = named(value?.withoutCopy ?? []);
  const unsaved = named(withoutRoom ?? []);
  return (
    <>
      <WithAi />
      {value && value.withoutBackup.length > 0 && (
        <p role="note" className="text-muted">
          {t('actions.beforehandNoBackup', { computers: value.withoutBackup.join(', ') })}
        </p>
      )}
      {unsaved.length > 0 && (
        <p role="note" className="text-muted">
          {t('actions.beforehandNoRoom', { websites: unsaved.slice(0, MOST_NAMES).join(', ') })}
          {unsaved.length > MOST_NAMES &&
            ` ${t('websites.backupLinksMore', { count: unsaved.length - MOST_NAMES })}`}
        </p>
      )}
      {withoutCopy.length > 0 && (
        <p role="note" className="text-muted">
          {t('actions.beforehandNoCopy', { websites: withoutCopy.join(', ') })}
        </p>
      )}
    </>
  );
}
