import {
  type ListedAction,
  type OwnSchedule,
  scheduleRequests,
  type WorkflowSchedule,
} from '../../shared/cloud/index.ts';
import { asActionsChange, useRemote } from '../cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { ownedCopy, t, useT } from '../language/index.ts';
import { useNavigation } from '../window/index.ts';
import type { Filter } from './task.ts';

type Round = OwnSchedule | WorkflowSchedule;

/**
 * What repeats and could not be done the last time, until it succeeds or is switched off, as the tabs show it. An Action that
 * stands in one of them itself has no second row there.
 */
export function useFailedRounds(
  orgId: string,
  siteId: string | undefined,
  listed: readonly Pick<ListedAction, 'id' | 'status'>[],
): (filter: Filter) => readonly Round[] {
  const { value } = useRemote(
    scheduleRequests.list,
    { org: orgId, query: { siteId } },
    asActionsChange,
  );
  const failed = [...(value?.schedules ?? []), ...(value?.own ?? [])].filter(
    (round) => round.status === 'active' && !round.disabled && reasonOf(round),
  );
  return (filter) =>
    filter === 'all' || filter === 'impossible'
      ? failed.filter(
          ({ failure }) =>
            !listed.some(
              ({ id, status }) => id === failure?.id && (filter === 'all' || status === filter),
            ),
        )
      : [];
}

/** One that was left out, as the last one still waits or is under way, stands there by itself. */
function reasonOf({ last_error, last_run, failure }: Round) {
  const isOpen = last_run && !last_run.error && OPEN.includes(last_run.status);
  return (
    (!isOpen && last_error) || (failure && (failure.error ?? t('actions.scheduleRunImpossible')))
  );
}
const OPEN = ['queued', 'in_progress', 'waiting_for_user'];

export function FailedRounds({ rounds }: { rounds: readonly Round[] }) {
  const t = useT();
  const { navigate } = useNavigation();
  if (!rounds.length) return;
  return (
    <ul className="action-rows" aria-label={t('actions.failedRounds')}>
      {rounds.map((round) => (
        <li key={round.id}>
          <div className="min-w-0">
            <Button
              variant="link"
              className="action-title"
              onClick={() =>
                round.failure ? navigate('actions', round.failure.id) : navigate('schedules')
              }
            >
              {ownedCopy(round.title)}
            </Button>
            <Failure text={reasonOf(round)} />
            <p className="text-muted text-small">
              {round.site_name} · {t('actions.failedRound')}
            </p>
          </div>
          <Button variant="outline" size="sm" onClick={() => navigate('schedules')}>
            {t('common.navigationSchedules')}
          </Button>
        </li>
      ))}
    </ul>
  );
}
