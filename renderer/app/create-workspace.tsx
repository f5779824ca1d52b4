/*
 * Asks for the name of a new workspace and creates it. What is typed lives in a draft together
 * with the id of the request, and submitting sends both. The dialog closes only after the service
 * has answered and the caller has brought the new workspace on screen; until then its fields and
 * buttons are disabled.
 */
import { type FormEvent, useId } from 'react';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { BusyText, Button, Failure, firstShown, Modal, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft, useOperation } from '../window/index.ts';

type CreateWorkspaceProps = {
  /** Waits until the new workspace is on screen. */
  onCreated: (orgId: string) => Promise<void>;
  onClose: () => void;
};

export function CreateWorkspace({ onCreated, onClose }: CreateWorkspaceProps) {
  const t = useT();
  // Ties the submit button to the form, since the button sits in the footer, outside the form
  // element.
  const form = useId();
  // The id is made with the draft and not with the click, so another try after a failure sends the
  // same one.
  const draft = useDraft('new workspace', () => ({
    name: '',
    requestId: crypto.randomUUID(),
  }));
  const { name } = draft.fields;
  const { isBusy, failure, operate } = useOperation();

  function create(event: FormEvent) {
    event.preventDefault();
    // If either wait fails, the lines after it are skipped: the draft keeps its name and id, and
    // the dialog stays open with the failure.
    operate(async () => {
      const { id } = await ask(workspaceRequests.create, { body: draft.fields });
      await onCreated(id);
      draft.discard();
      onClose();
    }, t('common.AppCouldNotCreateTheWorkspace'));
  }

  return (
    <Modal
      title={t('common.AppCreateAWorkspace')}
      description={t('common.AppEachWorkspaceHasItsOwnTeam')}
      busy={isBusy}
      onClose={onClose}
      returnFocus={() =>
        firstShown('[data-ui-action="choose-workspace"]') ??
        firstShown('[data-ui-action="toggle-navigation"]')
      }
      footer={
        <>
          <Button
            variant="outline"
            disabled={isBusy}
            onClick={() => {
              // Cancelling gives up what was typed, while closing the dialog in its own way calls
              // onClose alone and leaves the draft.
              draft.discard();
              onClose();
            }}
          >
            {t('common.AppCancel')}
          </Button>
          <Button type="submit" form={form} disabled={isBusy}>
            <BusyText
              busy={isBusy}
              idle={t('common.AppCreateWorkspace')}
              working={t('common.AppCreating')}
            />
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={create}>
        <TextField
          label={t('common.AppWorkspaceName')}
          name="name"
          value={name}
          onChange={({ target }) => draft.edit({ name: target.value })}
          required
          maxLength={100}
          disabled={isBusy}
        />
        <Failure text={failure} />
      </form>
    </Modal>
  );
}
