import { ArrowUp } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { actionRequests, type TaskActivityFeed } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Alert, AlertDescription, IconButton } from '../kit/index.ts';
import { errorText, ownedCopy, t, useT } from '../language/index.ts';
import { SetAsideTexts } from '../set-aside/index.tsx';
import { useComposerSlot } from '../updates/index.ts';
import { ConversationActions, TaskDiscussion } from './conversation-context.ts';
import type { ChatPanelProps } from './index.tsx';
import { KeptConversation } from './kept-conversation.tsx';
import { MessageList } from './message-list/index.tsx';
import { ProblemReports } from './problem-reports/index.tsx';
import type { ReplyStatus, ThreadMessage } from './thread/messages.ts';
import { useStayAtEnd } from './use-stay-at-end.ts';

const POLL_EVERY = 2000;
const LONGEST_MESSAGE = 12_000;
const MOST_DRAFTS = 40;

/** Unsent words by person, workspace and Action: they outlive the change between worker and discussion. */
const taskDrafts = new Map<string, string>();

function keepDraft(key: string, text: string) {
  if (text) taskDrafts.set(key, text);
  else taskDrafts.delete(key);
  const [oldest] = taskDrafts.keys();
  if (taskDrafts.size > MOST_DRAFTS && oldest !== undefined) taskDrafts.delete(oldest);
}

/** The messages of an Action's conversation, for its thread. */
export const taskMessages = ({ messages }: Pick<TaskActivityFeed, 'messages'>): ThreadMessage[] =>
  messages.map(({ id, role, content, tool_activity, status, delivery, isOwn }) =>
    role === 'assistant'
      ? {
          role,
          id,
          text: inOwnLanguage(content),
          savedImages: [],
          activity: tool_activity ?? [],
          status: replyStatus(status),
        }
      : {
          role,
          id,
          text: content,
          images: [],
          savedImages: [],
          author: t(isOwn ? 'chat.ChatPanelYou' : 'chat.ChatPanelTeammate'),
          ...(delivery && { delivery }),
        },
  );

/** What the worker's computer says beside its AI it says in English, in paragraphs of whole sentences. */
const inOwnLanguage = (text: string) =>
  text
    .split('\n\n')
    .map((paragraph) => (paragraph.endsWith('.') ? ownedCopy(paragraph) : paragraph))
    .join('\n\n');

const replyStatus = (status: TaskActivityFeed['messages'][number]['status']): ReplyStatus => {
  if (status === 'streaming') return { kind: 'running' };
  return status === 'canceled' ? { kind: 'stopped' } : { kind: 'complete' };
};

type TaskConversationProps = ChatPanelProps & { taskId: string };

/** While a worker holds the Action, people watch it and write to it; else they discuss the Action with their AI. */
export function TaskConversation(props: TaskConversationProps) {
  const { orgId, taskId, initialDraft, composerDisabled = false } = props;
  const text = useT();
  const { feed, error, reload } = useFeed(orgId, taskId);
  const key = feed && `${feed.viewerId}:${orgId}:${taskId}`;
  const [draft, setDraft] = useState({ key: '', text: '' });
  const shown = draft.key === key ? draft.text : ((key && taskDrafts.get(key)) ?? '');
  const write = useCallback(
    (next: string) => {
      if (!key) return;
      keepDraft(key, next);
      setDraft({ key, text: next });
    },
    [key],
  );
  const history = useMemo(() => (feed ? taskMessages(feed) : []), [feed]);

  if (!feed)
    return (
      <p role="status" className="flex h-full items-center justify-center text-muted">
        {error ? errorText(error) : text('chat.ChatPanelLoadingTaskConversation')}
      </p>
    );
  return (
    <TaskDiscussion value={true}>
      <div className="flex h-full flex-col">
        {error && (
          <Alert className="m-3">
            <AlertDescription>
              {text('chat.ChatPanelLiveUpdatesPaused')} {errorText(error)}
            </AlertDescription>
          </Alert>
        )}
        <div className="min-h-0 flex-1">
          {feed.working || !feed.canSend ? (
            <LiveTaskConversation
              feed={feed}
              history={history}
              orgId={orgId}
              reload={reload}
              reportChatId={props.reportChatId}
              disabled={error !== '' || composerDisabled || !feed.canSend}
              draft={shown}
              setDraft={write}
            />
          ) : (
            <KeptConversation
              {...props}
              history={history}
              initialDraft={shown || initialDraft}
              onDraft={write}
            />
          )}
        </div>
      </div>
    </TaskDiscussion>
  );
}

function useFeed(org: string, task: string) {
  const [state, setState] = useState<{ feed?: TaskActivityFeed; error: string }>({ error: '' });
  const reading = useRef<Promise<void>>(undefined);
  const read = useCallback(async () => {
    reading.current ??= ask(actionRequests.activity, { org, task })
      .then(
        (feed) => setState({ feed, error: '' }),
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
  draft: string;
  setDraft: (text: string) => void;
};

/** What the worker does, and words for it. */
function LiveTaskConversation(props: LiveTaskConversationProps) {
  const { feed, history, orgId, reload, reportChatId, disabled, draft, setDraft } = props;
  const t = useT();
  const viewport = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const { goToEnd } = useStayAtEnd(viewport, content);
  useComposerSlot();
  const [isSending, setSending] = useState(false);
  const [error, setError] = useState('');
  const pending = useRef<{ id: string; text: string; attempt: string; revision: number }>(
    undefined,
  );
  const accepts = !disabled && feed.accepting && !isSending;

  async function send(answer?: string) {
    const text = (answer ?? draft).trim();
    if (!accepts || !text) return;
    const { attempt, revision } = feed;
    // The same words again are the same message.
    if (pending.current?.text !== text || pending.current.attempt !== attempt)
      pending.current = { id: crypto.randomUUID(), text, attempt, revision };
    setSending(true);
    setError('');
    try {
      await ask(actionRequests.write, { org: orgId, task: feed.taskId, body: pending.current });
      pending.current = undefined;
      if (answer === undefined) setDraft('');
      await reload();
      goToEnd();
    } catch (failure) {
      setError((failure as Error).message);
    } finally {
      setSending(false);
    }
  }

  const actions = { canSend: accepts, isRunning: feed.running, send };
  const note = !feed.canSend
    ? 'chat.ChatPanelReadOnlyConversation'
    : feed.accepting
      ? 'chat.ChatPanelSentMessagesWaitForTheNext'
      : feed.running
        ? 'chat.ChatPanelThisWorkerIsNotAcceptingMessages'
        : 'chat.ChatPanelWaitingForTheAssignedWorker2';
  return (
    <div className="conversation">
      <p role="status" className="border-line border-b px-4 py-2 text-muted text-small">
        {t(stage(feed))}
        {feed.working && t('common.liveConversation')}
      </p>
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
              disabled={disabled || isSending}
              value={draft}
              onChange={(event) => setDraft(event.target.value)}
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
                disabled={!accepts || !draft.trim()}
              >
                <ArrowUp />
              </IconButton>
            </div>
          </form>
          {error && (
            <p role="alert" className="text-danger text-small">
              {errorText(error)}
            </p>
          )}
        </div>
      </div>
    </div>
  );
}

function stage({ working, running, phase }: TaskActivityFeed) {
  if (!working) return 'chat.ChatPanelTaskConversation';
  if (!running) return 'chat.ChatPanelWaitingForTheAssignedWorker';
  if (phase === 'qa') return 'chat.ChatPanelVerifyingTheResult';
  return phase === 'prepare'
    ? 'chat.ChatPanelPreparingSourceChanges'
    : 'chat.ChatPanelWorkingOnThisTask';
}
