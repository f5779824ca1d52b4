import {
  type ActionDecision,
  type ActionFields,
  IN_REVIEW,
  type ListedAction,
} from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import {
  Button,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useAskedDecline } from './asked-decline.tsx';
import {
  canRetry,
  editableTask,
  isLookUnderWay,
  isStopped,
  priorities,
  taskNames,
} from './task.ts';

type TaskParametersProps = {
  task: ListedAction;
  disabled: boolean;
  onAction: (action: ActionDecision) => void;
  onPriority: (priority: ActionFields['priority']) => void;
  /** Without them the status only stands there. */
  actions?: boolean;
  labeled?: boolean;
  /** Leads to what is to be looked at before it can be decided. */
  onReview?: () => void;
};

type Decision = {
  action: ActionDecision;
  label: LabelKey;
  isMain?: true;
};
const DECLINE: Decision = { action: 'decline', label: 'actions.TaskPageDecline' };
const DECISIONS: Partial<Record<ListedAction['status'], readonly Decision[]>> = {
  needs_approval: [
    { action: 'approve', label: 'actions.TaskPageApprove', isMain: true },
    { action: 'backlog', label: 'actions.TaskPageAddToBacklog' },
    DECLINE,
  ],
  backlog: [{ action: 'approve', label: 'actions.TaskPageQueue', isMain: true }, DECLINE],
  queued: [{ action: 'backlog', label: 'actions.TaskPageAddToBacklog' }],
  declined: [{ action: 'update', label: 'actions.TaskPageReopen' }],
  waiting_for_user: [DECLINE],
  impossible: [DECLINE],
};

const RETRY: Decision = { action: 'retry', label: 'actions.TaskPageRetryTask', isMain: true };

function decisionsFor(task: ListedAction): readonly Decision[] {
  if (isLookUnderWay(task)) return task.status === 'queued' ? [DECLINE] : [];
  const usual = isStopped(task) ? [DECLINE] : (DECISIONS[task.status] ?? []);
  return canRetry(task) ? [RETRY, ...usual.filter(({ action }) => action !== 'approve')] : usual;
}

/** The status and the priority of an Action, to be seen and changed. */
export function TaskParameters(props: TaskParametersProps) {
  const { task, disabled, onAction, onPriority, actions = true, labeled = false, onReview } = props;
  const t = useT();
  const { decide, question } = useAskedDecline(task, onAction);
  const status = (
    <fieldset
      className="action-status"
      aria-label={t('common.TaskPageStatusForTemplate56', { value1: task.title })}
    >
      <span className="text-muted">
        {isStopped(task) ? t('actions.TaskListStopped') : taskNames(task.status)}
      </span>
      {onReview && IN_REVIEW.includes(task.status) && (
        <Button size="sm" onClick={onReview}>
          {t('actions.review')}
        </Button>
      )}
      {actions &&
        decisionsFor(task).map(({ action, label, isMain }) => (
          <Button
            key={label}
            size="sm"
            variant={isMain ? 'default' : 'ghost'}
            disabled={disabled}
            onClick={() => decide(action)}
          >
            {t(label)}
          </Button>
        ))}
      {question}
    </fieldset>
  );
  const priority = (
    <Select
      value={task.priority}
      disabled={disabled || !editableTask(task)}
      onValueChange={(value) => onPriority(value as ActionFields['priority'])}
    >
      <SelectTrigger
        aria-label={t('common.TaskPagePriorityForTemplate57', { value1: task.title })}
        className="w-32"
      >
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        {priorities.map((name) => (
          <SelectItem key={name} value={name}>
            {taskNames(name)}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
  if (!labeled)
    return (
      <div className="action-decisions">
        {status}
        {priority}
      </div>
    );
  return (
    <>
      <dt>{t('actions.TaskPageStatus')}</dt>
      <dd>{status}</dd>
      <dt>{t('actions.TaskPagePriority')}</dt>
      <dd>{priority}</dd>
    </>
  );
}
