import { type AwayComputer, scheduleRequests } from '../../shared/cloud/index.ts';
import { ask, tellActionsChanged } from '../cloud/index.ts';
import { Alert, AlertDescription, Button, Failure, formatDateTime } from '../kit/index.ts';
import { t, useT } from '../language/index.ts';
import { useAi, useOperation, useWorkspace } from '../window/index.ts';

type AwayComputersProps = {
  computers: readonly AwayComputer[];
  /** This computer's id. */
  here: string;
  /** Called with what has become of it, for the person. */
  onTakenOver: (notice: string) => void;
};

/** Has this computer do all that repeats on a former one, with one press. A single schedule has a button of its own. */
export function AwayComputers({ computers, here, onTakenOver }: AwayComputersProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { selection: chosen, usable } = useAi();
  const { isBusy, failure, operate } = useOperation();
  const takeOver = ({ userId, deviceId, name: computer }: AwayComputer) =>
    operate(async () => {
      const selection = await usable(chosen);
      if (!selection) throw new Error(t('actions.projectSchedules39'));
      const body = { from: { userId, deviceId }, deviceId: here, selection };
      const answer = await ask(scheduleRequests.takeOver, { org: orgId, body });
      tellActionsChanged(orgId);
      onTakenOver(noticeOf({ computer, model: selection.model, ...answer }));
    });
  return (
    <>
      <Failure text={failure} />
      {computers
        .filter(({ deviceId, left, schedules }) => (left || deviceId !== here) && schedules > 1)
        .map((computer) => (
          <Alert key={`${computer.userId} ${computer.deviceId}`} role="note">
            <AlertDescription className="wrap-anywhere flex flex-wrap items-center gap-2">
              <p className="flex-[1_1_300px]">{sentence(computer)}</p>
              <Button
                variant="outline"
                size="sm"
                disabled={isBusy}
                onClick={() => takeOver(computer)}
              >
                {t('actions.runAllHere')}
              </Button>
            </AlertDescription>
          </Alert>
        ))}
    </>
  );
}

function sentence({ name: computer, seen_at, left, schedules: count }: AwayComputer) {
  if (left) return t('actions.computerOfLeft', { person: left, computer, count });
  return t('actions.awayComputer', { computer, time: formatDateTime(seen_at), count });
}

type TakenOver = { computer: string; model: string; models: string[]; left: string[] };

function noticeOf({ computer, model, models, left }: TakenOver) {
  const told = [t('actions.ranAllHere', { computer })];
  if (models.length) told.push(t('actions.ranAllOtherAi', { model, models: models.join(', ') }));
  if (left.length) told.push(t('actions.ranAllLeft', { websites: left.join(', ') }));
  return told.join(' ');
}
