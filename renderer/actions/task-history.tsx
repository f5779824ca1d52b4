import type { TaskEvent, WorkflowTask } from '../../shared/cloud/index.ts';
import { formatDateTime, Section } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { eventName, taskNames } from './task.ts';

const COMPARED = ['title', 'priority', 'details', 'acceptance', 'risks', 'status'] as const;

type TaskHistoryProps = { task: WorkflowTask; events: readonly TaskEvent[] };

/** Everything that has changed an Action, the newest first, below its results where the page doesn't show them itself. */
export function TaskHistory({ task, events }: TaskHistoryProps) {
  const t = useT();
  return (
    <div className="wrap-anywhere flex flex-col gap-4 pt-3">
      {task.status !== 'review_staging' && <TaskResults task={task} />}
      <header>
        <h2 className="font-semibold text-strong">
          {t('actions.TaskPageRevision')} {task.revision}
        </h2>
        <p className="text-muted text-small">
          {t('actions.TaskPageTask')} {task.id}
        </p>
      </header>
      <ol className="flex flex-col gap-3">
        {events.toReversed().map((event) => (
          <li key={event.id} className="flex flex-col gap-1 border-line border-t pt-3">
            <p>
              <span className="text-strong">{eventName(event)}</span>{' '}
              <span className="text-muted text-small">
                {t('actions.TaskPageRevision')} {event.revision} ·{' '}
                {formatDateTime(event.created_at)}
              </span>
            </p>
            {event.details.note && (
              <p className="whitespace-pre-wrap">{ownedCopy(event.details.note)}</p>
            )}
            <Changes event={event} />
          </li>
        ))}
      </ol>
    </div>
  );
}

/** What the last attempt has reported. */
export function TaskResults({ task: { outcome } }: { task: Pick<WorkflowTask, 'outcome'> }) {
  const t = useT();
  if (!outcome) return null;
  return (
    <Section title={t('actions.TaskPageResults')}>
      <p className="wrap-anywhere whitespace-pre-wrap">{outcome.summary}</p>
      <ul className="wrap-anywhere">
        {outcome.checks.map(({ name, passed, evidence }) => (
          <li key={name}>
            {t(passed ? 'actions.TaskPagePassed' : 'actions.TaskPageFailed')}: {name} — {evidence}
          </li>
        ))}
      </ul>
    </Section>
  );
}

function Changes({ event }: { event: TaskEvent }) {
  const t = useT();
  const { previous, current } = event.details;
  const changed = current
    ? COMPARED.filter((name) => previous?.[name] !== current[name] && (previous || current[name]))
    : [];
  if (!changed.length) return null;
  const shown = (name: (typeof COMPARED)[number], value: string | undefined) =>
    value && (name === 'status' || name === 'priority' ? taskNames(value) : value);
  return (
    <details>
      <summary className="text-muted">{t('actions.TaskPageChanges')}</summary>
      <dl className="task-properties pt-2">
        {changed.map((name) => (
          <div key={name} className="contents">
            <dt>{name === 'details' ? t('actions.TaskPageTaskDetails') : name}</dt>
            <dd className="whitespace-pre-wrap">
              {previous?.[name] && <del className="text-faint">{shown(name, previous[name])} </del>}
              {shown(name, current?.[name])}
            </dd>
          </div>
        ))}
      </dl>
    </details>
  );
}
