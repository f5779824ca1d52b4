/*
 * Shows the question that Closing keeps in the workbench state and passes the answer back to it.
 * The dialog has no state of its own: asking and stopping both show it, and stopping also locks
 * its buttons. One frame serves terminals and responses, with its texts chosen by the kind of tab.
 */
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
import { focusActiveTab } from './tab-focus.ts';
import { useWorkbench, useWorkbenchState } from './use-workbench.ts';

/** Asks before a tab takes a running terminal or response along. */
export function CloseTabDialog() {
  const { closing, getState } = useWorkbench();
  const question = useWorkbenchState((state) => state.question);
  const t = useT();
  const isTerminal = question?.tab.kind === 'terminal';
  // A tab that names no program counts as a shell.
  const { terminalProgram = 'shell' } = question?.tab ?? {};
  const stopping = question?.state === 'stopping';
  const open = stopping || question?.state === 'asking';
  // Dismissing the dialog means keeping the tab, but while it is stopping a dismissal is ignored.
  return (
    <AlertDialog open={open} onOpenChange={(next) => next || stopping || closing.keep()}>
      <AlertDialogContent
        onCloseAutoFocus={(event) => {
          // After a tab has gone, whatever had the focus may have gone with it.
          event.preventDefault();
          focusActiveTab(getState().layout);
        }}
      >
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
              // Otherwise the click would also close the dialog, and onOpenChange, which still
              // sees stopping as false in this render, would call keep and overwrite the state
              // that stop has just set.
              event.preventDefault();
              closing.stop();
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
