import { ChevronDown, ChevronRight } from 'lucide-react';
import { useId } from 'react';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import { EmbeddedConversation } from './onboarding-conversation.tsx';
import type { SetupChat } from './setup-chats.ts';

interface SetupChatsPanelProps {
  chats: readonly SetupChat[];
  selected: string | undefined;
  onSelect: (chatId: string) => void;
}

/** The conversations of the setup's steps, one of them open. */
export function SetupChatsPanel({ chats, selected, onSelect }: SetupChatsPanelProps) {
  const t = useT();
  const { data } = useWorkspace();
  const own = useId();
  if (!chats.length) return <p className="p-4 text-muted">{t('onboarding.SetupChatsEmpty')}</p>;
  return (
    <ul aria-label={t('onboarding.SetupChatsList')} className="flex h-full flex-col">
      {chats.map(({ step, chatId }) => {
        const isOpen = chatId === selected;
        const label = t(`onboarding.${step}_label`);
        const title = data.chats.find(({ id }) => id === chatId)?.title;
        const Icon = isOpen ? ChevronDown : ChevronRight;
        return (
          <li key={chatId} className={isOpen ? 'flex min-h-0 flex-1 flex-col' : ''}>
            <button
              type="button"
              id={`${own}${chatId}`}
              aria-expanded={isOpen}
              title={title === label ? undefined : title}
              className="flex h-9 w-full items-center gap-2 px-4 text-strong hover:bg-hover"
              onClick={() => isOpen || onSelect(chatId)}
            >
              <Icon className="size-4 text-muted" />
              {label}
            </button>
            <section
              aria-labelledby={`${own}${chatId}`}
              hidden={!isOpen}
              className="min-h-0 flex-1"
            >
              {isOpen && <EmbeddedConversation key={chatId} chatId={chatId} fills />}
            </section>
          </li>
        );
      })}
    </ul>
  );
}
