import type { ReactNode } from 'react';
import type { WayBackRequest } from '../../shared/bridge/index.ts';
import type { ListedAction } from '../../shared/cloud/index.ts';
import { Button, formatDateTime } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOnDisk } from './use-on-disk.ts';

type Backup = NonNullable<NonNullable<ListedAction['live']>['backup']>;

interface WayBackProps {
  backup: Backup;
  /** What else can be done with it on the computer that has it. */
  children: ReactNode;
}

/** The backup from before an Action, as far as this computer knows of it. */
export function WayBack({ backup, children }: WayBackProps) {
  const t = useT();
  const { folder, deviceId } = backup;
  const place = useWhereabouts({ folder, deviceId });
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
            onClick={() => window.trellane?.wayBack({ folder, deviceId, show: true })}
          >
            {t('actions.liveBackupShow')}
          </Button>
        </div>
      )}
    </>
  );
}

/** Says of live work that nothing leads back from it any more, as far as this computer knows. */
export function MissingBackup({ backup }: { backup: Backup | undefined }) {
  const t = useT();
  if (!backup) return <p>{t('actions.liveNoBackup')}</p>;
  return <GoneBackup backup={backup} />;
}

function GoneBackup({ backup }: { backup: Backup }) {
  const t = useT();
  const { folder, deviceId, at } = backup;
  const isGone = useWhereabouts({ folder, deviceId }) === 'gone';
  return isGone && <p>{t('actions.liveBackupGone', { time: formatDateTime(at) })}</p>;
}

const useWhereabouts = (backup: WayBackRequest) =>
  useOnDisk(() => window.trellane?.wayBack(backup), backup.folder);
