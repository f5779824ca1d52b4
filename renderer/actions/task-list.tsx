import { ListChecks } from 'lucide-react';
import { useState } from 'react';
import {
  ACTION_STATUSES,
  type ActionDecision,
  type ActionFields,
  actionRequests,
  type ListedAction,
} from '../../shared/cloud/index.ts';
import { asActionsChange, ask, useRemote } from '../cloud/index.ts';
import {
  Button,
  Empty,
  Failure,
  Loading,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useAi, useNavigation, useWorkspace } from '../window/index.ts';
import { RowGroups } from './row-groups.tsx';
import { assigned, type Filter, orderedActions, taskNames } from './task.ts';
import { TaskRow } from './task-row.tsx';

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
  const { orgId } = useWorkspace();
  const { navigate } = useNavigation();
  const { selection } = useAi();
  const { value, error, reload } = useActions(orgId, siteId);
  const [filter, setFilter] = useState<Filter>('all');
  const [failure, setFailure] = useState('');
  const [isBusy, setBusy] = useState(false);

  const shown = (value?.tasks ?? []).filter(
    ({ site_id, phase }) => phase !== 'generate' && (!siteId || site_id === siteId),
  );
  const rows = orderedActions(shown, filter);
  const counted = (name: Filter) =>
    name === 'all' ? shown.length : shown.filter(({ status }) => status === name).length;

  async function decide(
    { id, revision }: ListedAction,
    action: ActionDecision,
    changes: Partial<ActionFields> = {},
  ) {
    setBusy(true);
    setFailure('');
    try {
      const body = { action, revision, ...changes, ...assigned(action, selection) };
      await ask(actionRequests.decide, { org: orgId, task: id, body });
      await reload();
    } catch (reason) {
      setFailure((reason as Error).message);
    }
    setBusy(false);
  }

  if (value && !shown.length)
    return (
      <Empty icon={ListChecks} text={t('actions.TaskListRunASkillToCreateYour')}>
        <Button onClick={() => navigate('library')}>{t('common.navigationSkillLibrary')}</Button>
      </Empty>
    );
  return (
    <section className="action-list">
      <Failure text={failure} />
      <Failure text={error} retry={reload} />
      <Tabs value={filter} onValueChange={(next) => setFilter(next as Filter)}>
        <TabsList variant="line" aria-label={t('actions.TaskListTaskStatus')}>
          {(['all', ...ACTION_STATUSES] as const).map((name) => (
            <TabsTrigger key={name} value={name}>
              {name === 'all' ? ownedCopy('All tasks') : taskNames(name)}
              {value && <span className="text-faint">{counted(name)}</span>}
            </TabsTrigger>
          ))}
        </TabsList>
        <TabsContent value={filter}>
          {!value && !error && <Loading>{t('actions.TaskListLoadingTasks')}</Loading>}
          <RowGroups items={rows} label={t('actions.TaskListTasks')}>
            {(task, index) => (
              <TaskRow
                key={task.id}
                task={task}
                {...(filter === 'queued' && { place: index + 1 })}
                ofSite={siteId !== undefined}
                disabled={isBusy || error !== undefined}
                onOpen={() => onTask(task.id)}
                onDecide={(...decision) => decide(task, ...decision)}
              />
            )}
          </RowGroups>
          {value && !rows.length && (
            <p className="text-muted">{t('actions.TaskListNoTasksWithThisStatus')}</p>
          )}
        </TabsContent>
      </Tabs>
    </section>
  );
}
