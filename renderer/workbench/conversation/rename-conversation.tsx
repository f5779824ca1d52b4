import { type FormEvent, useId, useRef } from 'react';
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
import { LeftDraft, useDraft, useIsOpen, useOperation } from '../../window/index.ts';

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
  const { isBusy, failure, operate } = useOperation();
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const isShown = useIsOpen();
  const isValid = isValidTitle(title);

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (!isValid) return;
    operate(async () => {
      const body = { title, expectedTitle };
      const answer = await ask(chatRequests.rename, { org: orgId, chat: chat.id, body });
      if (!isShown.current) return;
      draft.saved();
      onSaved(answer.title);
      onClose();
    }, t('chat.RenameConversationCouldNotRenameThisConversation'));
  };

  const reloadTitle = () =>
    operate(async () => {
      const answer = await ask(chatRequests.messages, { org: orgId, chat: chat.id });
      if (!isShown.current) return;
      const { title: stored } = answer.chat;
      draft.edit({ title: stored, expectedTitle: stored });
      draft.saved({ title: stored, expectedTitle: stored });
      onSaved(stored);
      // The field is still locked in this moment.
      setTimeout(() => field.current?.focus());
    }, t('chat.RenameConversationCouldNotReloadThisTitle'));

  return (
    <Dialog open onOpenChange={(open) => open || isBusy || onClose()}>
      <DialogContent
        showCloseButton={!isBusy}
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
              disabled={isBusy}
              aria-invalid={!isValid}
              onChange={(event) => draft.edit({ title: event.target.value })}
            />
            {!isValid && (
              <p role="status" className="text-muted text-small">
                {t('chat.RenameConversationUse1100CharactersOnOne')}
              </p>
            )}
            <Failure text={failure} />
          </div>
          <DialogFooter>
            {failure && (
              <Button variant="ghost" disabled={isBusy} onClick={reloadTitle}>
                {t('chat.RenameConversationReloadTitle')}
              </Button>
            )}
            <Button
              variant="outline"
              disabled={isBusy}
              onClick={() => {
                draft.discard();
                onClose();
              }}
            >
              {t('chat.RenameConversationCancel')}
            </Button>
            <Button type="submit" disabled={isBusy || !isValid}>
              <BusyText
                busy={isBusy}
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
