import { type FormEvent, useId, useState } from 'react';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import {
  BusyText,
  Button,
  Failure,
  firstShown,
  Modal,
  TextField,
  useKeptFocus,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft } from '../window/index.ts';

type CreateWorkspaceProps = {
  /** Waits until the new workspace is on screen. */
  onCreated: (orgId: string) => Promise<void>;
  onClose: () => void;
};

export function CreateWorkspace({ onCreated, onClose }: CreateWorkspaceProps) {
  const t = useT();
  const form = useId();
  const draft = useDraft('new workspace', () => ({
    name: '',
    requestId: crypto.randomUUID(),
  }));
  const { name } = draft.fields;
  const [creating, setCreating] = useState(false);
  useKeptFocus(creating);
  const [error, setError] = useState('');

  async function create(event: FormEvent) {
    event.preventDefault();
    setCreating(true);
    setError('');
    try {
      const { id } = await ask(workspaceRequests.create, { body: draft.fields });
      await onCreated(id);
      draft.discard();
      onClose();
    } catch (failure) {
      const message = failure instanceof Error ? failure.message : '';
      setError(message || t('common.AppCouldNotCreateTheWorkspace'));
    } finally {
      setCreating(false);
    }
  }

  return (
    <Modal
      title={t('common.AppCreateAWorkspace')}
      description={t('common.AppEachWorkspaceHasItsOwnTeam')}
      busy={creating}
      onClose={onClose}
      returnFocus={() =>
        firstShown('[data-ui-action="choose-workspace"]') ??
        firstShown('[data-ui-action="toggle-navigation"]')
      }
      footer={
        <>
          <Button
            variant="outline"
            disabled={creating}
            onClick={() => {
              draft.discard();
              onClose();
            }}
          >
            {t('common.AppCancel')}
          </Button>
          <Button type="submit" form={form} disabled={creating}>
            <BusyText
              busy={creating}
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
          disabled={creating}
        />
        <Failure text={error} />
      </form>
    </Modal>
  );
}
