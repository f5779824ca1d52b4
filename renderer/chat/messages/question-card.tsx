import { Check } from 'lucide-react';
import { useContext, useState } from 'react';
import { Button } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import type { ReplyQuestion } from '../activity/summary.ts';
import { ConversationActions } from '../conversation-context.ts';

type QuestionCardProps = {
  question: ReplyQuestion;
  /** The person's next message after the question. */
  reply: string | undefined;
};

/** A question of the AI that is answered by a click; closed once the person has replied. */
export function QuestionCard({ question, reply }: QuestionCardProps) {
  const t = useT();
  const { canSend, isRunning, send } = useContext(ConversationActions);
  const [sent, setSent] = useState<string>();
  const isClosed = reply !== undefined || sent !== undefined;
  const chosen = reply === undefined ? sent : chosenAnswer(question, reply);
  return (
    // biome-ignore lint/a11y/useSemanticElements: answers are no form
    <div role="group" aria-label={question.text} className="chat-card">
      <p>{question.text}</p>
      <div className="answers">
        {question.answers.map((answer) => (
          <Button
            key={answer}
            size="sm"
            variant={answer === chosen ? 'secondary' : 'outline'}
            aria-pressed={isClosed ? answer === chosen : undefined}
            disabled={isClosed || isRunning || !canSend}
            onClick={() => {
              setSent(answer);
              send(answer);
            }}
          >
            {answer === chosen && <Check />}
            {answer}
          </Button>
        ))}
      </div>
      {isClosed && !chosen && (
        <p className="text-muted text-small">{t('chat.ChatQuestionAnsweredInYourMessage')}</p>
      )}
    </div>
  );
}

/** The answer that the reply means, whatever its spaces and capitals. */
export const chosenAnswer = ({ answers }: ReplyQuestion, reply: string) =>
  answers.find((answer) => plain(answer) === plain(reply));

const plain = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
