import { useState } from 'react';
import type { TaskActivityFeed } from '../../shared/cloud/index.ts';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type Question = NonNullable<TaskActivityFeed['question']>;

/** What words for a worker say that they answer, as the person has it in sight. */
export const answeredWith = (question: Question | undefined) => question?.id ?? '';

/** Whether the person has answered what stands there. It may be asked the same once more. */
export function useAnswered(question: Question | undefined) {
  const [answered, setAnswered] = useState<string>();
  const asked = question?.id;
  if (answered !== undefined && answered !== asked) setAnswered(undefined);
  return { isAnswered: answered !== undefined, noteAnswer: () => setAnswered(asked) };
}

type WorkerQuestionProps = {
  question: Question;
  /** The person has answered it, and the worker has not read that yet. */
  isAnswered: boolean;
  canAnswer: boolean;
  onAnswer: (answer: string) => void;
};

/** What the AI of an Action's worker asks, for all who may write to it, with the name of whose computer it is. */
export function WorkerQuestion(props: WorkerQuestionProps) {
  const { question, isAnswered, canAnswer, onAnswer } = props;
  const { text, answers, person, isOwn } = question;
  const t = useT();
  if (text === undefined)
    return (
      <p role="note" className="chat-card">
        {isOwn ? t('chat.workerAsksYouThere') : t('chat.workerAsksItsPerson', { person })}
      </p>
    );
  return (
    // biome-ignore lint/a11y/useSemanticElements: answers are no form
    <div role="group" aria-label={text} className="chat-card">
      <p className="text-muted">
        {isOwn ? t('chat.workerAsksOwn') : t('chat.workerAsks', { person })}
      </p>
      <p className="wrap-anywhere whitespace-pre-line">{text}</p>
      {answers.length > 0 && (
        <div className="answers">
          {answers.map((answer) => (
            <Button
              key={answer}
              size="sm"
              variant="outline"
              disabled={isAnswered || !canAnswer}
              onClick={() => onAnswer(answer)}
            >
              {answer}
            </Button>
          ))}
        </div>
      )}
      {isAnswered && <p className="text-muted text-small">{t('chat.workerAnswerSent')}</p>}
    </div>
  );
}
