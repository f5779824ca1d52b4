import { editsWorkspace, type OwnSchedule } from '../../shared/cloud/index.ts';
import { Button, Failure, Section } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { LastRun, Obstacle } from './course.tsx';
import { NextRun, Pace } from './schedule-row.tsx';
import { TakeOverAgent } from './take-over-agent.tsx';

/** What skills and agents do by their own settings, with the way there. */
export function OwnSchedules({
  schedules,
  reload,
}: {
  schedules: readonly OwnSchedule[];
  reload: () => void;
}) {
  const t = useT();
  const { navigate } = useNavigation();
  const { selectWebsite } = useSelectedWebsite();
  const mayChange = editsWorkspace(useWorkspace().data);
  function open({ skill_id, site_id }: OwnSchedule) {
    if (skill_id) return navigate('library', skill_id);
    selectWebsite(site_id);
    navigate('site-agents');
  }
  return (
    <Section title={t('actions.schedulesOfTheirOwn')}>
      <ul className="action-rows">
        {schedules.map((schedule) => (
          <li key={schedule.id}>
            <div className="min-w-0">
              <Button variant="link" className="action-title" onClick={() => open(schedule)}>
                {ownedCopy(schedule.title)}
              </Button>
              <p className="text-muted text-small">
                {schedule.site_name} ·{' '}
                {t(schedule.skill_id ? 'actions.projectSchedules6' : 'actions.scheduledAgent')} ·{' '}
                <Pace {...schedule} />
              </p>
              <p>
                <NextRun {...schedule} isAway={schedule.obstacle?.reason === 'away'} />
              </p>
              {!schedule.disabled &&
                (schedule.last_error ? (
                  <Failure text={schedule.last_error} />
                ) : (
                  <Obstacle {...schedule} />
                ))}
              <LastRun {...schedule} />
            </div>
            {schedule.own_agent && schedule.obstacle?.reason === 'away' && mayChange && (
              <TakeOverAgent siteId={schedule.site_id} agent={schedule.own_agent} onDone={reload} />
            )}
          </li>
        ))}
      </ul>
    </Section>
  );
}
