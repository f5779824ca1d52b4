import type { Chat, SearchMatch, WorkspaceSnapshot } from '../../../shared/cloud/index.ts';
import { ownedCopy, t } from '../../language/index.ts';
import { mainNavigation, type Page } from '../../pages/index.ts';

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
  const wanted = query.toLowerCase();
  const results: Result[] = [];
  // A workspace can hold thousands: nothing is made of those that are not shown.
  for (const [title, category, target] of candidates(data)) {
    if (results.length === MOST_RESULTS) break;
    if (`${title} ${category}`.toLowerCase().includes(wanted))
      results.push({ id: resultId(target), title, category, target });
  }
  return results;
}

function* candidates(data: WorkspaceSnapshot): Generator<[string, string, Target]> {
  yield [t('common.CommandMenuNewConversation'), ownedCopy('Action'), { kind: 'new-chat' }];
  const navigate = ownedCopy('Navigate');
  for (const { page, title } of mainNavigation()) yield [title, navigate, { kind: 'page', page }];
  yield [
    t('common.CommandMenuSettingsAIConnections'),
    navigate,
    { kind: 'page', page: 'settings' },
  ];
  const website = ownedCopy('Website');
  for (const { id, name } of data.sites) yield [name, website, { kind: 'site', siteId: id }];
  const conversation = ownedCopy('Conversation');
  const hidden = hiddenSites(data);
  for (const chat of data.chats)
    if (!chat.site_id || !hidden.has(chat.site_id))
      yield [chat.title, conversation, { kind: 'chat', chat }];
}

function resultId(target: Target): string {
  switch (target.kind) {
    case 'new-chat':
      return target.kind;
    case 'page':
      return `page-${target.page}`;
    case 'site':
      return `site-${target.siteId}`;
    case 'chat':
      return `chat-${target.chat.id}`;
    case 'message':
      return `message-${target.match.message_id}`;
  }
}

/** The saved messages that were found, without those of conversations that have gone. */
export function messageResults(data: WorkspaceSnapshot, matches: readonly SearchMatch[]): Result[] {
  if (matches.length === 0) return [];
  const hidden = hiddenSites(data);
  const chats = new Set(data.chats.map(({ id }) => id));
  return matches
    .filter(({ chat_id, site_id }) => chats.has(chat_id) && !(site_id && hidden.has(site_id)))
    .map((match) => ({
      id: resultId({ kind: 'message', match }),
      title: match.title,
      category:
        match.role === 'assistant'
          ? t('common.CommandMenuSavedReply')
          : t('common.CommandMenuSavedUserMessage'),
      snippet: match.snippet,
      target: { kind: 'message', match },
    }));
}
