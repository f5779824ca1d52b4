import { actionRequests } from '../../shared/cloud/index.ts';
import { asActionsChange, useRemote } from '../cloud/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** Says, to whoever is about to approve Actions, what their own computers can't do for them. */
export function Beforehand({ siteId }: { siteId: string | undefined }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { value } = useRemote(actionRequests.beforehand, { org: orgId }, asActionsChange);
  if (!value) return null;
  const websites = data.sites
    .filter(({ id }) => value.withoutCopy.includes(id) && (!siteId || id === siteId))
    .map(({ name }) => name);
  return (
    <>
      {value.withoutBackup.length > 0 && (
        <p role="note" className="text-muted">
          {t('actions.beforehandNoBackup', { computers: value.withoutBackup.join(', ') })}
        </p>
      )}
      {websites.length > 0 && (
        <p role="note" className="text-muted">
          {t('actions.beforehandNoCopy', { websites: websites.join(', ') })}
        </p>
      )}
    </>
  );
}
