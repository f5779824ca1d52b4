/*
 * Lists what has been talked about in the selected website, under a heading that can be pressed to
 * scroll to the list. The selected site in the layout decides which terminals and chats appear,
 * and the active tab decides which row is marked as current. Pressing a row hands a tab command to
 * workbench.choose, while the menu beside a chat passes that chat to workbench.change as the one
 * being renamed.
 */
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
import { useNavigation, useWorkspace } from '../../window/index.ts';
import { activeIn, GENERAL, viewOf } from '../layout/index.ts';
import { RowButton } from '../row-button.tsx';
import { useWorkbench, useWorkbenchState } from '../use-workbench.ts';
import { ListHeading } from './list-heading.tsx';
import { RowWindow } from './row-window.tsx';

/** What has been talked about in the selected website: terminals first, then conversations. */
export function Conversations() {
  const workbench = useWorkbench();
  const layout = useWorkbenchState((state) => state.layout);
  const { selectedSite } = layout;
  // A chat with an empty or missing site_id counts as belonging to GENERAL, so it is listed when
  // the workspace as a whole is selected.
  const { chats } = useWorkspace().data;
  const isChatPage = useNavigation().route.page === 'chat';
  /** Nothing of the lists is on screen while another page is shown. */
  const shown = isChatPage ? activeIn(layout).tab : undefined;
  const t = useT();
  return (
    <>
      <ListHeading
        onPress={(heading) => {
          // The rows follow the heading directly, and RowWindow draws its div even for zero chats,
          // so there is a sibling to scroll to. The heading's height is taken off because the
          // heading stays in view: a list at 400 under a heading of 30 scrolls to 370, which
          // leaves the first row below the heading and not behind it.
          const list = heading.nextElementSibling as HTMLElement;
          heading.parentElement?.scrollTo({ top: list.offsetTop - heading.offsetHeight });
        }}
      >
        {t('common.SidebarConversations')}
      </ListHeading>
      {(viewOf(layout, selectedSite).terminalConversations ?? [])
        .filter(({ siteId }) => siteId === selectedSite)
        .map((tab) => (
          <RowButton
            key={tab.id}
            icon={<SquareTerminal />}
            title={tab.title}
            isCurrent={shown?.kind === 'terminal' && tab.id === shown.id}
            onClick={() => workbench.choose((tabs) => tabs.reopenTerminal(tab))}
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
              aria-keyshortcuts="ArrowRight"
              isCurrent={chat.id === shown?.chatId}
              onClick={() => workbench.choose((tabs) => tabs.chooseChat(chat))}
            >
              {chat.title}
            </RowButton>
            <ConversationActions chat={chat} />
          </div>
        )}
      </RowWindow>
    </>
  );
}

/**
 * Built once for the module and used for each terminal row, in the locale of the runtime. Callers
 * must check for undefined first, because format(undefined) gives the present time instead of
 * nothing.
 */
const startTime = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

/**
 * The trigger is left out of the Tab order. It is reached with the Right key from the chat's row,
 * because moveWithinRows steps through the buttons inside the surrounding sidebar-row element.
 */
function ConversationActions({ chat }: { chat: Chat }) {
  const t = useT();
  const workbench = useWorkbench();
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
        <DropdownMenuItem onSelect={() => workbench.change({ renamed: chat })}>
          {t('common.SidebarRename')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
