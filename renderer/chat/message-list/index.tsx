import type { RefObject } from 'react';
import { Contained } from '../../kit/index.ts';
import { AssistantMessageView } from '../messages/assistant-message.tsx';
import { UserMessageView } from '../messages/user-message.tsx';
import { savedIdOf, type ThreadMessage } from '../thread/messages.ts';
import { joinedSpans } from './spans.ts';
import { GAP, useDrawnMessages } from './use-drawn-messages.ts';

export { MessageJump } from './message-jump.tsx';

/** Drawn on both sides of a message that is to be shown, until it is in view. */
const AROUND = 4;

type MessageListProps = {
  messages: readonly ThreadMessage[];
  viewport: RefObject<HTMLElement | null>;
  /** A message that is drawn wherever it stands. */
  targetId?: string;
};

/** The messages in order. Of a long conversation only those near the view are drawn. */
export function MessageList({ messages, viewport, targetId }: MessageListProps) {
  const { list, spans, roomOf } = useDrawnMessages(messages, viewport);
  const count = messages.length;
  const target = messages.findIndex((message) => savedIdOf(message) === targetId);
  const drawn = joinedSpans(
    [
      ...spans,
      ...(target < 0 ? [] : [{ first: target - AROUND, end: target + AROUND + 1 }]),
      // A screen reader tells how the last reply ends, wherever the person reads.
      { first: count - 2, end: count },
    ],
    count,
  );
  return (
    <div ref={list} className="message-list" style={{ gap: GAP }}>
      {drawn.flatMap(({ first, end }, index) => {
        const room = { first: drawn[index - 1]?.end ?? 0, end: first };
        return [
          room.first < room.end && (
            <div
              key={`before ${messages[first]?.id}`}
              className="message-room"
              style={{ height: roomOf(room) }}
            />
          ),
          ...messages
            .slice(first, end)
            .map((message, offset) => (
              <Contained key={message.id}>
                {message.role === 'user' ? (
                  <UserMessageView message={message} />
                ) : (
                  <AssistantMessageView
                    message={message}
                    isLast={first + offset === count - 1}
                    reply={nextReply(messages, first + offset)}
                  />
                )}
              </Contained>
            )),
        ];
      })}
    </div>
  );
}

function nextReply(messages: readonly ThreadMessage[], index: number) {
  const message = messages[index];
  // Only a question needs to know; the other messages must not change when somebody writes.
  if (message?.role !== 'assistant' || !message.activity.some(({ question }) => question))
    return undefined;
  return messages
    .slice(index + 1)
    .find(({ role }) => role === 'user')
    ?.text.trim();
}
