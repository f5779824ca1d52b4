import { z } from 'zod';
import { id } from '../../shared/cloud/index.ts';
import { notFound } from '../http/refusal.ts';
import { touchesNothing } from '../rights/index.ts';
import { type AgentProject, operation } from './operation.ts';

const MOST_LISTED = 50;
const PAGE = 20;
const LONGEST_MESSAGE = 8000;

/** The person's other conversations of the same project. */
const ofProject = ({ services, access, user, chat }: AgentProject) =>
  services.database
    .selectFrom('chats')
    .select(['id', 'title', 'created_at'])
    .where('workspace_id', '=', access.workspaceId)
    .where('user_id', '=', user.id)
    .where('site_id', 'is not distinct from', chat.site_id)
    .where('task_id', 'is', null)
    .where('id', '!=', chat.id);

export const CONVERSATION_OPERATIONS = {
  chats: operation({
    input: z.strictObject({ query: z.string().max(160).optional() }),
    touches: touchesNothing,
    async run(place, { query }) {
      const words = `%${query?.trim().replace(/[\\%_]/g, '\\$&')}%`;
      const chats = await ofProject(place)
        // One conversation may last for years.
        .select((chat) =>
          chat
            .selectFrom('messages')
            .select(({ fn }) => fn.max('messages.created_at').as('at'))
            .whereRef('chat_id', '=', 'chats.id')
            .as('lastMessageAt'),
        )
        .$if(Boolean(query?.trim()), (all) =>
          all.where((chat) =>
            chat.or([
              chat('title', 'ilike', words),
              chat.exists(
                chat
                  .selectFrom('messages')
                  .select('messages.id')
                  .whereRef('chat_id', '=', 'chats.id')
                  .where('content', 'ilike', words),
              ),
            ]),
          ),
        )
        .orderBy('lastMessageAt', (order) => order.desc().nullsLast())
        .limit(MOST_LISTED)
        .execute();
      return { chats };
    },
  }),

  /** The newest messages, or those before a place that an earlier answer named. */
  chat: operation({
    input: z.strictObject({
      id,
      before: z
        .string()
        .regex(/^\d{1,15}$/)
        .optional(),
    }),
    touches: touchesNothing,
    async run(place, { id, before }) {
      const chat = await ofProject(place).where('id', '=', id).executeTakeFirst();
      if (!chat) throw notFound('conversation');
      const found = await place.services.database
        .selectFrom('messages')
        .select(['id', 'role', 'content', 'created_at', 'position'])
        .select((message) =>
          message
            .selectFrom('message_images')
            .select(({ fn }) => fn.agg<string[]>('array_agg', ['name']).as('names'))
            .whereRef('message_id', '=', 'messages.id')
            .as('pictures'),
        )
        .where('chat_id', '=', id)
        .$if(before !== undefined, (all) => all.where('position', '<', Number(before)))
        .orderBy('position', 'desc')
        .limit(PAGE + 1)
        .execute();
      const page = found.slice(0, PAGE);
      const first = page.at(-1);
      return {
        chat,
        messages: page.reverse().map(({ position, content, pictures, ...message }) => ({
          ...message,
          ...(pictures && { pictures }),
          content: content.slice(0, LONGEST_MESSAGE),
          ...(content.length > LONGEST_MESSAGE && { cut: true }),
        })),
        ...(found.length > PAGE && first && { nextBefore: String(first.position) }),
      };
    },
  }),
};
