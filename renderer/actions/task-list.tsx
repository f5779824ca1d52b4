import { useState } from 'react';
import {
  ACTION_STATUSES,
  type ActionDecision,
  type ActionFields,
  actionRequests,
  type WorkflowTask,
} from '../../shared/cloud/index.ts';
import { asActionsChange, ask, useRemote } from '../cloud/index.ts';
import { Alert, AlertDescription, Button, Tabs, TabsList, TabsTrigger } from '../kit/index.ts';
import { errorText, ownedCopy, useT } from '../language/index.ts';
import { useWindowState, useWorkspace } from '../window/index.ts';
import { type Filter, isHuman, orderedActions, procedureName, taskNames } from './task.ts';
import { TaskParameters } from './task-parameters.tsx';

/** The Actions and settings of the whole workspace, or of one website. */
export function useActions(orgId: string, siteId: string | undefined) {
  const query = { agentSources: '1' as const, ...(siteId && { siteId }) };
  return useRemote(actionRequests.list, { org: orgId, query }, asActionsChange);
}

type TaskListProps = {
  siteId: string | undefined;
  onTask: (id: string) => void;
};

/** The Actions by their status, each with what a person can decide about it. */
export function TaskList({ siteId, onTask }: TaskListProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const isWindowBusy = useWindowState(({ busy }) => busy);
  const { value, error, reload } = useActions(orgId, siteId);
  const [filter, setFilter] = useState<Filter>('all');
  const [failure, setFailure] = useState('');
  const [isBusy, setBusy] = useState(false);

  const shown = orderedActions(value?.tasks ?? [], 'all').filter(
    (task) => !siteId || task.site_id === siteId,
  );
  const rows = orderedActions(shown, filter);
  const counted = (name: Filter) =>
    name === 'all' ? shown.length : shown.filter(({ status }) => status === name).length;

  async function decide(
    { id, revision }: WorkflowTask,
    action: ActionDecision,
    changes: Partial<ActionFields> = {},
  ) {
    setBusy(true);
    setFailure('');
    try {
      const body = { action, revision, ...changes };
      await ask(actionRequests.decide, { org: orgId, task: id, body });
      await reload();
    } catch (reason) {
      setFailure((reason as Error).message);
    }
    setBusy(false);
  }

  const problem = error || failure;
  return (
    <section className="action-list">
      {siteId && (
        <h2 className="font-semibold text-large text-strong">
          {data.sites.find(({ id }) => id === siteId)?.name}
        </h2>
      )}
      {problem && (
        <Alert variant="destructive">
          <AlertDescription>{errorText(problem)}</AlertDescription>
        </Alert>
      )}
      <Tabs value={filter} onValueChange={(next) => setFilter(next as Filter)}>
        <TabsList variant="line" aria-label={t('actions.TaskListTaskStatus')}>
          {(['all', ...ACTION_STATUSES] as const).map((name) => (
            <TabsTrigger key={name} value={name}>
              {name === 'all' ? ownedCopy('All tasks') : taskNames(name)}
              <span className="text-faint">{counted(name)}</span>
            </TabsTrigger>
          ))}
        </TabsList>
      </Tabs>
      {!value && !error && (
        <p role="status" className="text-muted">
          {t('actions.TaskListLoadingTasks')}
        </p>
      )}
      <ul aria-label={t('actions.TaskListTasks')} className="action-rows">
        {rows.map((task, index) => (
          <li key={task.id}>
            <div className="action-summary min-w-0">
              <Button variant="link" className="action-title" onClick={() => onTask(task.id)}>
                {task.title}
              </Button>
              <p className="text-muted text-small">
                {filter === 'queued' && `${t('actions.TaskListQueuePosition')} ${index + 1} · `}
                {task.status === 'in_progress' && `${t(stageOf(task))} · `}
                {!siteId && siteNameOf(data.sites, task)}
                {t(
                  isHuman(task)
                    ? 'actions.TaskListHumanInitiated'
                    : 'actions.TaskListAgentInitiated',
                )}
                {' · '}
                {ownedCopy(procedureName(task))}
              </p>
              {task.error && (
                <p role="alert" className="text-danger text-small">
                  {errorText(task.error)}
                </p>
              )}
            </div>
            <TaskParameters
              task={task}
              disabled={isBusy || isWindowBusy || error !== undefined}
              onAction={(action) => decide(task, action)}
              onPriority={(priority) => decide(task, 'update', { priority })}
            />
          </li>
        ))}
      </ul>
      {value && !rows.length && (
        <p className="text-muted">
          {t(
            shown.length
              ? 'actions.TaskListNoTasksWithThisStatus'
              : 'actions.TaskListRunASkillToCreateYour',
          )}
        </p>
      )}
    </section>
  );
}

function stageOf({ error, phase }: WorkflowTask) {
  if (error) return 'actions.TaskListStopped';
  if (phase === 'prepare') return 'actions.TaskListPreparingSource';
  return phase === 'qa' ? 'actions.TaskListCheckingResults' : 'actions.TaskListImplementing';
}

function siteNameOf(sites: readonly { id: string; name: string }[], { site_id }: WorkflowTask) {
  const site = sites.find(({ id }) => id === site_id);
  return site ? `${site.name} · ` : '';
}
