import { useState } from 'react';
import { actionRequests, runningWorkRequests } from '../../shared/cloud/index.ts';
import { ask, tellChanged } from '../cloud/index.ts';
import { Button, ConfirmDialog } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation, useWorkspace } from '../window/index.ts';

/** Ends the commands that an Action waits for, by which nobody stands any more. */
export function LeftCommand({ task, commands }: { task: string; commands: string[] }) {
  const t = useT();
  const { orgId: org } = useWorkspace();
  const { isBusy, failure, operate } = useOperation();
  const [isAsking, setAsking] = useState(false);
  const stop = () =>
    operate(async () => {
      await ask(runningWorkRequests.stop, { org, body: { commands } });
      setAsking(false);
      tellChanged(actionRequests.read, { org, task });
    });
  return (
    <>
      <Button variant="outline" size="sm" className="self-start" onClick={() => setAsking(true)}>
        {t('actions.stopLeftCommand')}
      </Button>
      {isAsking && (
        <ConfirmDialog
          title={t('actions.stopLeftCommandTitle')}
          description={t('actions.stopLeftCommandDescription')}
          keep={t('actions.stopLeftCommandKeep')}
          confirm={t('actions.stopLeftCommand')}
          isBusy={isBusy}
          failure={failure}
          onKeep={() => setAsking(false)}
          onConfirm={stop}
        />
      )}
    </>
  );
}
