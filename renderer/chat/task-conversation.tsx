import { ArrowUp } from 'lucide-react';
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import {
  actionRequests,
  type InputOf,
  type TaskActivityFeed,
  WAITING_FOR_ANSWER,
} from '../../shared/cloud/index.ts';
import { ask, tellActionsChanged, tellChanged, transientApiError } from '../cloud/index.ts';
import { Button, Failure, formatDateTime, IconButton, Loading } from '../kit/index.ts';
import { errorText, ownedCopy, t, useT } from '../language/index.ts';
import { SetAsideTexts } from '../set-aside/index.tsx';
import { useComposerSlot } from '../updates/index.ts';
import { type Draft, useDraft, useOperation } from '../window/index.ts';
import { behind } from './composer/composer.ts';
import { ConversationActions, TaskDiscussion } from './conversation-context.ts';
import { EditsOnTheirWay } from './edits-on-their-way.tsx';
import type { ChatPanelProps } from './index.tsx';
import { KeptConversation } from './kept-conversation.tsx';
import { useBusyConversation } from './kept-conversations.tsx';
import { MessageList } from './message-list/index.tsx';
import { ProblemReports } from './problem-reports/index.tsx';
import { savedImagesOf, statuses } from './saved-thread.ts';
import type { ThreadMessage } from './thread/messages.ts';
import { useStayAtEnd } from './use-stay-at-end.ts';
import { WorkerBeside } from './worker-beside.tsx';
import { answeredWith, useAnswered, WorkerQuestion } from './worker-question.tsx';

const POLL_EVERY = 2000;
const LONGEST_MESSAGE = 12_000;

/** Unsent words for an Action: they outlive the change between worker and discussion. */
type Words = {
  text: string;
  /** The message that the worker was given last: it may arrive when the view that has sent it is gone. */
  sent?: InputOf<typeof actionRequests.write>['body'] | undefined;
  /** What the field of the discussion holds of them: the person may have gone on in the worker's. */
  discussed?: string | undefined;
};

/** What is left in the field of words that have arrived. */
const afterArrival = ({ text, sent }: Words): Partial<Words> =>
  sent
    ? { text: text.trim() === sent.text ? '' : (behind(sent.text, text) ?? text), sent: undefined }
    : {};

/** The messages of an Action's conversation, for its thread. */
export const taskMessages = (
  orgId: string,
  { messages, chatId = '', question }: Pick<TaskActivityFeed, 'messages' | 'chatId' | 'question'>,
): ThreadMessage[] =>
  messages.map(({ id, role, content, images, tool_activity, status, delivery, isOwn }) => {
    const savedImages = savedImagesOf({ org: orgId, chat: chatId, message: id }, images);
    return role === 'assistant'
      ? {
          role,
          id,
          // What it waits for, and whose answer, stands below.
          text: question && content === WAITING_FOR_ANSWER ? '' : inOwnLanguage(content),
          savedImages,
          activity: tool_activity ?? [],
          status: status === 'streaming' ? { kind: 'running' } : statuses[status],
        }
      : {
          role,
          id,
          text: content,
          images: [],
          savedImages,
          author: t(isOwn ? 'chat.ChatPanelYou' : 'chat.ChatPanelTeammate'),
          ...(delivery && { delivery }),
        };
  });

/** What the worker's computer says beside its AI it says in English, in paragraphs of whole sentences. */
const inOwnLanguage = (text: string) =>
  text
    .split('\n\n')
    .map((paragraph) => (paragraph.endsWith('.') ? ownedCopy(paragraph) : paragraph))
    .join('\n\n');

type TaskConversationProps = ChatPanelProps & { taskId: string };

/**
 * While a worker holds the Action, people watch it and write to it; else they discuss the Action with their AI. Who does
 * that when a worker begins keeps the reply in sight, and what waits for its end.
 */
export function TaskConversation(props: TaskConversationProps) {
  const { orgId, taskId, initialDraft, composerDisabled } = props;
  const text = useT();
  const { feed, error, reload } = useFeed(orgId, taskId);
  const words = useDraft<Words>(`worker:${orgId}:${taskId}`, () => ({ text: '' }));
  const history = useMemo(() => (feed ? taskMessages(orgId, feed) : []), [orgId, feed]);
  const chatId = props.chat?.id ?? feed?.chatId;
  const talk = useBusyConversation(orgId, chatId);
  const isTalking = useRunningReply(orgId, chatId, { isJoined: talk !== undefined, feed });
  const isLive = feed !== undefined && !isTalking && (feed.working || !feed.canSend);
  const place = useFieldFocus(isLive);
  const sentId = words.fields.sent?.id;
  const hasArrived = sentId !== undefined && feed?.messages.some(({ id }) => id === sentId);
  const noteArrival = useEffectEvent(() => words.edit(afterArrival));
  useEffect(() => {
    if (hasArrived) noteArrival();
  }, [hasArrived]);

  if (!feed)
    return (
      <div className="flex h-full items-center justify-center p-6">
        {error ? (
          <Failure text={error} retry={reload} />
        ) : (
          <Loading>{text('chat.ChatPanelLoadingTaskConversation')}</Loading>
        )}
      </div>
    );
  return (
    <TaskDiscussion value={true}>
      <div ref={place} tabIndex={-1} className="flex h-full flex-col outline-none">
        {error && (
          <Failure
            text={`${text('chat.ChatPanelLiveUpdatesPaused')} ${errorText(error)}`}
            retry={reload}
            className="m-3"
          />
        )}
        {talk && feed.working && <WorkerBeside orgId={orgId} feed={feed} conversation={talk} />}
        <div className="min-h-0 flex-1">
          {isLive ? (
            <LiveTaskConversation
              feed={feed}
              history={history}
              orgId={orgId}
              reload={reload}
              reportChatId={props.reportChatId}
              disabled={error !== '' || Boolean(composerDisabled) || !feed.canSend}
              words={words.fields}
              onWords={words.edit}
            />
          ) : (
            <KeptConversation
              {...props}
              history={history}
              initialDraft={initialDraft}
              workerDraft={words.fields}
              onDraft={(next) => words.edit({ text: next, discussed: next })}
            />
          )}
        </div>
      </div>
    </TaskDiscussion>
  );
}

/** Whether a reply runs in the conversation, also one that a reloaded window has yet to join. */
function useRunningReply(
  orgId: string,
  chatId: string | undefined,
  { isJoined, feed }: { isJoined: boolean; feed: TaskActivityFeed | undefined },
): boolean {
  const [runs, setRuns] = useState<boolean>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each look at the worker is one at the reply, too
  useEffect(() => {
    if (!chatId || isJoined || runs === false) return;
    let isWanted = true;
    const found = (live: unknown) => isWanted && setRuns(Boolean(live));
    window.trellane?.runAttach({ orgId, chatId }).then(found, () => {});
    return () => {
      isWanted = false;
    };
  }, [orgId, chatId, isJoined, runs, feed]);
  return isJoined || runs === true;
}

/** Whoever writes goes on in the field that takes the place of theirs, when a worker begins or has ended. */
function useFieldFocus(isLive: boolean) {
  const place = useRef<HTMLDivElement>(null);
  const isWriting = useRef(false);
  useEffect(() => {
    const look = () => {
      const focused = document.activeElement;
      // A field that is taken away leaves the focus to the page.
      if (focused !== document.body)
        isWriting.current =
          focused instanceof HTMLTextAreaElement && !!place.current?.contains(focused);
    };
    document.addEventListener('focusin', look);
    return () => document.removeEventListener('focusin', look);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another field stands there
  useLayoutEffect(() => {
    if (isWriting.current && document.activeElement === document.body) place.current?.focus();
  }, [isLive]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another field stands there
  useEffect(() => {
    if (document.activeElement !== place.current) return;
    const field = place.current?.querySelector('textarea');
    field?.focus();
    field?.setSelectionRange(field.value.length, field.value.length);
  }, [isLive]);
  return place;
}

function useFeed(org: string, task: string) {
  const [state, setState] = useState<{ feed?: TaskActivityFeed; error: string }>({ error: '' });
  const reading = useRef<Promise<void>>(undefined);
  const known = useRef<TaskActivityFeed>(undefined);
  const read = useCallback(async () => {
    reading.current ??= ask(actionRequests.activity, { org, task })
      .then(
        (feed) => {
          setState({ feed, error: '' });
          // A worker has begun or ended: what stands around the conversation says so, too.
          if (known.current && known.current.working !== feed.working)
            tellChanged(actionRequests.read, { org, task });
          known.current = feed;
        },
        (failure: Error) => setState((last) => ({ ...last, error: failure.message })),
      )
      .finally(() => {
        reading.current = undefined;
      });
    return reading.current;
  }, [org, task]);
  useEffect(() => {
    read();
    const timer = setInterval(read, POLL_EVERY);
    return () => clearInterval(timer);
  }, [read]);
  return { ...state, reload: read };
}

type LiveTaskConversationProps = {
  feed: TaskActivityFeed;
  history: readonly ThreadMessage[];
  orgId: string;
  reload: () => Promise<void>;
  reportChatId: string | undefined;
  disabled: boolean;
  words: Words;
  onWords: Draft<Words>['edit'];
};

/** What the worker does, and words for it. */
function LiveTaskConversation(props: LiveTaskConversationProps) {
  const { feed, history, orgId, reload, reportChatId, disabled, words, onWords } = props;
  const t = useT();
  const viewport = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const { goToEnd } = useStayAtEnd(viewport, content);
  useComposerSlot();
  const sending = useOperation();
  const stopping = useOperation();
  /** The attempt that was stopped here. The service may hear of it later. */
  const [stopped, setStopped] = useState<string>();
  const isStopping = stopping.isBusy || (feed.running && stopped === feed.attempt);
  const { isAnswered, noteAnswer } = useAnswered(feed.question);
  const accepts = !disabled && feed.accepting && !sending.isBusy;

  async function send(answer?: string) {
    const text = (answer ?? words.text).trim();
    if (!accepts || !text) return;
    const { attempt, revision } = feed;
    const question = answeredWith(feed.question);
    const { sent } = words;
    // The same words again are the same message.
    const isSame = sent?.text === text && sent.attempt === attempt && sent.question === question;
    const body = isSame ? sent : { id: crypto.randomUUID(), text, attempt, revision, question };
    onWords({ sent: body });
    stopping.setFailure('');
    await sending.operate(async () => {
      await ask(actionRequests.write, { org: orgId, task: feed.taskId, body });
      onWords(afterArrival);
      noteAnswer();
    });
    await reload();
    goToEnd();
  }

  const stop = () => {
    sending.setFailure('');
    return stopping.operate(async () => {
      const { taskId: task, revision, attempt } = feed;
      const stopHere = async () => {
        const isHere = await window.trellane?.stopTask(task);
        if (isHere) setStopped(attempt);
        return isHere;
      };
      const isStopped =
        (await stopHere()) ||
        // Between two phases nobody works on it.
        (await ask(actionRequests.decide, {
          org: orgId,
          task,
          body: { action: 'backlog', revision },
        }).then(
          () => true,
          (reason) => {
            if (transientApiError(reason)) throw reason;
            return false;
          },
        )) ||
        // This computer may have been about to take up the next one.
        (await stopHere());
      tellActionsChanged(orgId);
      await reload();
      if (!isStopped && feed.computer) throw new Error(workingElsewhere(feed.computer));
    });
  };

  const actions = { canSend: accepts, isRunning: feed.running, send };
  const note = !feed.canSend
    ? 'chat.ChatPanelReadOnlyConversation'
    : feed.accepting
      ? feed.question?.text === undefined
        ? 'chat.ChatPanelSentMessagesWaitForTheNext'
        : 'chat.workerAnswerHere'
      : feed.running
        ? 'chat.ChatPanelThisWorkerIsNotAcceptingMessages'
        : 'chat.ChatPanelWaitingForTheAssignedWorker2';
  return (
    <div className="conversation">
      <div className="flex items-center justify-between gap-2 border-line border-b px-4 py-2 text-muted text-small">
        <p role="status">
          {t(isStopping ? 'chat.ChatPanelStopping' : stage(feed))}
          {feed.working && t('common.liveConversation')}
        </p>
        {feed.computer?.isOwn === false ? (
          <p>{workingElsewhere(feed.computer)}</p>
        ) : (
          feed.working &&
          window.trellane && (
            <Button variant="outline" size="sm" disabled={isStopping} onClick={stop}>
              {t('chat.taskStop')}
            </Button>
          )
        )}
      </div>
      <div className="conversation-body">
        <div ref={viewport} className="conversation-messages">
          <div ref={content} className="conversation-column">
            {!history.length && (
              <p className="m-auto text-balance text-center text-muted">
                {t(
                  feed.working
                    ? 'chat.ChatPanelWaitingForThisWorkerToPublish'
                    : 'chat.ChatPanelNoMessagesYet',
                )}
              </p>
            )}
            <ConversationActions value={actions}>
              <MessageList messages={history} viewport={viewport} />
            </ConversationActions>
            {feed.question && (
              <WorkerQuestion
                question={feed.question}
                isAnswered={isAnswered}
                canAnswer={accepts}
                onAnswer={send}
              />
            )}
            <EditsOnTheirWay orgId={orgId} chatId={feed.chatId} />
            <SetAsideTexts chatId={reportChatId} />
            <ProblemReports chatId={reportChatId} busy={feed.running} />
          </div>
        </div>
      </div>
      <div className="conversation-foot">
        <div className="conversation-column">
          <form
            className="composer"
            onSubmit={(event) => {
              event.preventDefault();
              send();
            }}
          >
            <textarea
              rows={2}
              maxLength={LONGEST_MESSAGE}
              aria-label={t('chat.ChatPanelMessageTheTaskWorker')}
              placeholder={t('chat.ChatPanelAddInformationOrInstructions')}
              disabled={disabled}
              readOnly={sending.isBusy}
              value={words.text}
              onChange={(event) => onWords({ text: event.target.value })}
              onKeyDown={(event) => {
                if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing)
                  return;
                event.preventDefault();
                if (!event.repeat) send();
              }}
            />
            <div className="composer-tools">
              <span className="flex-1 text-faint text-small">{t(note)}</span>
              <IconButton
                type="submit"
                variant="default"
                label={t('chat.ChatPanelSendToTaskWorker')}
                data-ui-action="send-task-message"
                disabled={!accepts || !words.text.trim()}
              >
                <ArrowUp />
              </IconButton>
            </div>
          </form>
          <Failure text={sending.failure || stopping.failure} />
        </div>
      </div>
    </div>
  );
}

/** Whose computer can stop it, and whether that is there. */
const workingElsewhere = ({
  isOwn,
  name: computer,
  person,
  silentSince,
}: NonNullable<TaskActivityFeed['computer']>) =>
  [
    t(isOwn ? 'chat.taskElsewhereOwn' : 'chat.taskElsewhere', { computer, person }),
    silentSince && t('chat.taskElsewhereSilent', { time: formatDateTime(silentSince) }),
  ]
    .filter(Boolean)
    .join(' ');

function stage({ working, running, phase }: TaskActivityFeed) {
  if (!working) return 'chat.ChatPanelTaskConversation';
  if (!running) return 'chat.ChatPanelWaitingForTheAssignedWorker';
  if (phase === 'qa') return 'chat.ChatPanelVerifyingTheResult';
  return phase === 'prepare'
    ? 'chat.ChatPanelPreparingSourceChanges'
    : 'chat.ChatPanelWorkingOnThisTask';
}
