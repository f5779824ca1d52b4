/*
 * Shows one reply of the AI: its activity, text, images, question, notices, failure and the
 * documents it wrote. The view first derives its values from the message, taking the cut marker
 * off the text and finding the ending, the question and the awaited command in the activity. It
 * then draws a block for those that apply, and the actions below once the reply has stopped
 * running. Continue work sends its instruction through ConversationActions, which the surrounding
 * conversation provides.
 */
import { memo, useContext, useState } from 'react';
import { type HandedOnFrom, REPLY_CUT } from '../../../shared/cloud/index.ts';
import { Alert, AlertDescription, Button, CopyButton, Failure } from '../../kit/index.ts';
import { errorText, ownedCopy, useT } from '../../language/index.ts';
import logo from '../../logo.svg';
import { MarkdownText } from '../../markdown/index.tsx';
import { ChatActivity } from '../activity/chat-activity.tsx';
import {
  type ActivityStatus,
  awaitedCommand,
  endingOf,
  replyQuestion,
} from '../activity/summary.ts';
import { ConversationActions, TaskDiscussion } from '../conversation-context.ts';
import { taskDiscussionProse } from '../task-proposal.ts';
import { type AssistantMessage, type ReplyStatus, savedIdOf } from '../thread/messages.ts';
import { ConnectAi } from './connect-ai.tsx';
import { MessageImages } from './message-images.tsx';
import { QuestionCard } from './question-card.tsx';
import { WrittenDocuments } from './written-documents.tsx';

type AssistantMessageViewProps = {
  message: AssistantMessage;
  isLast: boolean;
  /** The text of the person's next message. */
  reply: string | undefined;
};

/**
 * The Record type makes the compiler ask for an entry here when a kind of reply status is added.
 */
const activityStatus: Record<ReplyStatus['kind'], ActivityStatus> = {
  running: 'working',
  complete: 'completed',
  stopped: 'stopped',
  failed: 'failed',
};

/**
 * With memo, a reply is drawn again when its message, isLast or reply changes, or a context it
 * reads. A long conversation thus doesn't redraw its older replies while the last one grows, as
 * long as their message objects stay the same.
 */
export const AssistantMessageView = memo(
  ({ message, isLast, reply }: AssistantMessageViewProps) => {
    const t = useT();
    const { status, activity, warning, handedOnFrom } = message;
    const isCut = message.text.endsWith(REPLY_CUT);
    // The marker is replaced by a notice of its own further down. A text of 'Done.', a blank line
    // and the marker becomes 'Done.', which is also what the copy button gets.
    const written = isCut ? message.text.slice(0, -REPLY_CUT.length).trimEnd() : message.text;
    const ending = endingOf(activity);
    // Runs after the marker is off, so the task discussion filter sees just the words of the
    // reply.
    const said = useContext(TaskDiscussion) ? taskDiscussionProse(written) : written;
    // A reply without words says why it ended, which stands below in the person's language.
    const text = said === ending ? '' : said;
    const question = replyQuestion(activity);
    const isRunning = status.kind === 'running';
    const command = isRunning && awaitedCommand(activity);
    // The error of the status comes first, and the ending from the activity stands in when there
    // is none. For any other kind this is false and no failure text is passed on.
    const failure = status.kind === 'failed' && (status.error ?? ending);
    // A finished reply with no steps and no start time has nothing to tell, so the activity is
    // left out; one that runs, stopped or failed shows it even when empty.
    const showsActivity =
      status.kind !== 'complete' || activity.length > 0 || message.startedAt !== undefined;
    return (
      <article className="assistant-message" data-message={savedIdOf(message)} tabIndex={-1}>
        <h2 className="message-author">
          <img src={logo} alt="" />
          Trellane
        </h2>
        {showsActivity && (
          <ChatActivity
            key={message.id}
            status={activityStatus[status.kind]}
            startedAt={message.startedAt}
            endedAt={message.endedAt}
            steps={activity}
            usage={message.usage}
          />
        )}
        {handedOnFrom && (
          <Alert role="note">
            <AlertDescription>{sourceOf(handedOnFrom)}</AlertDescription>
          </Alert>
        )}
        {text && <MarkdownText text={text} />}
        <MessageImages images={[]} savedImages={message.savedImages} />
        {question && <QuestionCard question={question} reply={reply} />}
        {command && (
          <Alert role="note">
            <AlertDescription>{t('chat.ActivityCommandStillRuns', { command })}</AlertDescription>
          </Alert>
        )}
        {isCut && (
          <Alert role="note">
            <AlertDescription>{ownedCopy(REPLY_CUT)}</AlertDescription>
          </Alert>
        )}
        {message.keptMessageId && (
          <Alert role="note">
            <AlertDescription>{t('chat.replyKept')}</AlertDescription>
          </Alert>
        )}
        {warning && (
          <Alert role="note">
            <AlertDescription>{errorText(warning)}</AlertDescription>
          </Alert>
        )}
        <Failure text={failure}>{isLast && failure && <ConnectAi failure={failure} />}</Failure>
        {status.kind === 'stopped' && ending && <p className="text-muted">{ownedCopy(ending)}</p>}
        <WrittenDocuments steps={activity} />
        {!isRunning && (
          <div className="message-actions">
            {isLast && !question && !handedOnFrom && <ContinueWork />}
            {text && <CopyButton label={t('chat.ChatPanelCopyResponse')} text={text} />}
          </div>
        )}
      </article>
    );

    // Without a title the general sentence is used, even if a website is known. 'Lunch' with
    // 'Harbor Bakery' names both; 'Lunch' alone names just the conversation.
    function sourceOf({ title, website }: HandedOnFrom) {
      if (!title) return t('chat.handedOn');
      return website
        ? t('chat.handedOnFromWebsite', { title, website })
        : t('chat.handedOnFrom', { title });
    }
  },
);

function ContinueWork() {
  const t = useT();
  const { canSend, isRunning, send } = useContext(ConversationActions);
  // An Action goes on by the button of its page, which has its worker do it.
  const isOfAction = useContext(TaskDiscussion);
  // Bars a second press in the time before the context reports that a reply is running.
  const [isPressed, setPressed] = useState(false);
  // Has to stay below the hooks, which React needs in the same order at each drawing. isRunning is
  // that of the conversation, not of this message.
  if (isRunning || isOfAction) return null;
  return (
    <Button
      variant="ghost"
      size="sm"
      disabled={!canSend || isPressed}
      onClick={() => {
        setPressed(true);
        send(t('chat.ContinueWorkInstruction'));
      }}
    >
      {t('chat.ContinueWork')}
    </Button>
  );
}
