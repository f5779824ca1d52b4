import { type Chat, chatRequests } from '../../shared/cloud/index.ts';
import { beginningOf } from '../../shared/excerpt.ts';
import { type AiSelection, isUnasked } from '../../shared/runs/index.ts';
import { ask, isSaidAbove, transientApiError, untilReturn } from '../cloud/index.ts';
import { errorText, ownedCopy, t } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { keptName } from '../window/index.ts';
import { Composer, joined } from './composer/composer.ts';
import { besides, savedThread } from './saved-thread.ts';
import { mergedMessages } from './thread/merged.ts';
import {
  lastOfTalk,
  type ReplyOutcome,
  type ReplyUpdate,
  type ThreadMessage,
  type UserMessage,
} from './thread/messages.ts';
import type { GOES_ON } from './thread/run-reader.ts';
import { singlePress } from './thread/single-press.ts';
import { streamResponse } from './thread/stream-response.ts';
import { type Answer, Thread } from './thread/thread.ts';
import {
  keepUnsentWords,
  lastOnTheWay,
  moveUnsentWords,
  unsentKey,
  unsentWords,
  waitingKey,
} from './unsent-words.ts';

const TITLE_LENGTH = 80;

/** Saves a new conversation; none is left where it has ended meanwhile. */
export type CreateChat = (title: string, life: AbortSignal) => Promise<Chat>;

/** What a conversation needs of the window around it; the latest view of it says so. */
type Surroundings = {
  /** The AI that a message goes to; without one nothing can be sent. */
  ai: AiSelection | undefined;
  createChat: CreateChat;
  onCreated: (chat: Chat) => void;
};

type ConversationOptions = {
  personId: string;
  orgId: string;
  siteId: string | undefined;
  chat: Chat | undefined;
  /** A new conversation is known by its tab until it is saved. */
  tabId: string;
  history: readonly ThreadMessage[];
};

/**
 * One conversation with its messages, its running reply and the message being written. It lives outside
 * the page, so that a closed tab stops nothing and a reopened one finds everything.
 */
export class Conversation {
  readonly composer = new Composer();
  readonly thread: Thread;
  /** Absent until the first message is sent. */
  chat: Chat | undefined;
  surroundings: Surroundings | undefined;

  private readonly orgId: string;
  private readonly press = singlePress();
  private stopReply: (() => void) | undefined;
  /** Messages that the cloud has not taken yet: they go ahead of the next one. */
  private unsaved: readonly UserMessage[] = [];
  /** The last of them that it was given. */
  private given: UserMessage | undefined;
  /** Its message was on its way when the window went: the cloud may have it or get it yet, and no AI was asked. */
  private interruptedId: string | undefined;
  private readonly noticeId = crypto.randomUUID();
  private onHandedOver = () => {};
  private readonly stopKeepingWords: () => void;
  private unsubscribe = () => {};
  private readonly life = new AbortController();
  private saving: Promise<unknown> = Promise.resolve();

  constructor({ personId, orgId, siteId, chat, tabId, history }: ConversationOptions) {
    this.orgId = orgId;
    this.chat = chat;
    this.thread = new Thread(
      history,
      (request) => this.answer(request),
      () => this.readAgain(),
    );
    const key = () => unsentKey(personId, orgId, this.chat?.id ?? tabId);
    if (!chat && !unsentWords(key()).text)
      moveUnsentWords(waitingKey(personId, orgId, siteId), key());
    this.interruptedId = lastOnTheWay(key());
    this.composer.putBack([unsentWords(key(), history)]);
    this.stopKeepingWords = keepUnsentWords({
      key,
      pictureName: ({ id }) => keptName(personId, `picture:${id}`),
      // In the order in which they were written.
      read: () =>
        joined([
          ...this.unsaved.slice(this.countGiven),
          ...this.thread.getState().queue,
          ...(this.isBack ? [] : [this.composer.written]),
        ]),
      onTheWay: () => [...this.heldUp(), ...this.unsaved.slice(0, this.countGiven)],
      sources: [this.thread, this.composer],
      handovers: { subscribe: (listener) => this.whenHandedOver(listener) },
      onUnkept: () => this.composer.fail(t('chat.picturesNotKept')),
    });
    let wasRunning = false;
    this.thread.subscribe(() => {
      const { isRunning } = this.thread.getState();
      if (wasRunning && !isRunning) void this.readAgain();
      wasRunning = isRunning;
    });
    if (chat) this.followReplies(chat.id);
  }

  /** Sends what the composer holds; answers whether it went. */
  send(): boolean {
    // The cloud takes only one message of this id, whichever comes first.
    const id = this.isBack ? this.interruptedId : undefined;
    const message = this.composer.take();
    if (message) this.thread.send(message.text, message.images, id);
    return message !== undefined;
  }

  /** Stops the running reply, once for one intention; the next waiting message then starts. */
  stop(): boolean {
    if (!this.stopReply || !this.press.first()) return false;
    this.stopReply();
    return true;
  }

  /** Adds what was written elsewhere, unless a reply is running: then it comes after that. */
  show(messages: readonly ThreadMessage[]) {
    const wasBack = this.isBack;
    this.thread.reset(mergedMessages(this.thread.getState().messages, messages));
    if (!wasBack || this.isBack) return;
    // It has arrived after all. What the person has made of it meanwhile is a message of its own.
    const arrived = this.thread.getState().messages.find(({ id }) => id === this.interruptedId);
    if (arrived) this.composer.leave(besides(arrived, this.composer.written));
    if (this.chat) void this.joinReply(this.chat.id);
  }

  /** The interrupted message is in the field again, as it was or changed. */
  private get isBack() {
    if (!this.interruptedId || this.composer.isEmpty) return false;
    const { messages, queue } = this.thread.getState();
    return ![...messages, ...queue].some(({ id }) => id === this.interruptedId);
  }

  /** The interrupted message has arrived, and nothing was said since. */
  private get isUnanswered() {
    const { messages, isRunning } = this.thread.getState();
    const last = messages.findLast(({ id }) => id !== this.noticeId);
    return !isRunning && last !== undefined && last.id === this.interruptedId;
  }

  /** The next unsaved message may be given to the cloud at any moment. */
  private get countGiven() {
    return this.given ? Math.max(1, this.unsaved.indexOf(this.given) + 1) : 1;
  }

  /** The interrupted message, as long as it matters: with the words that the cloud may not have. */
  private heldUp() {
    const id = this.interruptedId;
    if (id && this.isBack) return [{ id, ...this.composer.written }];
    return id && this.isUnanswered ? [{ id, text: '', images: [] }] : [];
  }

  /** Ends the running reply. What waits for it is not sent by itself any more, and goes back to the person. */
  cancel() {
    this.composer.putBack(this.thread.getState().queue);
    this.thread.cancel();
  }

  /** Nobody shows it any more. Its reply ends with that, or goes on. */
  end(reply?: typeof GOES_ON) {
    this.life.abort();
    this.stopKeepingWords();
    this.unsubscribe();
    this.thread.cancel(reply);
  }

  private whenHandedOver(listener: () => void) {
    this.onHandedOver = listener;
    return () => {
      this.onHandedOver = () => {};
    };
  }

  private async *answer({
    message,
    signal,
    joins,
  }: Parameters<Answer>[0]): AsyncGenerator<ReplyUpdate, ReplyOutcome> {
    const bridge = window.trellane;
    if (!joins) this.unsaved = [...this.unsaved, message];
    const { orgId } = this;
    const onStop = (stop: (() => void) | undefined) => {
      this.stopReply = stop;
      if (stop) this.press.started();
      else setTimeout(this.press.settled);
    };
    for (;;) {
      const reply = this.replyTo(message, joins);
      if (!bridge || !reply)
        return {
          kind: 'failed',
          error: thisComputer().runsAi
            ? ownedCopy('Connect your AI and choose a model in the Mac app to send a message.')
            : t('chat.NoAiOnThisSystem'),
        };
      const outcome = yield* streamResponse({ bridge, orgId, signal, reply, onStop });
      const isUnsaved = outcome.kind === 'failed' && this.unsaved.includes(message);
      if (!isUnsaved || !(await isSaidAbove())) return outcome;
      const progress = { kind: 'blocked', message: t('chat.goesOutByItself') } as const;
      yield { activity: [{ id: 'away', name: 'Wait', state: 'running', progress }] };
      const stopped = new AbortController();
      onStop(() => stopped.abort());
      const isBack = await untilReturn(AbortSignal.any([signal, stopped.signal]));
      onStop(undefined);
      yield { activity: [] };
      if (!isBack) return { kind: 'stopped' };
    }
  }

  private replyTo(message: UserMessage, joins: boolean) {
    const { chat, surroundings } = this;
    if (joins && chat) return { joins: { chatId: chat.id } };
    if (surroundings?.ai)
      return { selection: surroundings.ai, save: () => this.saveInTurn(message, surroundings) };
  }

  /** A stopped reply does not wait until its message is saved, but the next message does. */
  private saveInTurn(message: UserMessage, surroundings: Surroundings) {
    const saved = this.saving.then(() => this.save(message, surroundings));
    this.saving = saved.catch(() => {});
    return saved;
  }

  /** Saves the message, after those that an earlier attempt has left. */
  private async save(latest: UserMessage, { createChat }: Surroundings) {
    if (!this.chat) {
      this.chat = await createChat(titleOf(this.unsaved[0]?.text ?? ''), this.life.signal);
      // Another view of it may have come up meanwhile.
      this.surroundings?.onCreated(this.chat);
      this.followReplies(this.chat.id);
    }
    const chatId = this.chat.id;
    for (const message of this.unsaved) {
      this.given = message;
      // From now on it may arrive without an answer.
      this.onHandedOver();
      const failure: unknown = await this.saveMessage(chatId, message).then(
        () => undefined,
        (reason) => reason,
      );
      const isRefused = failure !== undefined && !transientApiError(failure);
      if (!failure || isRefused) this.unsaved = this.unsaved.filter((other) => other !== message);
      if (isRefused) {
        this.composer.putBack([message]);
        this.composer.fail(errorText(failure));
      }
      this.onHandedOver();
      // An older message that fails again must not hold up this one.
      if (failure && message === latest) throw failure;
    }
    return { chatId, messageId: latest.id };
  }

  private async saveMessage(chatId: string, message: UserMessage) {
    await this.upload(chatId, message);
    if (message.id !== this.interruptedId) return;
    const saved = (await this.savedMessages(chatId)).find(({ id }) => id === message.id);
    const left = saved && besides(saved, message);
    if (!left?.text && !left?.images.length) return;
    // Other words had arrived under this id before. The thread shows this very message, and knows it by the new one.
    this.interruptedId = undefined;
    Object.assign(message, left, { id: crypto.randomUUID() });
    await this.upload(chatId, message);
  }

  private async upload(chat: string, { id, text, images }: UserMessage) {
    // Somebody else may be signed in by now, and would have said it.
    this.life.signal.throwIfAborted();
    return ask(chatRequests.saveMessage, {
      org: this.orgId,
      chat,
      body: {
        id,
        role: 'user',
        content: text,
        images: [...images],
        provider: null,
        status: 'complete',
      },
    });
  }

  /** Joins the reply that is running for this conversation, and every one that starts elsewhere. */
  private followReplies(chatId: string) {
    const { orgId } = this;
    const bridge = window.trellane;
    if (!bridge?.runAttach) return;
    this.unsubscribe = bridge.onRunEvent((event) => {
      if (event.type !== 'started' && event.type !== 'message') return;
      if (event.chatId !== chatId || event.orgId !== orgId) return;
      if (event.type === 'started') void this.joinReply(chatId);
      else {
        const { isCut, ...message } = event.message;
        this.thread.add({
          ...message,
          role: 'assistant',
          status: { kind: isCut ? 'stopped' : 'complete' },
          savedImages: [],
        });
      }
    });
    void this.joinReply(chatId);
  }

  /** Joins the running reply. Where there is none to the interrupted message, the person reads why. */
  private async joinReply(chatId: string) {
    try {
      await this.joinRunningReply(chatId);
    } catch {
      return;
    }
    if (this.life.signal.aborted || !this.isUnanswered) return;
    this.thread.add({
      role: 'assistant',
      id: this.noticeId,
      text: '',
      status: { kind: 'failed', error: t('chat.notAnswered') },
      activity: [],
      savedImages: [],
    });
  }

  private async joinRunningReply(chatId: string) {
    const isFree = () => !this.life.signal.aborted && !this.thread.getState().isRunning;
    // Mostly it is the reply that this conversation has just started itself.
    if (!isFree()) return;
    const live = await window.trellane?.runAttach({ orgId: this.orgId, chatId });
    if (!live || !isFree()) return;
    if (live.messageId && live.messageId !== lastOfTalk(this.thread.getState().messages)?.id) {
      const messages = await this.savedMessages(chatId);
      const answered = messages.findIndex(({ id }) => id === live.messageId);
      if (answered < 0 || !isFree()) return;
      // The reply itself may be among them already.
      this.thread.reset(
        messages.filter(
          (message, place) =>
            place <= answered || (message.role === 'assistant' && isUnasked(message.activity)),
        ),
      );
    }
    this.thread.join();
  }

  /** Somebody may have gone on with the conversation on another computer. */
  async readAgain() {
    const chatId = this.chat?.id;
    if (!chatId) return;
    const messages = await this.savedMessages(chatId).catch(() => undefined);
    if (messages && !this.life.signal.aborted) this.show(messages);
  }

  private async savedMessages(chatId: string) {
    const { orgId } = this;
    const { messages } = await ask(chatRequests.messages, { org: orgId, chat: chatId });
    return savedThread(orgId, chatId, messages);
  }
}

/** The beginning of the first message. */
const titleOf = (text: string) =>
  beginningOf(text, TITLE_LENGTH) || t('chat.ChatPanelNewConversation');
