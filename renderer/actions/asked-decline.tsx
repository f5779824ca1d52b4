/*
 * Puts a question between a decline and its effect where a backup is at stake. The caller sends
 * decisions through decide and renders question, which is false until a decline needs confirming.
 */
import { useState } from 'react';
import type { ActionDecision, ListedAction } from '../../shared/cloud/index.ts';
import { ConfirmDialog } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type Declined = Pick<ListedAction, 'title' | 'live'>;

/** Asks before unfinished work that is live is declined: the backup that leads back from it may go then. */
export function useAskedDecline(
  { title, live }: Declined,
  onAction: (action: ActionDecision) => void,
) {
  const t = useT();
  const [isAsked, setAsked] = useState(false);
  // Without a live part or a backup this is falsy, and a decline goes straight through.
  const losesBackup = live?.backup && live.state !== 'nothing' && !live.isVerified;
  return {
    decide: (action: ActionDecision) =>
      action === 'decline' && losesBackup ? setAsked(true) : onAction(action),
    question: isAsked && (
      <ConfirmDialog
        title={t('actions.declineLiveTitle', { title })}
        description={t('actions.declineLiveText')}
        keep={t('actions.declineLiveKeep')}
        confirm={t('actions.TaskPageDecline')}
        isBusy={false}
        onKeep={() => setAsked(false)}
        onConfirm={() => {
          // Closes the dialog first, then calls onAction directly, since decide would ask again.
          setAsked(false);
          onAction('decline');
        }}
      />
    ),
  };
}
