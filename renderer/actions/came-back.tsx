import type { ListedAction, WorkflowTask } from '../../shared/cloud/index.ts';
import { Alert, AlertDescription, formatDate } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** What an earlier Action had mended, and how often within a month. */
export function CameBack({ task }: { task: WorkflowTask }) {
  const t = useT();
  const repairs = task.mended_before ?? [];
  const last = repairs.at(-1);
  if (!last) return;
  const date = formatDate(last);
  return (
    <Alert role="note">
      <AlertDescription>
        {repairs.length > 1
          ? t('actions.cameBackAgain', { count: repairs.length, date })
          : t('actions.cameBack', { date })}{' '}
        {isStubborn(task) && t('actions.cameBackUrgent')}
      </AlertDescription>
    </Alert>
  );
}

/** An urgent repair that did not last twice runs only once a person has approved it. */
const isStubborn = ({ status, priority, mended_before = [] }: ListedAction) =>
  status === 'needs_approval' && priority === 'urgent' && mended_before.length > 1;

/** Why such a repair waits, among the other Actions. */
export function Stubborn({ task }: { task: ListedAction }) {
  const t = useT();
  return (
    isStubborn(task) && <div className="text-small text-warn">{t('actions.cameBackUrgent')}</div>
  );
}
