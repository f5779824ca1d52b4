import type { WorkflowTask } from '../../shared/cloud/index.ts';
import { Alert, AlertDescription, formatDate } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** What an earlier Action had mended, and how often within a month. */
export function CameBack({ task }: { task: WorkflowTask }) {
  const t = useT();
  const repairs = task.mended_before ?? [];
  const last = repairs.at(-1);
  if (!last) return;
  const date = formatDate(last);
  const isStubborn = task.priority === 'urgent' && repairs.length > 1;
  return (
    <Alert role="note">
      <AlertDescription>
        {repairs.length > 1
          ? t('actions.cameBackAgain', { count: repairs.length, date })
          : t('actions.cameBack', { date })}{' '}
        {isStubborn && t('actions.cameBackUrgent')}
      </AlertDescription>
    </Alert>
  );
}
