import { useState } from 'react';
import type { WorkflowTask } from '../../shared/cloud/index.ts';
import { PermissionToRead, permissionSentence } from '../chat/index.tsx';
import { Alert, AlertDescription, Button, Form, Label, Textarea } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft, usePerson } from '../window/index.ts';

export interface Answer {
  answer?: string;
  allows?: true;
}

type TaskQuestionProps = {
  orgId: string;
  task: WorkflowTask;
  disabled: boolean;
  /** Has the work go on with it. Answers whether it does. */
  onAnswer: (answer: Answer) => Promise<boolean>;
};

/** What an Action has asked before it stopped, with a field for the answer. */
export function TaskQuestion({ orgId, task, disabled, onAnswer }: TaskQuestionProps) {
  const t = useT();
  const { fields, edit, discard } = useDraft(`answer:${orgId}:${task.id}`, () => ({ answer: '' }));
  const [isSeen, setSeen] = useState(false);
  const [isSending, setSending] = useState(false);
  const { id: ownId } = usePerson();
  const { status, question } = task;
  if (status !== 'waiting_for_user' || !question || question.answer !== undefined) return null;
  const { text, permission, isHidden, asker } = question;
  const allowedBy = permission && asker?.userId !== ownId ? asker?.name : undefined;
  const isRead = isSeen || !permission?.subject.length;
  const id = `answer-${task.id}`;

  async function send() {
    setSending(true);
    if (await onAnswer({ answer: fields.answer })) discard();
    setSending(false);
  }

  return (
    <Alert role="note">
      <AlertDescription className="flex flex-col gap-3">
        {permission ? (
          <>
            <p>{permissionSentence(permission)}</p>
            <PermissionToRead subject={permission.subject} onSight={setSeen} />
          </>
        ) : (
          <p className="wrap-anywhere whitespace-pre-line text-text">{text}</p>
        )}
        {allowedBy && <p>{t('actions.questionOfOther', { person: allowedBy })}</p>}
        {isHidden ? (
          <>
            <p>{t('actions.questionHidden')}</p>
            <Button className="self-start" disabled={disabled} onClick={() => onAnswer({})}>
              {t('actions.questionAgain')}
            </Button>
          </>
        ) : (
          <Form isBusy={isSending} onSubmit={send} className="flex flex-col gap-2">
            <Label htmlFor={id}>{t('actions.questionAnswer')}</Label>
            <Textarea
              id={id}
              rows={2}
              required
              maxLength={12_000}
              value={fields.answer}
              onChange={(event) => edit({ answer: event.target.value })}
            />
            <div className="flex flex-wrap gap-2">
              {permission && !allowedBy && (
                <Button
                  disabled={disabled || !isRead}
                  onClick={() => onAnswer({ answer: t('actions.questionAllowed'), allows: true })}
                >
                  {t('chat.ProviderPermissionAllow')}
                </Button>
              )}
              <Button
                type="submit"
                variant={permission && !allowedBy ? 'outline' : 'default'}
                disabled={disabled || !fields.answer.trim()}
              >
                {t('actions.questionSend')}
              </Button>
              {allowedBy && (
                <Button variant="outline" disabled={disabled} onClick={() => onAnswer({})}>
                  {t('actions.questionTakeOver')}
                </Button>
              )}
            </div>
          </Form>
        )}
      </AlertDescription>
    </Alert>
  );
}
