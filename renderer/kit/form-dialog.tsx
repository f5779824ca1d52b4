import type { ReactNode } from 'react';
import { BusyText, Button } from './button.tsx';
import { DialogFooter, Modal } from './dialog.tsx';
import { Failure } from './failure.tsx';
import { Form } from './form.tsx';

type FormDialogProps = {
  title: string;
  description?: string;
  submit: string;
  /** What the button says while it works. */
  working: string;
  cancel: string;
  isBusy: boolean;
  failure: string;
  onSubmit: () => void;
  /** Leaves the form; the page may go on saying what could not be done. */
  onCancel: () => void;
  onClose: () => void;
  children: ReactNode;
};

/** Adds something: its fields, why it could not be added, and the two ways out. */
export function FormDialog(props: FormDialogProps) {
  const { title, description, isBusy, failure, onSubmit, onCancel, onClose } = props;

  return (
    <Modal title={title} description={description} busy={isBusy} onClose={onClose}>
      <Form isBusy={isBusy} onSubmit={onSubmit}>
        {props.children}
        <Failure text={failure} />
        <DialogFooter>
          <Button variant="outline" onClick={onCancel}>
            {props.cancel}
          </Button>
          <Button type="submit">
            <BusyText busy={isBusy} idle={props.submit} working={props.working} />
          </Button>
        </DialogFooter>
      </Form>
    </Modal>
  );
}
