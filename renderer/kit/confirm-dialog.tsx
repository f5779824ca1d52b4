import type { ReactNode } from 'react';
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from './alert-dialog.tsx';
import { BusyText } from './button.tsx';
import { Failure } from './failure.tsx';

type ConfirmDialogProps = {
  title: string;
  description: string;
  /** Leaves everything as it is. */
  keep: string;
  confirm: string;
  /** What the button says while it works. */
  working?: string;
  isBusy: boolean;
  /** Nothing is taken away by it. */
  isHarmless?: boolean;
  /** Something is still missing, which stands in the dialog. */
  isLocked?: boolean;
  failure?: string;
  onKeep: () => void;
  onConfirm: () => void;
  /** Runs when the dialog has gone; it may take the focus. */
  onClosed?: (event: Event) => void;
  children?: ReactNode;
};

/** Asks before something is taken away, or does more than it seems. It stays until what was begun is done. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { title, description, keep, confirm, working, isBusy, failure, onClosed } = props;
  return (
    <AlertDialog open onOpenChange={(open) => open || isBusy || props.onKeep()}>
      <AlertDialogContent {...(onClosed && { onCloseAutoFocus: onClosed })}>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
        </AlertDialogHeader>
        {props.children}
        <Failure text={failure} />
        <AlertDialogFooter>
          <AlertDialogCancel disabled={isBusy}>{keep}</AlertDialogCancel>
          <AlertDialogAction
            variant={props.isHarmless ? 'default' : 'destructive'}
            disabled={isBusy || props.isLocked}
            onClick={(event) => {
              event.preventDefault();
              props.onConfirm();
            }}
          >
            <BusyText busy={isBusy} idle={confirm} working={working ?? confirm} />
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
