import { useId, useState } from 'react';
import { type RunningWork, runningWorkRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Checkbox, Label } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

export { LeftCommands, StopLeftCommand } from './left-command.tsx';

const KINDS = {
  action: 'common.runningAction',
  conversation: 'common.runningConversation',
  terminal: 'common.runningTerminal',
} as const satisfies Record<RunningWork['kind'], string>;

/** What is under way where an access is about to end. The person decides whether it may come to its end. */
export function useRunningWork() {
  const { orgId } = useWorkspace();
  const [work, setWork] = useState<readonly RunningWork[]>([]);
  const [isStopped, setStopped] = useState(false);
  return {
    /** Reads what the end of the access concerns. What can't be read keeps nobody from ending it. */
    async read(concerns: (work: RunningWork) => boolean) {
      setWork([]);
      setStopped(false);
      const answer = await ask(runningWorkRequests.list, { org: orgId }).catch(() => undefined);
      const found = answer?.work.filter(concerns) ?? [];
      setWork(found);
      return found;
    },
    /** Comes after the access has ended, when nothing new can begin. */
    async stopIfChosen() {
      const commands = work.flatMap((one) => one.commands);
      if (isStopped && commands.length)
        await ask(runningWorkRequests.stop, { org: orgId, body: { commands } });
    },
    /** For the dialog that asks. */
    shown: work.length > 0 && (
      <RunningWorkList work={work} isStopped={isStopped} onStop={setStopped} />
    ),
  };
}

type RunningWorkListProps = {
  work: readonly RunningWork[];
  isStopped: boolean;
  onStop: (isStopped: boolean) => void;
};

function RunningWorkList({ work, isStopped, onStop }: RunningWorkListProps) {
  const t = useT();
  const stopId = useId();
  return (
    <div className="flex flex-col gap-2">
      <p>{t('common.runningNow')}</p>
      <ul className="list-disc pl-5">
        {work.map(({ kind, title, person, place, backupOn, commands }, index) => (
          <li key={commands[0] ?? index}>
            {t(KINDS[kind], { title, person: person.name, place })}
            {backupOn && ` · ${t('common.runningBackup', { computer: backupOn })}`}
          </li>
        ))}
      </ul>
      {work.some(({ stops }) => stops) && <p>{t('common.runningActionsStop')}</p>}
      <p className="text-muted text-small">{t('common.runningComesToItsEnd')}</p>
      {work.some(({ commands }) => commands.length > 0) && (
        <div className="flex items-center gap-2">
          <Checkbox
            id={stopId}
            checked={isStopped}
            onCheckedChange={(checked) => onStop(checked === true)}
          />
          <Label htmlFor={stopId}>{t('common.runningStop')}</Label>
        </div>
      )}
    </div>
  );
}
