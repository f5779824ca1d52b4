import { type FormEvent, useId, useRef, useState } from 'react';
import { type Chat, chatRequests } from '../../../shared/cloud/index.ts';
import { isValidTitle } from '../../../shared/conversation-title.ts';
import { ask } from '../../cloud/index.ts';
import {
  BusyText,
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Failure,
  focusShown,
  Input,
  Label,
} from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { LeftDraft, useDraft, useIsOpen } from '../../window/index.ts';

type RenameConversationProps = {
  orgId: string;
  chat: Pick<Chat, 'id' | 'title'>;
  onSaved: (title: string) => void;
  onClose: () => void;
};

/** Renames a conversation, unless its title was changed elsewhere meanwhile. */
export function RenameConversation({ orgId, chat, onSaved, onClose }: RenameConversationProps) {
  const t = useT();
  const draft = useDraft(`title:${chat.id}`, () => ({
    title: chat.title,
    expectedTitle: chat.title,
  }));
  const { title, expectedTitle } = draft.fields;
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const isShown = useIsOpen();
  const isValid = isValidTitle(title);

  /** Runs one request; its outcome counts only while the dialog is there. */
  async function run<Answer>(
    request: () => Promise<Answer>,
    apply: (answer: Answer) => void,
    otherwise: string,
  ) {
    setSaving(true);
    setError('');
    try {
      const answer = await request();
      if (isShown.current) apply(answer);
    } catch (failure) {
      if (isShown.current) setError((failure instanceof Error && failure.message) || otherwise);
    } finally {
      if (isShown.current) setSaving(false);
    }
  }

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (saving || !isValid) return;
    run(
      () => ask(chatRequests.rename, { org: orgId, chat: chat.id, body: { title, expectedTitle } }),
      (answer) => {
        draft.saved();
        onSaved(answer.title);
        onClose();
      },
      t('chat.RenameConversationCouldNotRenameThisConversation'),
    );
  };

  const reloadTitle = () =>
    run(
      () => ask(chatRequests.messages, { org: orgId, chat: chat.id }),
      ({ chat: { title: stored } }) => {
        draft.edit({ title: stored, expectedTitle: stored });
        draft.saved({ title: stored, expectedTitle: stored });
        onSaved(stored);
        // The field is still locked in this moment.
        setTimeout(() => field.current?.focus());
      },
      t('chat.RenameConversationCouldNotReloadThisTitle'),
    );

  return (
    <Dialog open onOpenChange={(open) => open || saving || onClose()}>
      <DialogContent
        showCloseButton={!saving}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          field.current?.focus();
          field.current?.select();
        }}
        onCloseAutoFocus={(event) => {
          event.preventDefault();
          focusShown(`[data-chat-actions="${chat.id}"]`);
        }}
      >
        <DialogHeader>
          <DialogTitle>{t('chat.RenameConversationRenameConversation')}</DialogTitle>
          <DialogDescription>
            {t('chat.RenameConversationYourMessagesAndAnyRunningResponse')}
          </DialogDescription>
        </DialogHeader>
        <form className="flex flex-col gap-4" onSubmit={save}>
          <LeftDraft draft={draft} />
          <div className="form-field">
            <Label htmlFor={fieldId}>{t('chat.RenameConversationConversationTitle')}</Label>
            <Input
              ref={field}
              id={fieldId}
              value={title}
              disabled={saving}
              aria-invalid={!isValid}
              onChange={(event) => draft.edit({ title: event.target.value })}
            />
            {!isValid && (
              <p role="status" className="text-muted text-small">
                {t('chat.RenameConversationUse1100CharactersOnOne')}
              </p>
            )}
            <Failure text={error} />
          </div>
          <DialogFooter>
            {error && (
              <Button variant="ghost" disabled={saving} onClick={reloadTitle}>
                {t('chat.RenameConversationReloadTitle')}
              </Button>
            )}
            <Button
              variant="outline"
              disabled={saving}
              onClick={() => {
                draft.discard();
                onClose();
              }}
            >
              {t('chat.RenameConversationCancel')}
            </Button>
            <Button type="submit" disabled={saving || !isValid}>
              <BusyText
                busy={saving}
                idle={t('chat.RenameConversationSave')}
                working={t('chat.RenameConversationSaving')}
              />
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
