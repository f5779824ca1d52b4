import { randomUUID } from 'node:crypto';
import {
  assertImages,
  attachmentBytes,
  type chatRequests,
  HAND_OFF,
  type NewMessage,
  type SavedMessage,
} from '../../shared/cloud/index.ts';
import { isValidTitle } from '../../shared/conversation-title.ts';
import { isUnasked } from '../../shared/runs/index.ts';
import { assertAsked, settleReplies } from '../agent-tools/index.ts';
import { noteReply, replyProgress } from '../base/known-replies.ts';
import { CHAT_FIELDS, chatRecord } from '../base/records.ts';
import { checkFigmaLinks, rememberConversation, rememberShared } from '../connectors/index.ts';
import { type Database, transaction } from '../database/index.ts';
import { keepsLocalWebsite } from '../delivery/index.ts';
import { agentsRequestId, answeredOnce, requestTaken } from '../http/answered-once.ts';
import { notFound, Refusal, requestReused } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { hostingLevel, inWorkspace, siteInUse } from '../rights/index.ts';
import { FIRST_DRAFT, openGetStarted } from '../workspace/get-started.ts';
import { searchMessages } from '../workspace/search.ts';

export const chatRoutes: Routes<typeof chatRequests> = {
  create: inWorkspace('see', async ({ database, user, access, body }) => {
    const { title, siteId, hostingId = null, requestId = randomUUID() } = body;
    if (siteId) await siteInUse(database, access, siteId);
    if (hostingId) await hostingLevel(database, access, hostingId);
    const place = { id: requestId, workspace_id: access.workspaceId, user_id: user.id };
    const isNew = await database
      .insertInto('chats')
      .values({ ...place, site_id: siteId, hosting_id: hostingId, title })
      .onConflict((conflict) => conflict.column('id').doNothing())
      .returning('id')
      .executeTakeFirst();
    const chat = await database
      .selectFrom('chats')
      .select(CHAT_FIELDS)
      .where((chats) => chats.and(place))
      .executeTakeFirst();
    if (!chat) throw isNew ? notFound('conversation') : requestTaken();
    return chatRecord(chat);
  }),

  createFromChat: inWorkspace('see', async ({ database, user, access, body }) => {
    const { sourceChatId, incidentId, requestId, siteId, title, context } = body;
    await assertAsked(database, {
      userId: user.id,
      chatId: sourceChatId,
      messageId: incidentId,
    });
    if (!isValidTitle(title)) throw new Refusal(400, TITLE_RULE);
    if (siteId) await siteInUse(database, access, siteId);
    const ownId = agentsRequestId(sourceChatId, requestId, ['conversation', siteId]);
    const source = await database
      .selectFrom('chats')
      .leftJoin('websites', 'websites.id', 'site_id')
      .select(['title', 'name as website'])
      .where('chats.id', '=', sourceChatId)
      .executeTakeFirstOrThrow();
    const made = await transaction(database, (open) =>
      answeredOnce(open, { userId: user.id, requestId: ownId }, async () => {
        const { id } = await open
          .insertInto('chats')
          .values({ workspace_id: access.workspaceId, site_id: siteId, user_id: user.id, title })
          .returning('id')
          .executeTakeFirstOrThrow();
        if (context)
          await open
            .insertInto('messages')
            .values({
              id: randomUUID(),
              chat_id: id,
              role: 'assistant',
              content: `${HAND_OFF}\n\n${context}`,
              status: 'complete',
              handed_on_from: JSON.stringify(source),
            })
            .execute();
        return { id, title };
      }),
    );
    if (made.title !== title) throw requestReused();
    const chat = await database
      .selectFrom('chats')
      .select(CHAT_FIELDS)
      .where('id', '=', made.id)
      .executeTakeFirst();
    if (!chat)
      throw new Refusal(409, 'The person has removed the conversation that this request made.');
    return chatRecord(chat);
  }),

  rename: inWorkspace('speak', async ({ database, parts, body: { title, expectedTitle } }) => {
    if (!isValidTitle(title)) throw new Refusal(400, TITLE_RULE);
    const renamed = await database
      .updateTable('chats')
      .set({ title: title.trim() })
      .where('id', '=', parts.chat)
      .where('title', '=', expectedTitle)
      .returning(['id', 'title'])
      .executeTakeFirst();
    if (!renamed)
      throw new Refusal(
        409,
        'This conversation was renamed elsewhere. Reload its title and try again.',
        'revision_conflict',
      );
    return renamed;
  }),

  bindSite: inWorkspace('speak', async ({ access, parts, body: { siteId }, ...services }) => {
    const { database } = services;
    await siteInUse(database, access, siteId);
    const hasDesigns = await transaction(database, async (open) => {
      const chat = await open
        .selectFrom('chats')
        .select('site_id')
        .where('id', '=', parts.chat)
        .where('task_id', 'is', null)
        .forUpdate()
        .executeTakeFirst();
      if (chat?.site_id === siteId) return false;
      if (!chat || chat.site_id)
        throw new Refusal(409, 'This conversation belongs to another website already.');
      await open
        .updateTable('chats')
        .set({ site_id: siteId })
        .where('id', '=', parts.chat)
        .execute();
      return rememberConversation(open, siteId, parts.chat);
    });
    if (hasDesigns) await checkFigmaLinks(services, siteId);
    return {};
  }),

  remove: inWorkspace('speak', async ({ database, parts }) => {
    if (await keepsLocalWebsite(database, parts.chat))
      throw new Refusal(
        409,
        'A website on a computer runs by this conversation. Change the website’s workflow before you delete it.',
      );
    const chat = await database
      .selectFrom('chats')
      .select('task_id')
      .where('id', '=', parts.chat)
      .executeTakeFirst();
    if (chat?.task_id)
      throw new Refusal(409, 'This conversation belongs to an Action and stays with it.');
    await settleReplies(database, { chatId: parts.chat });
    await database.deleteFrom('chats').where('id', '=', parts.chat).execute();
    return {};
  }),

  messages: inWorkspace('see', async ({ database, user, parts }) => {
    const chat = await database
      .selectFrom('chats')
      .select(CHAT_FIELDS)
      .where('id', '=', parts.chat)
      .executeTakeFirstOrThrow();
    const messages = await database
      .selectFrom('messages')
      .select(['id', 'role', 'content', 'provider', 'model', 'status', 'tool_activity', 'reply'])
      .select(['handed_on_from', 'writer_id'])
      .where('chat_id', '=', parts.chat)
      .where('status', '!=', 'streaming')
      .orderBy('position')
      .execute();
    const images = await database
      .selectFrom('message_images')
      .innerJoin('messages', 'messages.id', 'message_id')
      .select(['message_id', 'message_images.id', 'name', 'bytes'])
      .where('chat_id', '=', parts.chat)
      .orderBy('message_images.position')
      .execute();
    return {
      chat: chatRecord(chat),
      messages: messages.map(({ status, reply, writer_id, ...message }) => ({
        ...message,
        ...(writer_id && writer_id !== user.id && { by_other: true as const }),
        ...(reply && { reply: replyProgress(reply) }),
        status: status as SavedMessage['status'],
        images: images
          .filter((image) => image.message_id === message.id)
          .map(({ id, name, bytes }) => ({ id, name, bytes })),
      })),
    };
  }),

  saveMessage: inWorkspace('speak', async ({ user, access, parts, body: message, ...services }) => {
    const { database } = services;
    checkImages(message);
    const { site_id } = await database
      .selectFrom('chats')
      .select('site_id')
      .where('id', '=', parts.chat)
      .executeTakeFirstOrThrow();
    const site = message.role === 'user' ? site_id : null;
    if (site) await siteInUse(database, access, site);
    const { holder, hasDesigns } = await transaction(database, async (open) => {
      const saved = await save(open, { chatId: parts.chat, writerId: user.id }, message);
      const designs = saved.isNew && site && (await rememberShared(open, site, message.content));
      return { ...saved, hasDesigns: designs };
    });
    if (holder !== parts.chat)
      throw new Refusal(409, 'This message belongs to another conversation.');
    if (site && hasDesigns) await checkFigmaLinks(services, site);
    if (message.role === 'assistant' && !isUnasked(message.toolActivity))
      await settleReplies(database, {
        chatId: parts.chat,
        userId: user.id,
        ...(message.answers && { incidentId: message.answers }),
      });
    return { id: message.id };
  }),

  image: inWorkspace('see', async ({ database, parts }) => {
    const image = await database
      .selectFrom('message_images')
      .innerJoin('messages', 'messages.id', 'message_id')
      .select(['png', 'svg_source'])
      .where('chat_id', '=', parts.chat)
      .where('message_id', '=', parts.message)
      .where('message_images.id', '=', parts.image)
      .executeTakeFirst();
    if (!image) throw notFound('image');
    return {
      dataUrl: `${PNG}${image.png.toString('base64')}`,
      ...(image.svg_source !== null && { svgSource: image.svg_source }),
    };
  }),

  getStarted: inWorkspace('see', async ({ database, user, access, parts }) => {
    await siteInUse(database, access, parts.site);
    return chatRecord(await openGetStarted(database, access.workspaceId, parts.site, user.id));
  }),

  firstDraft: inWorkspace('see', async () => ({ draft: FIRST_DRAFT })),

  admitToApp: inWorkspace('see', async ({ database, user, parts, body: { incidentId } }) => {
    await assertAsked(database, {
      userId: user.id,
      chatId: parts.chat,
      messageId: incidentId,
    });
    return { userId: user.id, chatId: parts.chat, incidentId };
  }),

  purpose: inWorkspace('see', async ({ database, parts }) => {
    const { task_id, drafts_skill } = await database
      .selectFrom('chats')
      .select(['task_id', 'drafts_skill'])
      .where('id', '=', parts.chat)
      .executeTakeFirstOrThrow();
    return { ...(task_id && { task: { id: task_id } }), ...(drafts_skill && { draft: {} }) };
  }),

  search: inWorkspace('see', ({ database, user, access, query }) =>
    searchMessages(database, access, user.id, query),
  ),
};

const PNG = 'data:image/png;base64,';
const TITLE_RULE = 'Use 1–100 characters on one line without control characters.';

function checkImages({ images }: NewMessage): void {
  try {
    assertImages(images);
  } catch (error) {
    throw new Refusal(400, error instanceof Error ? error.message : String(error));
  }
  if (new Set(images.map(({ id }) => id)).size < images.length)
    throw new Refusal(400, 'Attach each image once.');
}

/** Saves a message that is new. The holder is the conversation with the message of this id. */
async function save(
  open: Database,
  { chatId, writerId }: { chatId: string; writerId: string },
  message: NewMessage,
): Promise<{ holder: string; isNew: boolean }> {
  const { id, role, content, images, provider, model = null, status } = message;
  // Whatever has an earlier place is there by then: whoever has it answered has read that.
  await open.selectFrom('chats').select('id').where('id', '=', chatId).forUpdate().execute();
  const saved = await open
    .insertInto('messages')
    .values({
      id,
      chat_id: chatId,
      role,
      content,
      provider,
      model,
      status,
      // Of a reply, the person whose AI it is.
      writer_id: writerId,
      tool_activity: JSON.stringify(message.role === 'assistant' ? message.toolActivity : []),
    })
    .onConflict((conflict) => conflict.column('id').doNothing())
    .returning('chat_id')
    .executeTakeFirst();
  if (!saved) {
    const known = open.selectFrom('messages').select('chat_id').where('id', '=', id);
    return { holder: (await known.executeTakeFirstOrThrow()).chat_id, isNew: false };
  }
  if (message.role === 'assistant' && message.answers)
    await noteReply(open, { chatId, messageId: message.answers }, { id, state: message.status });
  if (images.length)
    await open
      .insertInto('message_images')
      .values(
        images.map((image, position) => ({
          message_id: id,
          id: image.id,
          position,
          name: image.name,
          bytes: attachmentBytes(image),
          png: Buffer.from(image.dataUrl.slice(PNG.length), 'base64'),
          svg_source: image.svgSource ?? null,
        })),
      )
      .execute();
  return { holder: saved.chat_id, isNew: true };
}
