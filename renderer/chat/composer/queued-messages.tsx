import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { IconButton } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import type { UserMessage } from '../thread/messages.ts';

type QueuedMessagesProps = { queue: readonly UserMessage[]; onRemove: (id: string) => void };

/** What the person has written while the AI was still working; it is sent in this order. */
export function QueuedMessages({ queue, onRemove }: QueuedMessagesProps) {
  const t = useT();
  const list = useRef<HTMLOListElement>(null);
  const count = queue.length;
  const known = useRef(count);
  useEffect(() => {
    if (count > known.current) list.current?.scrollTo({ top: list.current.scrollHeight });
    known.current = count;
  }, [count]);
  if (count === 0) return null;
  return (
    <ol ref={list} className="queued-messages" aria-label={t('chat.ChatPanelQueuedMessages')}>
      {queue.map(({ id, text, images }, index) => (
        <li key={id}>
          <span className="shrink-0 text-muted">
            {t('chat.ChatPanelQueued')} {index + 1}
          </span>
          <span className="min-w-0 flex-1 truncate">{text}</span>
          {images.length > 0 && (
            <span className="shrink-0 text-muted">{t('chat.ChatPanelWithImages')}</span>
          )}
          <IconButton
            label={t('chat.ChatPanelRemove')}
            aria-label={t('chat.ChatPanelRemoveQueuedMessage')}
            size="icon-sm"
            onClick={() => onRemove(id)}
          >
            <X />
          </IconButton>
        </li>
      ))}
    </ol>
  );
}
