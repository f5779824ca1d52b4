import type { ReactNode } from 'react';
import type { WayBackRequest } from '../../shared/bridge/index.ts';
import type { ListedAction } from '../../shared/cloud/index.ts';
import { Button, formatDateTime } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOnDisk } from './use-on-disk.ts';

type Live = NonNullable<ListedAction['live']>;
type Backup = NonNullable<Live['backup']>;

interface WayBackProps {
  /** Of which website it is. */
  siteId: string;
  backup: Backup;
  /** What else can be done with it on the computer that has it. */
  children: ReactNode;
}

/** The backup from before an Action, as far as this computer knows of it. */
export function WayBack({ siteId, backup, children }: WayBackProps) {
  const t = useT();
  const { folder, deviceId } = backup;
  const place = useWhereabouts({ siteId, folder, deviceId });
  const values = { ...backup, time: formatDateTime(backup.at) };
  if (place === 'gone') return <p>{t('actions.liveBackupGone', values)}</p>;
  return (
    <>
      <p>{t('actions.liveBackup', values)}</p>
      {place === 'here' && (
        <div className="flex flex-wrap gap-2">
          {children}
          <Button
            variant="outline"
            size="sm"
            onClick={() => window.trellane?.wayBack({ siteId, folder, deviceId, show: true })}
          >
            {t('actions.liveBackupShow')}
          </Button>
        </div>
      )}
    </>
  );
}

/** Says of live work that nothing leads back from it any more, as far as this computer knows. */
export function MissingBackup({ siteId, backup }: Pick<Live, 'siteId' | 'backup'>) {
  const t = useT();
  if (!backup) return <p>{t('actions.liveNoBackup')}</p>;
  return <GoneBackup siteId={siteId} backup={backup} />;
}

function GoneBackup({ siteId, backup }: Omit<WayBackProps, 'children'>) {
  const t = useT();
  const { folder, deviceId, at } = backup;
  const isGone = useWhereabouts({ siteId, folder, deviceId }) === 'gone';
  return isGone && <p>{t('actions.liveBackupGone', { time: formatDateTime(at) })}</p>;
}

const useWhereabouts = (backup: WayBackRequest) =>
  useOnDisk(() => window.trellane?.wayBack(backup), backup.folder);
