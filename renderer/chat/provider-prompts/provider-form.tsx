import { useEffect, useEffectEvent, useState } from 'react';
import type { ProviderQuestion, ProviderRequest } from '../../../shared/runs/index.ts';
import { Button, Input, Label, Modal } from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { type DraftStore, useDraft } from '../../window/index.ts';
import { AskerLine } from './asker-line.tsx';
import { useAnswer } from './respond.ts';
import { visibleText } from './visible-text.ts';

const FORM = 'provider-form';

type Answers = Record<string, string>;

type ProviderFormProps = { request: ProviderRequest; dismiss: () => void };

/** Questions and pages of an AI tool. */
export function ProviderForm({ request, dismiss }: ProviderFormProps) {
  const t = useT();
  const { busy, answer } = useAnswer(request.id, dismiss);
  const [store] = useState(() => untilQuit(request.id));
  const draft = useDraft<Answers>(`answers:${request.id}`, () => ({}), store);
  const [secrets, setSecrets] = useState<Answers>({});
  const answers = { ...draft.fields, ...secrets };
  // Once it is gone, the request is answered or withdrawn.
  const forget = useEffectEvent(draft.discard);
  useEffect(() => () => forget(), []);
  return (
    <Modal
      title={t('chat.ProviderInteractionResponseRequested')}
      description={
        (request.asker || request.message) && (
          <>
            <AskerLine asker={request.asker} />
            {request.message && ownedCopy(request.message)}
          </>
        )
      }
      busy={busy}
      opensByItself
      holdsWords={Object.values(answers).some(Boolean)}
      onClose={() => answer({ approved: false })}
      footer={
        <>
          <Button variant="outline" disabled={busy} onClick={() => answer({ approved: false })}>
            {t('chat.ProviderInteractionDecline')}
          </Button>
          <Button type="submit" form={FORM} disabled={busy}>
            {t('chat.ProviderInteractionContinue')}
          </Button>
        </>
      }
    >
      <form
        id={FORM}
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          answer({ approved: true, answers });
        }}
      >
        {request.url && (
          <div className="flex flex-col gap-1">
            <a
              href={request.url}
              target="_blank"
              rel="noopener noreferrer"
              className="text-accent underline"
            >
              {t('chat.ProviderInteractionOpenTheProviderSAuthorizationPage')}
            </a>
            <code className="wrap-anywhere">{visibleText(request.url)}</code>
          </div>
        )}
        {request.questions?.map((question) => (
          <Question
            key={question.id}
            question={question}
            value={answers[question.id] ?? ''}
            onChange={(value) => {
              const answer = { [question.id]: value };
              if (question.secret) setSecrets((known) => ({ ...known, ...answer }));
              else draft.edit(answer);
            }}
          />
        ))}
      </form>
    </Modal>
  );
}

/** A reload brings the question back. Once the app has been quit, nobody waits for its answer. */
function untilQuit(requestId: string): DraftStore {
  const name = `trellane:answers:${requestId}`;
  return {
    read: () => sessionStorage.getItem(name) ?? '',
    keep(words) {
      if (words) sessionStorage.setItem(name, words);
      else sessionStorage.removeItem(name);
      return true;
    },
  };
}

type QuestionProps = {
  question: ProviderQuestion;
  value: string;
  onChange: (value: string) => void;
};

function Question({ question, value, onChange }: QuestionProps) {
  const id = `provider-${question.id}`;
  const isNumber = question.type === 'number' || question.type === 'integer';
  return (
    <div className="form-field">
      <Label htmlFor={id} className="whitespace-pre-line">
        {question.question}
      </Label>
      {question.options && (
        <div className="answers my-1">
          {question.options.map((option) => (
            <Button
              key={option}
              size="sm"
              variant={option === value ? 'secondary' : 'outline'}
              aria-pressed={option === value}
              onClick={() => onChange(option)}
            >
              {option}
            </Button>
          ))}
        </div>
      )}
      <Input
        id={id}
        type={question.secret ? 'password' : isNumber ? 'number' : 'text'}
        step={question.type === 'number' ? 'any' : undefined}
        required={question.required}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
