import type { WorkflowTask } from '../../shared/cloud/index.ts';
import { Alert, AlertDescription, formatDateTime } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import { liveWork } from './task.ts';

const STATES = {
  nothing: 'actions.liveNothing',
  part: 'actions.livePart',
  all: 'actions.liveAll',
} as const;

/** How much of an Action that did not come to its end is on the website, and the way back. */
export function LiveWork({ task }: { task: WorkflowTask }) {
  const t = useT();
  const { data } = useWorkspace();
  const live = liveWork(task);
  if (!live) return null;
  const { state, siteId, at, running, backup } = live;
  const website = data.sites.find(({ id }) => id === siteId)?.name ?? '';
  return (
    <Alert role="note">
      <AlertDescription className="wrap-anywhere flex flex-col gap-1">
        <p>{t(STATES[state], { website, time: formatDateTime(at) })}</p>
        {running && <p>{t('actions.liveRunning')}</p>}
        {backup && (
          <p>
            {t('actions.liveBackup', {
              time: formatDateTime(backup.at),
              computer: backup.computer,
              folder: backup.folder,
            })}
          </p>
        )}
      </AlertDescription>
    </Alert>
  );
}
