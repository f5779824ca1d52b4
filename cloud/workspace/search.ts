import { sql } from 'kysely';
import type { AnswerOf, chatRequests } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable } from '../http/route.ts';
import { type Access, visibleSite } from '../rights/index.ts';
import { ownChats } from './own-chats.ts';

const PAGE = 20;
const BEFORE_MATCH = 60;
const SNIPPET = 200;
/** Read around the match, so that the marks of Markdown there are whole. */
const AROUND = 400;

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
  if (cursor && !/^\d{1,15}$/.test(cursor)) throw new Refusal(400, 'Start this search again.');
  if (site !== 'general') await visibleSite(database, access, site);

  const pattern = `%${q.replace(/[\\%_]/g, '\\$&')}%`;
  const start = sql<number>`greatest(1, position(lower(${q}) in lower(content)) - ${AROUND}::int)`;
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
      sql<string>`substring(content from ${start} for ${2 * AROUND}::int)`.as('excerpt'),
    ])
    .where('chats.id', 'in', ownChats(database, access.workspaceId, userId).select('chats.id'))
    .where('site_id', site === 'general' ? 'is' : '=', site === 'general' ? null : site)
    .where('content', 'ilike', pattern)
    .$if(Boolean(cursor), (query) => query.where('position', '<', Number(cursor)))
    .orderBy('position', 'desc')
    .limit(PAGE + 1)
    .execute();

  const page = found.slice(0, PAGE);
  const last = page.at(-1);
  return {
    matches: page.map(({ position, start, excerpt, ...match }) => ({
      ...match,
      snippet: snippet(match.role === 'assistant' ? withoutMarkdown(excerpt, q) : excerpt, {
        q,
        isCut: start > 1,
      }),
    })),
    ...(found.length > PAGE && last && { nextCursor: String(last.position) }),
  };
}

/** The text around the match on one line, with a mark where the message goes on. */
function snippet(excerpt: string, { q, isCut }: { q: string; isCut: boolean }): string {
  const text = excerpt.replace(/\s+/g, ' ').trim();
  const match = text.toLowerCase().indexOf(q.replace(/\s+/g, ' ').toLowerCase());
  // From the beginning of a word on.
  const start =
    match > BEFORE_MATCH ? Math.min(text.indexOf(' ', match - BEFORE_MATCH) + 1, match) : 0;
  const end = start + SNIPPET;
  const shown = text.slice(start, end).trim();
  return `${isCut || start > 0 ? '…' : ''}${shown}${text.length > end ? '…' : ''}`;
}

/** As one reads it; unchanged when the words were found in the marks themselves. */
function withoutMarkdown(text: string, q: string): string {
  const plain = text
    .replace(/^ {0,3}(`{3}|~{3}).*$|^[ |:-]+$/gm, '')
    .replace(/^[ >]*(#{1,6} |[-*+] (\[[ x]\] )?|> ?)/gm, '')
    .replace(/!?\[([^\]\n]*)\]\([^)\n]*\)/g, '$1')
    .replace(/(\*{1,3}|~~|`+)(?=\S)(.+?)(?<=\S)\1/g, '$2')
    .replace(/^ *\||\|(?= *$)/gm, '')
    .replace(/ \| /g, ' ');
  return plain.toLowerCase().includes(q.toLowerCase()) ? plain : text;
}
