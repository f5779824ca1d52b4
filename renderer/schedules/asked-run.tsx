import { useState } from 'react';
import { ConfirmDialog } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** Asks before something runs a second time beside a run that has not ended: the AI works twice for the same. */
export function useAskedRun(isUnderWay: boolean, onRun: () => void) {
  const t = useT();
  const [isAsked, setAsked] = useState(false);
  return {
    run: () => (isUnderWay ? setAsked(true) : onRun()),
    question: isAsked && (
      <ConfirmDialog
        title={t('actions.runAgainTitle')}
        description={t('actions.runAgainText')}
        keep={t('actions.runAgainKeep')}
        confirm={t('actions.ScheduledAgents12')}
        isBusy={false}
        isHarmless
        onKeep={() => setAsked(false)}
        onConfirm={() => {
          setAsked(false);
          onRun();
        }}
      />
    ),
  };
}
