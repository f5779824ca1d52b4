/*
 * Shows one agent's state, facts, warnings and last run, with the buttons that act on it. Nearly
 * everything is derived on each render from the agent's definition and its optional instance. An
 * instance that exists but is not connected still feeds the facts and the last run, while running
 * and activating need a connected one. The presses go up to the parent through callbacks, and the
 * parent's reload brings the result back as new props.
 */
import type { AgentCatalog, AgentInstance, WebsiteAgent } from '../../shared/cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { getLocale, ownedCopy, useT } from '../language/index.ts';
import { isUnderWay, LastRun, Obstacle, TakeOverAgent, useAskedRun } from '../schedules/index.tsx';
import { thisComputer } from '../this-computer/index.ts';
import { RunsLive } from '../websites/index.ts';
import { useAi } from '../window/index.ts';
import { deviceLabel } from './runner-fields.tsx';

/**
 * Typed as constants so that `t` receives exact text keys. A custom cadence gets one general text,
 * without its number of hours.
 */
const CADENCES = {
  daily: 'actions.ScheduledAgents43',
  weekly: 'actions.ScheduledAgents44',
  monthly: 'actions.ScheduledAgents45',
  custom: 'actions.projectSchedules27',
} as const;

type AgentRowProps = {
  siteId: string;
  agent: WebsiteAgent;
  instance: AgentInstance | undefined;
  devices: AgentCatalog['runnerDevices'];
  userId: string;
  /** Nothing can be changed at this moment. */
  isLocked: boolean;
  /**
   * Separate from `isLocked` because opening is blocked only by work in progress: somebody who may
   * not manage agents can still open one and read its setup.
   */
  isBusy: boolean;
  onOpen: () => void;
  onSetUp: () => void;
  onRun: (instance: AgentInstance) => void;
  onActivate: (instance: AgentInstance) => void;
  reload: () => void;
};

/** One agent as the website uses it, with what a person can have it do. */
export function AgentRow(props: AgentRowProps) {
  const { siteId, agent, instance, devices, isLocked, isBusy, onOpen, onSetUp, onRun, onActivate } =
    props;
  const t = useT();
  const { selection } = useAi();
  // Narrows the instance once, so that a disconnected one counts as absent for the state, the
  // warnings and the run and activate buttons.
  const connected = instance?.connected ? instance : undefined;
  // A switched-off agent never counts as away here, whatever its obstacle says.
  const isAway = connected?.enabled && connected.obstacle?.reason === 'away';
  // True for any runner in the policy, not just the first. A runner is offered to take over an
  // agent that is away, whereas somebody else gets only a hint, if this computer runs AI.
  const isRunner = connected?.runner_policy?.runners.some(({ userId }) => userId === props.userId);
  // Gets told whether the latest run is still under way, and gives back the button's handler
  // together with the `question` rendered beside it.
  const { run, question } = useAskedRun(isUnderWay(connected?.latest_run ?? null), () => {
    if (connected) onRun(connected);
  });
  // A missing runner goes before a missing AI selection, so with both missing only the runner is
  // mentioned. Either one blocks running and switching on, but switching off stays possible.
  const lacks =
    connected && !connected.runner_policy?.runners.length
      ? 'actions.agentNeedsRunner'
      : !selection && 'actions.projectSchedules39';
  return (
    <li>
      <div className="min-w-0">
        <h2 className="text-strong">
          {ownedCopy(agent.name)}{' '}
          <span className="font-normal text-muted text-small">{t(stateOf(connected))}</span>
        </h2>
        <p className="text-muted">{ownedCopy(agent.description)}</p>
        <AgentFacts agent={agent} instance={instance} devices={devices} />
        {connected && lacks && <p className="text-small text-warn">{t(lacks)}</p>}
        {connected && <RunsLive siteId={siteId} />}
        {connected?.enabled && !connected.missing_model && <Obstacle {...connected} />}
        {isAway && !isRunner && thisComputer().runsAi && (
          <p className="text-muted text-small">{t('actions.agentRunHere')}</p>
        )}
        {instance && (
          <LastRun
            label={t('actions.ScheduledAgents72')}
            last_run={instance.latest_run}
            failure={instance.failure}
          />
        )}
        <Failure
          text={
            connected?.missing_model &&
            t('actions.agentModelNowhere', { model: connected.missing_model })
          }
        />
        <Failure text={instance?.last_error} />
      </div>
      <div className="flex flex-wrap gap-2">
        <Button variant="outline" size="sm" disabled={isBusy} onClick={onOpen}>
          {t(connected ? 'actions.ScheduledAgents10' : 'actions.ScheduledAgents11')}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          disabled={isLocked || !thisComputer().runsAi}
          onClick={onSetUp}
        >
          {t('actions.ScheduledAgents3')}
        </Button>
        {isAway && isRunner && (
          <TakeOverAgent
            siteId={siteId}
            agent={agent.id}
            disabled={isLocked}
            onDone={props.reload}
          />
        )}
        {connected && (
          <>
            <Button variant="outline" size="sm" disabled={isLocked || Boolean(lacks)} onClick={run}>
              {t('actions.ScheduledAgents12')}
            </Button>
            {question}
            <Button
              variant={connected.enabled ? 'outline' : 'default'}
              size="sm"
              disabled={isLocked || Boolean(lacks && !connected.enabled)}
              onClick={() => onActivate(connected)}
            >
              {t(connected.enabled ? 'actions.ScheduledAgents13' : 'actions.ScheduledAgents14')}
            </Button>
          </>
        )}
      </div>
    </li>
  );
}

/**
 * The order decides: an agent with a `last_error` shows the error state even when it is also
 * switched off, and waiting for a runner matters only for one that is enabled.
 */
function stateOf(connected: AgentInstance | undefined) {
  if (!connected) return 'actions.ScheduledAgents9';
  if (connected.last_error) return 'actions.projectSchedules12';
  if (!connected.enabled) return 'actions.ScheduledAgents8';
  return connected.waiting_for_runner ? 'actions.ScheduledAgents6' : 'actions.ScheduledAgents7';
}

function AgentFacts({
  agent,
  instance,
  devices,
}: Pick<AgentRowProps, 'agent' | 'instance' | 'devices'>) {
  const t = useT();
  const runners = instance?.runner_policy?.runners ?? [];
  // The first runner is the primary one, and those after it are fallbacks. With nobody chosen it
  // is undefined and its facts drop out.
  const [primary] = runners;
  // Person and device must both match; a runner whose device is not in the list simply has no
  // device label.
  const device = devices.find(
    ({ user_id, device_id }) => user_id === primary?.userId && device_id === primary.deviceId,
  );
  const isAway = instance?.obstacle?.reason === 'away';
  // Facts that do not apply are falsy and filtered out below. With three runners the fallback
  // count is 3 - 1 = 2. The cadence saved for this website goes before the agent's own.
  const facts = [
    t('actions.ScheduledAgentsSkillCount', { count: agent.skills.length }),
    t(CADENCES[instance?.execution_setup?.cadence ?? agent.cadence]),
    device && deviceLabel(device),
    primary && t('actions.ScheduledAgentsFallbackCount', { count: runners.length - 1 }),
    instance?.enabled &&
      instance.next_due &&
      `${t(isAway ? 'actions.projectSchedules10' : 'actions.ScheduledAgents71')} ${nextRun(instance.next_due)}`,
  ];
  return <p className="text-muted text-small">{facts.filter(Boolean).join(' · ')}</p>;
}

/**
 * Follows the app's language, but the clock of this computer, as no time zone is passed.
 */
const nextRun = (due: string) =>
  new Intl.DateTimeFormat(getLocale(), {
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
  }).format(new Date(due));
