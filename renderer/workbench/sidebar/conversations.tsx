import { Ellipsis, MessageCircle, SquareTerminal } from 'lucide-react';
import type { Chat } from '../../../shared/cloud/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
} from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { GENERAL, type WorkbenchTab } from '../layout/index.ts';
import { RowButton } from '../row-button.tsx';
import { ListHeading } from './list-heading.tsx';
import { RowWindow } from './row-window.tsx';

type ConversationsProps = {
  selectedSite: string;
  terminals: readonly WorkbenchTab[];
  chats: readonly Chat[];
  /** The conversation or terminal on screen; none while another page is shown. */
  activeChatId: string | undefined;
  activeTerminalId: string | undefined;
  onTerminal: (tab: WorkbenchTab) => void;
  onChat: (chat: Chat) => void;
  onRename: (chat: Chat) => void;
};

/** What has been talked about in the selected website: terminals first, then conversations. */
export function Conversations({
  selectedSite,
  terminals,
  chats,
  activeChatId,
  activeTerminalId,
  onTerminal,
  onChat,
  onRename,
}: ConversationsProps) {
  const t = useT();
  return (
    <>
      <ListHeading
        onPress={(heading) => {
          const list = heading.nextElementSibling as HTMLElement;
          heading.parentElement?.scrollTo({ top: list.offsetTop - heading.offsetHeight });
        }}
      >
        {t('common.SidebarConversations')}
      </ListHeading>
      {terminals
        .filter(({ siteId }) => siteId === selectedSite)
        .map((tab) => (
          <RowButton
            key={tab.id}
            icon={<SquareTerminal />}
            title={tab.title}
            isCurrent={tab.id === activeTerminalId}
            onClick={() => onTerminal(tab)}
          >
            {tab.title}
            {tab.startedAt !== undefined && ` · ${startTime.format(tab.startedAt)}`}
          </RowButton>
        ))}
      <RowWindow items={chats.filter(({ site_id }) => (site_id || GENERAL) === selectedSite)}>
        {(chat) => (
          <div key={chat.id} className="sidebar-row">
            <RowButton
              icon={<MessageCircle />}
              title={chat.title}
              isCurrent={chat.id === activeChatId}
              onClick={() => onChat(chat)}
            >
              {chat.title}
            </RowButton>
            <ConversationActions chat={chat} onRename={onRename} />
          </div>
        )}
      </RowWindow>
    </>
  );
}

const startTime = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

function ConversationActions({ chat, onRename }: { chat: Chat; onRename: (chat: Chat) => void }) {
  const t = useT();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton
          label={t('common.SidebarConversationActionsForTemplate84', { value1: chat.title })}
          size="icon-sm"
          tabIndex={-1}
          data-chat-actions={chat.id}
        >
          <Ellipsis />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem onSelect={() => onRename(chat)}>
          {t('common.SidebarRename')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
