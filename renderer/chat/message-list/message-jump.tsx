import { type RefObject, useLayoutEffect, useRef } from 'react';
import { useT } from '../../language/index.ts';
import type { MessageTarget } from '../index.tsx';
import { savedIdOf, type ThreadMessage } from '../thread/messages.ts';

type MessageJumpProps = {
  target: MessageTarget;
  messages: readonly ThreadMessage[];
  viewport: RefObject<HTMLElement | null>;
  /** The message has been brought into view. */
  onJump: () => void;
};

/** Brings a message that was searched for into view, and marks it until the person goes on. */
export function MessageJump({ target, messages, viewport, onJump }: MessageJumpProps) {
  const t = useT();
  const delivered = useRef<MessageTarget>(undefined);
  const isThere = messages.some((message) => savedIdOf(message) === target.messageId);

  // Before anything is painted: the end of the conversation would flash up.
  useLayoutEffect(() => {
    if (!isThere || delivered.current === target) return;
    const element = viewport.current?.querySelector<HTMLElement>(
      `[data-message="${CSS.escape(target.messageId)}"]`,
    );
    if (!element) return;
    delivered.current = target;
    element.scrollIntoView({ block: 'center', behavior: 'instant' });
    onJump();
    element.focus({ preventScroll: true });
    element.setAttribute('data-match', '');
    const unmark = () => {
      element.removeAttribute('data-match');
      removeEventListener('pointerdown', unmark, true);
      removeEventListener('keydown', unmark, true);
      target.onLeft();
    };
    addEventListener('pointerdown', unmark, true);
    addEventListener('keydown', unmark, true);
  }, [isThere, target, viewport, onJump]);

  return (
    <p role="status" className="sr-only">
      {t(isThere ? 'common.matchingMessage' : 'common.savedMessageUnavailable')}
    </p>
  );
}
