import { useState } from 'react';
import { websiteAgentRequests } from '../../shared/cloud/index.ts';
import { PermissionToRead } from '../chat/index.tsx';
import { ask, tellActionsChanged, useThisDevice } from '../cloud/index.ts';
import { Button, ConfirmDialog, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { useAi, useOperation, useWorkspace } from '../window/index.ts';

type TakeOverAgentProps = {
  siteId: string;
  agent: string;
  disabled?: boolean;
  onDone: () => void;
};

/** Has this computer make an agent's rounds in the place of the person's former one. */
export function TakeOverAgent({ siteId, agent, disabled, onDone }: TakeOverAgentProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { selection } = useAi();
  const here = useThisDevice(orgId);
  const { isBusy, failure, operate } = useOperation();
  /** Somebody else's instructions, which this computer would follow. */
  const [unread, setUnread] = useState<string>();
  const [isSeen, setSeen] = useState(false);
  const takeOver = (read?: string) =>
    operate(async () => {
      if (!selection || !here) return;
      const body = { deviceId: here, selection, ...(read !== undefined && { read }) };
      const place = { org: orgId, site: siteId, agent };
      const answer = await ask(websiteAgentRequests.takeOver, { ...place, body });
      setUnread(answer.unread);
      if (answer.unread !== undefined) return;
      tellActionsChanged(orgId);
      onDone();
    });
  if (!here || !thisComputer().runsAi) return;
  return (
    <>
      <Button
        variant="outline"
        size="sm"
        disabled={disabled || isBusy || !selection}
        onClick={() => takeOver()}
      >
        {t('actions.runHere')}
      </Button>
      {unread === undefined ? (
        <Failure text={failure} />
      ) : (
        <ConfirmDialog
          title={t('actions.agentWordsTitle')}
          description={t('actions.agentWordsText')}
          keep={t('actions.agentWordsKeep')}
          confirm={t('actions.runHere')}
          isBusy={isBusy}
          isHarmless
          isLocked={!isSeen}
          failure={failure}
          onKeep={() => setUnread(undefined)}
          onConfirm={() => takeOver(unread)}
        >
          <PermissionToRead subject={[{ name: 'words', text: unread }]} onSight={setSeen} />
        </ConfirmDialog>
      )}
    </>
  );
}
