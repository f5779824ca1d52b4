import { actionRequests, type TaskActivityFeed } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Alert, AlertDescription, Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation, useStore } from '../window/index.ts';
import type { Conversation } from './conversation.ts';
import { answeredWith, useAnswered, WorkerQuestion } from './worker-question.tsx';

type WorkerBesideProps = { orgId: string; feed: TaskActivityFeed; conversation: Conversation };

/** A worker has begun while the person still talks with their AI: who gets the words that wait there? */
export function WorkerBeside({ orgId, feed, conversation }: WorkerBesideProps) {
  const t = useT();
  const { thread, composer } = conversation;
  const { queue } = useStore(thread);
  const { isBusy, failure, operate } = useOperation();
  // It reads no pictures.
  const forWorker = queue.filter(({ images }) => !images.length);
  const { question, accepting, taskId: task, attempt, revision } = feed;
  const { isAnswered, noteAnswer } = useAnswered(question);
  const write = (id: string, text: string) => {
    const body = { id, text, attempt, revision, question: answeredWith(question) };
    return ask(actionRequests.write, { org: orgId, task, body });
  };

  const answer = (text: string) =>
    operate(async () => {
      await write(crypto.randomUUID(), text);
      noteAnswer();
    });
  const handOver = () =>
    operate(async () => {
      for (const message of forWorker) {
        const { id, text } = message;
        // The reply may end meanwhile, and the next one must not answer it as well.
        thread.removeQueued(id);
        await write(id, text).catch((refusal) => {
          composer.putBack([message]);
          throw refusal;
        });
      }
    });
  return (
    <Alert role="note" className="m-3">
      <AlertDescription className="flex flex-col items-start gap-2">
        <p>{t('chat.workerBeside')}</p>
        {question && (
          <WorkerQuestion
            question={question}
            isAnswered={isAnswered}
            canAnswer={accepting && !isBusy}
            onAnswer={answer}
          />
        )}
        {queue.length > 0 && <p>{t('chat.queuedForAi')}</p>}
        {/* What it reads while it asks about the work, it takes for the answer. */}
        {forWorker.length > 0 && question?.text === undefined && (
          <Button variant="outline" size="sm" disabled={isBusy || !accepting} onClick={handOver}>
            {t('chat.queuedToWorker')}
          </Button>
        )}
        <Failure text={failure} />
      </AlertDescription>
    </Alert>
  );
}
