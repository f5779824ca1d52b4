/*
 * Draws the end of a conversation and lengthens it upwards on demand. MessageList keeps a count of
 * drawn messages, raises it as far as a search target needs, and slices the array accordingly.
 * While something is left out, Earlier stands on top and raises the count as the person scrolls
 * near it. With a target, MessageJump looks for its element in the viewport after drawing, scrolls
 * to it and reports that through onJump.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useT } from '../language/index.ts';
import type { MessageTarget } from './index.tsx';
import { AssistantMessageView } from './messages/assistant-message.tsx';
import { UserMessageView } from './messages/user-message.tsx';
import type { ThreadMessage } from './thread/messages.ts';

/** Enough to fill the view; a long conversation is drawn further as the person scrolls up. */
const FIRST_DRAWN = 24;
const DRAWN_MORE = 48;

type MessageListProps = {
  messages: readonly ThreadMessage[];
  viewport: RefObject<HTMLElement | null>;
  target: MessageTarget | undefined;
  /** The target has been brought into view. */
  onJump: () => void;
};

export function MessageList({ messages, viewport, target, onJump }: MessageListProps) {
  const [count, setCount] = useState(FIRST_DRAWN);
  const targetIndex = messages.findIndex((message) => savedIdOf(message) === target?.messageId);
  // Counted from the end, with three messages kept above the target: of 100 messages with the
  // target at index 40, 63 are needed, so drawing starts at index 37.
  const needed = targetIndex < 0 ? count : Math.max(count, messages.length - targetIndex + 3);
  // A conversation shorter than the count has to start at 0, because first + offset serves as an
  // index into the messages below.
  const first = Math.max(0, messages.length - needed);
  return (
    <>
      {first > 0 && <Earlier viewport={viewport} onSeen={() => setCount(needed + DRAWN_MORE)} />}
      {messages
        .slice(first)
        .map((message, offset) =>
          message.role === 'user' ? (
            <UserMessageView key={message.id} message={message} />
          ) : (
            <AssistantMessageView
              key={message.id}
              message={message}
              isLast={first + offset === messages.length - 1}
              reply={nextReply(messages, first + offset)}
            />
          ),
        )}
      {target && <MessageJump {...{ target, viewport, messages, onJump }} />}
    </>
  );
}

const savedIdOf = (message: ThreadMessage) =>
  message.role === 'assistant' ? (message.savedMessageId ?? message.id) : message.id;

function nextReply(messages: readonly ThreadMessage[], index: number) {
  const message = messages[index];
  // Only a question needs to know; the other messages must not change when somebody writes.
  if (message?.role !== 'assistant' || !message.activity.some(({ question }) => question))
    return undefined;
  // A next message of spaces alone gives an empty string, not undefined, so the question card
  // still counts as answered.
  return messages
    .slice(index + 1)
    .find(({ role }) => role === 'user')
    ?.text.trim();
}

type EarlierProps = { viewport: RefObject<HTMLElement | null>; onSeen: () => void };

/** Stands where earlier messages begin, and asks for them before it comes into view. */
function Earlier({ viewport, onSeen }: EarlierProps) {
  const mark = useRef<HTMLDivElement>(null);
  // MessageList passes a new closure at each drawing. Through the ref the observer calls the
  // latest one, with the current count, and needn't be built again.
  const latest = useRef(onSeen);
  useLayoutEffect(() => {
    latest.current = onSeen;
  });
  useEffect(() => {
    if (!mark.current) return;
    const observer = new IntersectionObserver(
      ([entry]) => entry?.isIntersecting && latest.current(),
      { root: viewport.current, rootMargin: '1200px 0px 0px' },
    );
    observer.observe(mark.current);
    return () => observer.disconnect();
  }, [viewport]);
  return <div ref={mark} className="h-px shrink-0" />;
}

type MessageJumpProps = MessageListProps & { target: MessageTarget };

function MessageJump({ target, viewport, messages, onJump }: MessageJumpProps) {
  const t = useT();
  const delivered = useRef(0);
  const marked = useRef<HTMLElement>(null);
  const [isFound, setFound] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the message may be drawn only later
  useEffect(() => {
    // The effect runs again whenever the messages change; the nonce keeps it from pulling the
    // person back to a target that was already reached.
    if (delivered.current === target.nonce) return;
    setFound(false);
    marked.current?.removeAttribute('data-match');
    const element = viewport.current?.querySelector<HTMLElement>(
      `[data-message="${CSS.escape(target.messageId)}"]`,
    );
    // The nonce isn't recorded yet, so a later change of the messages tries again.
    if (!element) return;
    element.scrollIntoView({ block: 'center', behavior: 'instant' });
    onJump();
    // The article can take focus through its tabIndex of -1; preventScroll keeps it centred.
    element.focus({ preventScroll: true });
    element.setAttribute('data-match', '');
    marked.current = element;
    delivered.current = target.nonce;
    setFound(true);
  }, [target, viewport, messages, onJump]);
  // React doesn't know this attribute, and the marked message can outlive the jump, so it has to
  // be taken off by hand.
  useEffect(() => () => marked.current?.removeAttribute('data-match'), []);

  return (
    <p role="status" className="sr-only">
      {t(isFound ? 'common.matchingMessage' : 'common.savedMessageUnavailable')}
    </p>
  );
}
