import { CalendarClock } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import {
  editsWorkspace,
  type ScheduleAction,
  scheduleRequests,
  type WorkflowSchedule,
} from '../../shared/cloud/index.ts';
import { ask, retryRequest, tellActionsChanged, useRemote, useThisDevice } from '../cloud/index.ts';
import { Button, Empty, Failure, Loading, PageTop, WithAi } from '../kit/index.ts';
import { t, useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import {
  useAi,
  useNavigation,
  useOperation,
  useSelectedWebsite,
  useWorkspace,
} from '../window/index.ts';
import { AwayComputers } from './away-computers.tsx';
import { OwnSchedules } from './own-schedules.tsx';
import { orderOf, ScheduleEditor, type ScheduleTarget } from './schedule-editor.tsx';
import { isOnline, nextRun, ScheduleRow } from './schedule-row.tsx';

export { useAskedRun } from './asked-run.tsx';
export { isUnderWay, LastRun, Obstacle } from './course.tsx';
export { TakeOverAgent } from './take-over-agent.tsx';

const READ_EVERY = 15_000;
const CLOCK_EVERY = 30_000;
const HOLIDAY = 24 * 3_600_000;

const NOTICES = {
  run: 'actions.projectSchedules35',
  remove: 'actions.projectSchedules36',
  pause: 'actions.projectSchedules37',
  resume: 'actions.projectSchedules38',
} as const;

type Editing = { kind: ScheduleTarget; schedule?: WorkflowSchedule };

/** The pages "schedules" and "site-schedules". */
export function Schedules() {
  const { orgId } = useWorkspace();
  const { route } = useNavigation();
  const { selectedSiteId } = useSelectedWebsite();
  const siteId = route.page === 'site-schedules' ? selectedSiteId : undefined;
  return <ScheduleList key={`${orgId} ${siteId}`} siteId={siteId} />;
}

function ScheduleList({ siteId }: { siteId: string | undefined }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { value, error, reload } = useRemote(
    scheduleRequests.list,
    { org: orgId, query: { siteId } },
    { every: READ_EVERY },
  );
  const now = useClock();
  const here = useThisDevice(orgId);
  const { selection: chosen, usable } = useAi();
  const [editing, setEditing] = useState<Editing>();
  const newest = value?.schedules.find(({ id }) => id === editing?.schedule?.id);
  const [notice, setNotice] = useState('');
  const { isBusy, failure, setFailure, operate } = useOperation();
  const sent = useRef({});
  const mayCreate = editsWorkspace(data);

  /** Of two people who share this computer it works for one at a time. */
  const isAway = ({ is_own, device_id, seen_at }: WorkflowSchedule) =>
    !(is_own && device_id === here) && !isOnline(seen_at, now);

  /** A colleague's waits for them while they are only out of the house. */
  const mayTakeOver = ({ is_own, device_id, seen_at }: WorkflowSchedule) =>
    is_own || (device_id !== here && now - Date.parse(seen_at ?? '1970-01-01') > HOLIDAY);

  const act = (schedule: WorkflowSchedule, action: ScheduleAction) =>
    operate(async () => {
      setNotice('');
      const { id, revision } = schedule;
      const requestId = retryRequest(sent.current, [id, revision, action]);
      const body = { revision, action, requestId };
      await ask(scheduleRequests.act, { org: orgId, schedule: id, body });
      tellActionsChanged(orgId);
      sent.current = {};
      const waits = action === 'run' && isAway(schedule) ? [waitingFor(schedule)] : [];
      setNotice([t(NOTICES[action]), ...waits].join(' '));
      await reload();
    });

  const takeOver = (schedule: WorkflowSchedule, deviceId: string) =>
    operate(async () => {
      setNotice('');
      const selection = (await usable(schedule.selection ?? undefined)) ?? (await usable(chosen));
      if (!selection) throw new Error(t('actions.projectSchedules39'));
      const fields = { ...orderOf(schedule), deviceId, selection };
      const body = { ...fields, requestId: retryRequest(sent.current, fields) };
      const saved = await ask(scheduleRequests.save, { org: orgId, body });
      tellActionsChanged(orgId);
      sent.current = {};
      onSaved(saved.schedule);
    });

  function onSaved(schedule: WorkflowSchedule) {
    const waits = schedule.status === 'active' && isAway(schedule);
    const next = waits ? waitingFor(schedule) : `${nextRun(schedule)}.`;
    setEditing(undefined);
    setFailure('');
    setNotice([t('actions.projectSchedules62'), ...(schedule.next_due ? [next] : [])].join(' '));
    reload();
  }

  const isEmpty = value?.schedules.length === 0 && value.own.length === 0;
  const addButtons = (
    <>
      <Button
        disabled={!mayCreate || !thisComputer().runsAi}
        onClick={() => setEditing({ kind: 'skill' })}
      >
        {t('actions.projectSchedules2')}
      </Button>
      <Button
        variant="outline"
        disabled={!mayCreate || !thisComputer().runsAi}
        onClick={() => setEditing({ kind: 'task' })}
      >
        {t('actions.projectSchedules3')}
      </Button>
    </>
  );
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-3 p-6">
      <PageTop title={t('actions.projectSchedules1')}>{!isEmpty && addButtons}</PageTop>
      {!mayCreate && <p className="text-muted">{t('actions.onlyEditors')}</p>}
      <WithAi />
      <Failure text={failure} />
      <Failure text={error} retry={reload} />
      {notice && (
        <p role="status" className="text-muted">
          {notice}
        </p>
      )}
      {value?.away && here && mayCreate && thisComputer().runsAi && (
        <AwayComputers
          computers={value.away}
          here={here}
          onTakenOver={(told) => {
            setNotice(told);
            reload();
          }}
        />
      )}
      {!value && !error && <Loading>{t('actions.projectSchedules4')}</Loading>}
      {isEmpty && (
        <Empty icon={CalendarClock} text={t('actions.projectSchedules5')}>
          {addButtons}
        </Empty>
      )}
      <ul className="action-rows">
        {value?.schedules.map((schedule) => (
          <ScheduleRow
            key={`${schedule.id} ${schedule.site_id}`}
            schedule={schedule}
            isAway={isAway(schedule)}
            disabled={isBusy}
            onTakeOver={
              here && mayTakeOver(schedule) && thisComputer().runsAi
                ? () => takeOver(schedule, here)
                : undefined
            }
            onEdit={() => setEditing({ kind: schedule.target_kind, schedule })}
            onAct={(action) => act(schedule, action)}
          />
        ))}
      </ul>
      {value && value.own.length > 0 && <OwnSchedules schedules={value.own} reload={reload} />}
      {editing && (
        <ScheduleEditor
          {...editing}
          {...(newest && { schedule: newest })}
          siteId={siteId}
          onClose={() => setEditing(undefined)}
          onSaved={onSaved}
        />
      )}
    </div>
  );
}

const waitingFor = ({ device_name }: WorkflowSchedule) =>
  t('actions.waitsUntilOpen', { computer: device_name ?? '' });

/** The time by which a computer counts as on. */
function useClock() {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), CLOCK_EVERY);
    return () => clearInterval(clock);
  }, []);
  return now;
}
