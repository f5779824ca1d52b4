import type { ActionDecision, ActionFields, ListedAction } from '../../shared/cloud/index.ts';
import { beginningOf } from '../../shared/excerpt.ts';
import { MissingBackup } from '../backups/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import { WhyAsked } from './came-back.tsx';
import { awaitsLook, LiveSentence } from './live-work.tsx';
import { isHuman, liveWork, procedureName } from './task.ts';
import { TaskParameters } from './task-parameters.tsx';

/** Its page has all that an agent has said. */
const LONGEST_REASON = 500;

type TaskRowProps = {
  task: ListedAction;
  /** In the queue, from 1. */
  place?: number;
  /** The page is one website's, which needs no name here. */
  ofSite: boolean;
  disabled: boolean;
  onOpen: () => void;
  onDecide: (action: ActionDecision, changes?: Partial<ActionFields>) => void;
};

/** An Action in its list, with what a person can decide about it. */
export function TaskRow({ task, place, ofSite, disabled, onOpen, onDecide }: TaskRowProps) {
  const t = useT();
  const { data } = useWorkspace();
  const live = liveWork(task);
  const site = ofSite ? undefined : data.sites.find(({ id }) => id === task.site_id);
  const facts = [
    place && `${t('actions.TaskListQueuePosition')} ${place}`,
    task.status === 'in_progress' && t(stageOf(task)),
    site?.name,
    t(isHuman(task) ? 'actions.TaskListHumanInitiated' : 'actions.TaskListAgentInitiated'),
    ownedCopy(procedureName(task)),
  ]
    .filter(Boolean)
    .join(' · ');
  return (
    <li>
      <div className="action-summary min-w-0">
        <Button variant="link" className="action-title" onClick={onOpen}>
          {task.title}
        </Button>
        <p className="text-muted text-small" title={facts}>
          {facts}
        </p>
        <Failure text={task.error && beginningOf(task.error, LONGEST_REASON)} />
        <WhyAsked task={task} />
        {task.status === 'waiting_for_user' && task.question && (
          <div className="wrap-anywhere line-clamp-3">{task.question.text}</div>
        )}
        {live && live.state !== 'nothing' && (
          <div className="text-small text-warn">
            {/* Only its page looks at what has been taken off a website since. */}
            {!awaitsLook(task) && task.status !== 'declined' && (
              <LiveSentence task={task} live={live} />
            )}
            <MissingBackup siteId={live.siteId} backup={live.backup} />
          </div>
        )}
      </div>
      <TaskParameters
        task={task}
        disabled={disabled}
        onReview={onOpen}
        onAction={onDecide}
        onPriority={(priority) => onDecide('update', { priority })}
      />
    </li>
  );
}

function stageOf({ error, phase }: ListedAction) {
  if (error) return 'actions.TaskListStopped';
  if (phase === 'generate') return 'actions.looksAtWebsite';
  if (phase === 'prepare') return 'actions.TaskListPreparingSource';
  return phase === 'qa' ? 'actions.TaskListCheckingResults' : 'actions.TaskListImplementing';
}
