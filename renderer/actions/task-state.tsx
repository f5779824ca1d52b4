import {
  type AnswerOf,
  actionRequests,
  NO_LOCAL_ROUTE,
  NO_WORKING_COPY,
  type WorkflowTask,
} from '../../shared/cloud/index.ts';
import { tellChanged, useThisDevice, useWorkRefusal } from '../cloud/index.ts';
import { Button, Failure, formatDateTime } from '../kit/index.ts';
import { errorText, t, useT } from '../language/index.ts';
import { StopLeftCommand } from '../running-work/index.tsx';
import { thisComputer } from '../this-computer/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { type Plan, planText } from './task.ts';

type WaitsFor = NonNullable<AnswerOf<typeof actionRequests.read>['waitsFor']>;

type TaskStateProps = {
  task: WorkflowTask;
  waitsFor: WaitsFor | undefined;
  plan: Plan;
  isWindowBusy: boolean;
  disabled: boolean;
  /** Has this computer do what waits for another one of the person. */
  onTakeOver: () => void;
  /** Another try puts the Action's files in the place of what somebody has changed on the website. */
  onReplace: () => void;
};

/** Why an Action has stopped, what it waits for, or who is at work. */
export function TaskState(props: TaskStateProps) {
  const { task, plan, isWindowBusy, disabled, onTakeOver, onReplace } = props;
  const text = useT();
  const { orgId } = useWorkspace();
  const here = useThisDevice(orgId);
  const waitsFor = asSeenFrom(here, props.waitsFor);
  const refusal = useWorkRefusal(orgId);
  const { navigate } = useNavigation();
  const { selectWebsite } = useSelectedWebsite();
  const state = stateOf(task);
  function setUpWorkflow() {
    selectWebsite(task.site_id);
    navigate('website-settings', 'publishing');
  }
  if (task.error)
    return (
      <Failure
        text={text(
          task.status === 'impossible'
            ? 'actions.impossibleFor'
            : 'common.TaskPageStoppedTemplate58',
          { value1: errorText(task.error) },
        )}
      >
        {[NO_WORKING_COPY, NO_LOCAL_ROUTE].includes(task.error) && (
          <Button variant="outline" size="sm" onClick={setUpWorkflow}>
            {text('actions.WorkflowSetupChatSetUpWorkflow')}
          </Button>
        )}
        {task.delivery?.foreign && (
          <Button variant="outline" size="sm" disabled={disabled} onClick={onReplace}>
            {text('actions.replaceOnWebsite')}
          </Button>
        )}
      </Failure>
    );
  const isElsewhere =
    waitsFor?.isOwn &&
    waitsFor.computer &&
    !waitsFor.reason &&
    !isWindowBusy &&
    window.trellane &&
    thisComputer().runsAi;
  const isRefused = refusal && !isWindowBusy && waitsFor && isNextHere(here, waitsFor);
  const waits = isRefused
    ? text('actions.waitsRefused', { reason: refusal })
    : waitsFor && waitingText(task, waitsFor, isWindowBusy);
  return (
    <>
      <p role="status" className="text-muted empty:absolute">
        {waits ??
          (task.silentSince
            ? text('actions.silentSince', { time: formatDateTime(task.silentSince) })
            : state
              ? text(state)
              : planText(task, plan))}
      </p>
      {waitsFor?.commands && (
        <StopLeftCommand
          orgId={orgId}
          commands={waitsFor.commands}
          onStopped={() => tellChanged(actionRequests.read, { org: orgId, task: task.id })}
        />
      )}
      {isElsewhere && (
        <Button
          variant="outline"
          size="sm"
          className="self-start"
          disabled={disabled}
          onClick={onTakeOver}
        >
          {text('actions.runHere')}
        </Button>
      )}
    </>
  );
}

/** A computer that has not asked for work for a while is off, but for the one at which the person reads this. */
const asSeenFrom = (here: string | undefined, waits: WaitsFor | undefined): typeof waits =>
  waits?.deviceId && waits.deviceId === here && [undefined, 'only-there'].includes(waits.reason)
    ? { ...waits, reason: 'moment' }
    : waits;

/** Whether nothing but its asking keeps this computer from it. The service may never have heard of it. */
const isNextHere = (here: string | undefined, { isOwn, computer, deviceId, reason }: WaitsFor) =>
  computer ? reason === 'moment' && deviceId === here : isOwn && !reason;

function waitingText(task: WorkflowTask, waitsFor: WaitsFor, isWindowBusy: boolean): string {
  const { isOwn, computer = '', person, action } = waitsFor;
  switch (waitsFor.reason) {
    case undefined:
      return waitingForComputer(task, waitsFor);
    case 'limit': {
      const time = formatDateTime(waitsFor.until ?? '');
      return isOwn
        ? t('actions.waitsLimitOwn', { computer, time })
        : t('actions.waitsLimitOther', { computer, person, time });
    }
    case 'account':
      return t(isOwn ? 'actions.waitsAccountOwn' : 'actions.waitsAccountOther', {
        computer,
        person,
      });
    case 'copy':
      return t(isOwn ? 'actions.waitsCopyOwn' : 'actions.waitsCopyOther', { person });
    case 'copy-elsewhere':
      return t(isOwn ? 'actions.waitsCopyElsewhereOwn' : 'actions.waitsCopyElsewhereOther', {
        person,
      });
    case 'ai-elsewhere':
      return t(isOwn ? 'actions.waitsAiElsewhereOwn' : 'actions.waitsAiElsewhereOther', {
        person,
      });
    case 'no-ai':
      return t('actions.scheduleNoAi', { computer });
    case 'newer-app':
      return t(isOwn ? 'actions.waitsNewerOwn' : 'actions.waitsNewerOther', { person });
    case 'repository':
      return isOwn
        ? t('actions.waitsRepositoryOwn')
        : takenOver(task, t('actions.waitsRepositoryOther', { person }));
    case 'access':
      return isOwn
        ? t('actions.waitsAccessOwn')
        : takenOver(task, t('actions.waitsAccessOther', { person }));
    case 'login':
      return isOwn
        ? t('actions.waitsLoginOwn')
        : takenOver(task, t('actions.waitsLoginOther', { person }));
    case 'only-there':
      return `${waitingForComputer(task, waitsFor)} ${t('actions.waitsOnlyThere')}`;
    case 'runners':
      return t('actions.waitsRunners');
    case 'command':
      return t('actions.waitsCommand');
    case 'restore':
      return t('actions.waitsRestore');
    case 'action':
      return [
        action ? t('actions.waitsAction', { title: action }) : t('actions.waitsOtherWork'),
        waitsFor.count && t('actions.waitsAhead', { count: waitsFor.count }),
      ]
        .filter(Boolean)
        .join(' ');
    case 'replies':
      return isOwn
        ? t('actions.waitsRepliesOwn', { computer })
        : t('actions.waitsRepliesOther', { computer, person });
    case 'moment':
      // Of a reply in General the service knows nothing.
      if (isOwn && isWindowBusy) return t('actions.waitsRepliesOwn', { computer });
      return isOwn
        ? t('actions.waitsMomentOwn', { computer })
        : t('actions.waitsMomentOther', { computer, person });
  }
}

/** Whoever reads this may have a computer that is on, unlike the one that is waited for. */
function waitingForComputer(task: WorkflowTask, { person, isOwn, computer }: WaitsFor) {
  if (isOwn) return computer ? t('actions.waitsOwn', { computer }) : t('actions.waitsOwnUnknown');
  return takenOver(
    task,
    computer
      ? t('actions.waitsOther', { person, computer })
      : t('actions.waitsOtherUnknown', { person }),
  );
}

const takenOver = ({ status }: WorkflowTask, waits: string) =>
  status === 'queued' ? `${waits} ${t('actions.waitsTakeOver')}` : waits;

/** Nothing where only its conversation has something to say. */
export function stateOf({ status, origin }: Pick<WorkflowTask, 'status' | 'origin'>) {
  switch (status) {
    case 'waiting_for_user':
      return 'actions.TaskPageWaitingForYourReplyProgressIs';
    case 'impossible':
      return 'actions.TaskPageCannotCompleteSeeTheExplanationIn';
    case 'queued':
      return origin === 'human'
        ? 'actions.TaskPageContinueInTheOriginalConversation'
        : 'actions.TaskPageQueuedForTheAssignedWorker';
    case 'in_progress':
      return 'actions.TaskPageLiveTaskConversation';
    default:
      return;
  }
}
