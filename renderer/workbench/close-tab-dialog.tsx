import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  BusyText,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { Question } from './use-closing.ts';

type CloseTabDialogProps = {
  question: Question | undefined;
  onKeep: () => void;
  onStop: () => void;
  /** Runs when the dialog has gone; it may take the focus. */
  onClosed: (event: Event) => void;
};

/** Asks before a tab takes a running terminal or response along. */
export function CloseTabDialog({ question, onKeep, onStop, onClosed }: CloseTabDialogProps) {
  const t = useT();
  const isTerminal = question?.tab.kind === 'terminal';
  const { terminalProgram = 'shell' } = question?.tab ?? {};
  const stopping = question?.state === 'stopping';
  const open = stopping || question?.state === 'asking';
  return (
    <AlertDialog open={open} onOpenChange={(next) => next || stopping || onKeep()}>
      <AlertDialogContent onCloseAutoFocus={onClosed}>
        <AlertDialogHeader>
          <AlertDialogTitle>
            {isTerminal
              ? t('common.WorkbenchCloseThisTerminal')
              : t('common.WorkbenchStopThisResponseAndClose')}
          </AlertDialogTitle>
          <AlertDialogDescription>
            {isTerminal
              ? t(
                  terminalProgram === 'shell'
                    ? 'common.WorkbenchClosingTheTabStopsItsProcess'
                    : 'common.WorkbenchClosingTheTabKeepsItsOutput',
                )
              : t('common.WorkbenchTheResponseIsStillRunningIn')}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={stopping}>{t('common.WorkbenchKeepOpen')}</AlertDialogCancel>
          <AlertDialogAction
            variant="destructive"
            disabled={stopping}
            onClick={(event) => {
              event.preventDefault();
              onStop();
            }}
          >
            <BusyText
              busy={stopping}
              idle={t('common.WorkbenchStopAndClose')}
              working={t('common.WorkbenchStopping')}
            />
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
