import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chatRequests, type NewMessage } from '../../shared/cloud/index.ts';
import type { Session } from '../account/session/index.ts';
import { isFinalRefusal } from '../base/errors/index.ts';
import { createRepetition } from '../base/repetition/index.ts';
import { tell } from '../cloud/call/index.ts';
import { fittingReply } from './fitting-reply.ts';
import { type BegunReply, createReplyFile, type ReplyFile, readReplyFile } from './reply-file.ts';
import { settleReply } from './settle.ts';

const PAUSES = { first: 2_000, longest: 60_000 };
/** Who opens a conversation or writes in it waits no longer for a reply that is on its way. */
const LONGEST_HOLD = 3_000;

export interface KeptRepliesOptions {
  session: () => Session | undefined;
  /** A private folder of this person. */
  personalFolder: (userId: string) => string;
}

/** Where a whole reply is. */
export type ReplyPlace =
  | { kind: 'saved' }
  /** On this computer, on its way to the cloud. */
  | { kind: 'kept' }
  /** Nowhere but on the screen; with the service's reason where it has one. */
  | { kind: 'unsaved'; reason?: string };

export interface KeptReply extends Omit<ReplyFile, 'end' | 'close'> {
  /** Saves the whole reply. What the cloud does not take now is sent again, unless it was refused for good. */
  end(message: NewMessage, limit: { signal?: AbortSignal }): Promise<ReplyPlace>;
  /** There will be no reply. */
  drop(): void;
}
export type KeptReplies = ReturnType<typeof createKeptReplies>;

interface Waiting {
  userId: string;
  file: string;
  conversation: string;
  /** While it is being sent. */
  sending?: Promise<boolean>;
}

/**
 * Every reply lies on this computer until the cloud has it. What the cloud has not taken, and what was being
 * written when the app ended, is sent as soon as its person is signed in, and only in their name.
 */
export function createKeptReplies({ session, personalFolder }: KeptRepliesOptions) {
  const folderOf = (userId: string) => join(personalFolder(userId), 'replies');
  const conversationOf = ({ orgId, chatId }: Pick<BegunReply, 'orgId' | 'chatId'>) =>
    `${orgId}:${chatId}`;
  /** Those that have ended and are not in the cloud yet, by file, the oldest first. */
  const waiting = new Map<string, Waiting>();
  const running = new Set<string>();
  /** Whose replies are being sent. */
  let person: Session | undefined;
  let found: Promise<unknown> = Promise.resolve();
  const resending = createRepetition(PAUSES, () => void sendAll());

  async function find(owner: Session) {
    const { userId } = owner;
    const folder = folderOf(userId);
    const names = await readdir(folder).catch(() => []);
    const ended: (Waiting & { endedAt: number })[] = [];
    for (const file of names.sort().map((name) => join(folder, name))) {
      if (running.has(file) || waiting.has(file)) continue;
      const reply = await readReplyFile(file).catch(() => undefined);
      if (!reply) continue;
      const { endedAt } = reply;
      ended.push({ userId, file, conversation: conversationOf(reply), endedAt });
    }
    if (person !== owner) return;
    for (const reply of ended.sort((one, other) => one.endedAt - other.endedAt))
      waiting.set(reply.file, reply);
  }

  function send(reply: Waiting): Promise<boolean> {
    reply.sending ??= deliver(reply).finally(() => {
      reply.sending = undefined;
    });
    return reply.sending;
  }

  async function deliver({ userId, file }: Waiting): Promise<boolean> {
    const reply = await readReplyFile(file).catch(() => undefined);
    if (person?.userId !== userId) return false;
    const { api } = person;
    try {
      if (reply) {
        await tell(api, chatRequests.saveMessage, {
          org: reply.orgId,
          chat: reply.chatId,
          body: fittingReply(reply.message),
        });
        // Before the next reply takes up its Actions again.
        if (reply.interrupted) await settleReply(api, reply, true).catch(() => {});
      }
    } catch (error) {
      // Its conversation is gone, or closed to the person. The next start asks once more.
      if (isFinalRefusal(error)) waiting.delete(file);
      return false;
    }
    waiting.delete(file);
    await rm(file, { force: true });
    return true;
  }

  const missingFrom = (conversation: string) =>
    [...waiting.values()].filter((reply) => reply.conversation === conversation);

  async function sendFirst(missing: Waiting[]) {
    if (missing.length) await Promise.race([Promise.all(missing.map(send)), pause(LONGEST_HOLD)]);
  }

  async function sendAll() {
    await found;
    for (const reply of [...waiting.values()]) await send(reply);
    if (waiting.size && person) resending.again();
    else resending.ended();
  }

  return {
    begin({ userId, lastingApi }: Session, reply: BegunReply): KeptReply {
      const file = join(folderOf(userId), `${Date.now()}-${reply.replyId}.jsonl`);
      running.add(file);
      const { end, close, ...record } = createReplyFile(file, reply);
      const forget = () => {
        running.delete(file);
        return rm(file, { force: true }).catch(() => {});
      };
      return {
        ...record,
        async end(message, limit) {
          const isOnDisk = end(message);
          const conversation = conversationOf(reply);
          const failure: Promise<unknown> = sendFirst(missingFrom(conversation))
            .then(() =>
              tell(
                lastingApi,
                chatRequests.saveMessage,
                { org: reply.orgId, chat: reply.chatId, body: fittingReply(message) },
                limit,
              ),
            )
            .then(
              () => undefined,
              (error) => error,
            );
          // What ends after it in this conversation comes after it there, too.
          const sending = failure.then((reason) => !reason);
          waiting.set(file, { userId, file, conversation, sending });
          const reason = await failure;
          if (!reason) {
            waiting.delete(file);
            await forget();
            return { kind: 'saved' };
          }
          running.delete(file);
          if (isFinalRefusal(reason)) {
            waiting.delete(file);
            return { kind: 'unsaved', reason: reason.message };
          }
          waiting.set(file, { userId, file, conversation });
          if (person) resending.again();
          return { kind: isOnDisk ? 'kept' : 'unsaved' };
        },
        drop() {
          close();
          void forget();
        },
      };
    },

    /** The person is confirmed. Called again, it does nothing. */
    sendKeptReplies() {
      const here = session();
      if (!here || here === person) return;
      person = here;
      waiting.clear();
      found = find(here);
      void sendAll();
    },

    /** A conversation is about to be read or written on: the replies that it lacks go first. */
    async conversationWhole(orgId: string, chatId: string) {
      await found;
      await sendFirst(missingFrom(conversationOf({ orgId, chatId })));
    },

    /** The person leaves; their replies stay on this computer. */
    stop() {
      person = undefined;
      resending.stop();
    },
  };
}
