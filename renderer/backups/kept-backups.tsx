import { useEffect, useState } from 'react';
import { CopyButton } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** What stays of a website on people's computers when it is removed. */
export function KeptBackups({ siteId }: { siteId: string }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const [folders, setFolders] = useState<string[]>([]);
  useEffect(() => {
    // A computer that keeps no backups has none to name.
    window.trellane?.websiteBackups({ orgId, siteId }).then(setFolders, () => {});
  }, [orgId, siteId]);
  return (
    <div className="wrap-anywhere flex flex-col gap-1">
      {folders.length > 0 && (
        <>
          <div className="flex items-end gap-2">
            <p>{t('websites.removalKeepsBackups')}</p>
            <CopyButton label={t('websites.copyFolders')} text={folders.join('\n')} />
          </div>
          <ul>
            {folders.map((folder) => (
              <li key={folder}>{folder}</li>
            ))}
          </ul>
        </>
      )}
      <p>{t('websites.removalElsewhere')}</p>
    </div>
  );
}
