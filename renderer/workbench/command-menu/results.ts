import type { Chat, SearchMatch, WorkspaceSnapshot } from '../../../shared/cloud/index.ts';
import { ownedCopy, t } from '../../language/index.ts';
import type { Page } from '../../routes/index.ts';
import { mainNavigation } from '../navigation.ts';

const MOST_RESULTS = 40;

/** What choosing a result does. */
export type Target =
  | { kind: 'new-chat' }
  | { kind: 'page'; page: Page }
  | { kind: 'site'; siteId: string }
  | { kind: 'chat'; chat: Chat }
  | { kind: 'message'; match: SearchMatch };

export type Result = {
  id: string;
  title: string;
  category: string;
  snippet?: string;
  target: Target;
};

/** Websites that the person may no longer look into; they are listed, what they hold is not. */
export const hiddenSites = ({ website_grants }: WorkspaceSnapshot): ReadonlySet<string> =>
  new Set(
    website_grants
      .filter(({ state }) => state === 'revoked' || state === 'revocation-pending')
      .map(({ site_id }) => site_id),
  );

/** Actions, pages, websites and conversations whose title or kind holds the query. */
export function localResults(data: WorkspaceSnapshot, query: string): Result[] {
  const hidden = hiddenSites(data);
  const action = ownedCopy('Action');
  const navigate = ownedCopy('Navigate');
  const website = ownedCopy('Website');
  const conversation = ownedCopy('Conversation');
  const pageResult = (page: Page, title: string): Result => ({
    id: `page-${page}`,
    title,
    category: navigate,
    target: { kind: 'page', page },
  });
  const wanted = query.toLowerCase();
  return [
    {
      id: 'new-chat',
      title: t('common.CommandMenuNewConversation'),
      category: action,
      target: { kind: 'new-chat' } as const,
    },
    ...mainNavigation().map(({ page, title }) => pageResult(page, title)),
    pageResult('settings', t('common.CommandMenuSettingsAIConnections')),
    ...data.sites.map(({ id, name }) => ({
      id: `site-${id}`,
      title: name,
      category: website,
      target: { kind: 'site', siteId: id } as const,
    })),
    ...data.chats
      .filter(({ site_id }) => !site_id || !hidden.has(site_id))
      .map((chat) => ({
        id: `chat-${chat.id}`,
        title: chat.title,
        category: conversation,
        target: { kind: 'chat', chat } as const,
      })),
  ]
    .filter(({ title, category }) => `${title} ${category}`.toLowerCase().includes(wanted))
    .slice(0, MOST_RESULTS);
}

/** The saved messages that were found, without those of conversations that have gone. */
export function messageResults(data: WorkspaceSnapshot, matches: readonly SearchMatch[]): Result[] {
  const hidden = hiddenSites(data);
  const chats = new Set(data.chats.map(({ id }) => id));
  return matches
    .filter(({ chat_id, site_id }) => chats.has(chat_id) && !(site_id && hidden.has(site_id)))
    .map((match) => ({
      id: `message-${match.message_id}`,
      title: match.title,
      category:
        match.role === 'assistant'
          ? t('common.CommandMenuSavedReply')
          : t('common.CommandMenuSavedUserMessage'),
      snippet: match.snippet,
      target: { kind: 'message', match },
    }));
}
