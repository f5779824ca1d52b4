/*
 * Finds one person's chat messages in a workspace by text and answers a page at a time, each match
 * with a short excerpt around the words. The checks on cursor and site come first, so a bad
 * request fails before the query. Postgres then cuts the excerpt, and snippet only tidies it and
 * adds the marks. The query asks for one row and one character more than are shown, and those
 * extras tell whether anything follows.
 */
import { sql } from 'kysely';
import type { AnswerOf, chatRequests } from '../shared/cloud/index.ts';
import type { Database } from './database/index.ts';
import { Refusal } from './http/refusal.ts';
import type { Sendable } from './http/route.ts';
import { type Access, visibleSite } from './rights/index.ts';

const PAGE = 20;
const BEFORE_MATCH = 60;
const SNIPPET = 200;

/**
 * The person's saved messages that hold the words, newest first. The cursor is the place of the last
 * message of a page, so that pages join although new messages arrive.
 */
export async function searchMessages(
  database: Database,
  access: Access,
  userId: string,
  { q, site, cursor }: { q: string; site: string; cursor?: string },
): Promise<Sendable<AnswerOf<typeof chatRequests.search>>> {
  // Fifteen digits stay below the largest integer that Number holds exactly, so the conversion
  // further down loses nothing. An empty cursor counts as none and gives the first page.
  if (cursor && !/^\d{1,15}$/.test(cursor)) throw new Refusal(400, 'Start this search again.');
  // The result is not used; a rejection here ends the search. For 'general' there is no site to
  // check, and the query looks for chats whose site_id is null.
  if (site !== 'general') await visibleSite(database, access, site);

  // Backslash, percent and underscore have a meaning in LIKE, so each gets a backslash and matches
  // itself: 50% becomes %50\%%.
  const pattern = `%${q.replace(/[\\%_]/g, '\\$&')}%`;
  // Counts from 1, as SQL does. A match at character 200 starts the excerpt at 140; one at 61 or
  // earlier starts it at 1, which snippet takes as nothing cut before.
  const start = sql<number>`greatest(1, position(lower(${q}) in lower(content)) - ${BEFORE_MATCH}::int)`;
  const found = await database
    .selectFrom('messages')
    .innerJoin('chats', 'chats.id', 'chat_id')
    .select([
      'chat_id',
      'messages.id as message_id',
      'site_id',
      'title',
      'role',
      'position',
      'chats.created_at as chat_created_at',
      start.as('start'),
      sql<string>`substring(content from ${start} for ${SNIPPET + 1}::int)`.as('excerpt'),
    ])
    .where('workspace_id', '=', access.workspaceId)
    .where('user_id', '=', userId)
    .where('site_id', site === 'general' ? 'is' : '=', site === 'general' ? null : site)
    .where('content', 'ilike', pattern)
    .$if(Boolean(cursor), (query) => query.where('position', '<', Number(cursor)))
    .orderBy('position', 'desc')
    .limit(PAGE + 1)
    .execute();

  // With 21 rows found, 20 are shown and the cursor is the position of the 20th. The next page
  // asks for positions strictly below it, so it begins with the 21st.
  const page = found.slice(0, PAGE);
  const last = page.at(-1);
  return {
    matches: page.map(({ position, start, excerpt, ...match }) => ({
      ...match,
      snippet: snippet(excerpt, start > 1),
    })),
    ...(found.length > PAGE && last && { nextCursor: String(last.position) }),
  };
}

/** On one line, with a mark where the message goes on. */
function snippet(excerpt: string, cutBefore: boolean): string {
  // The cut comes before runs of whitespace shrink to one space, so the text can end up shorter
  // than SNIPPET.
  const text = excerpt.slice(0, SNIPPET).replace(/\s+/g, ' ').trim();
  return `${cutBefore ? '…' : ''}${text}${excerpt.length > SNIPPET ? '…' : ''}`;
}
