import type { ChatImage } from '../../../shared/cloud/index.ts';
import {
  type AssistantMessage,
  lastOfTalk,
  type ReplyOutcome,
  type ReplyUpdate,
  ResponseEnded,
  savedIdOf,
  type ThreadMessage,
  type UserMessage,
} from './messages.ts';
import type { GOES_ON } from './run-reader.ts';

/** A growing text is published this often: readers see it flow, and the window has time for them. */
const PUBLISH_EVERY = 50;
/** A long one takes a while to draw, and the pause before the next time is so many times as long. */
const PAUSE_AFTER_DRAWING = 4;

type ThreadState = {
  messages: readonly ThreadMessage[];
  isRunning: boolean;
  /** Messages that wait for the running reply, the oldest first. */
  queue: readonly UserMessage[];
};

/** Writes the reply to a message. The thread stays busy until it has returned. */
export type Answer = (request: {
  message: UserMessage;
  signal: AbortSignal;
  /** The reply is running already, elsewhere. */
  joins: boolean;
}) => AsyncGenerator<ReplyUpdate, ReplyOutcome>;

/** The messages of one conversation: one reply at a time, later messages wait for their turn. */
export class Thread {
  private state: ThreadState;
  private listeners = new Set<() => void>();
  private abort = new AbortController();
  private publishing: ReturnType<typeof setTimeout> | undefined;
  /** How long the window took to draw the last change. */
  private drawing = 0;
  private readonly answer: Answer;
  private readonly onEndedElsewhere: () => void;

  constructor(
    messages: readonly ThreadMessage[],
    answer: Answer,
    /** Called when a reply that was to be joined had already ended. */
    onEndedElsewhere: () => void,
  ) {
    this.state = { messages, isRunning: false, queue: [] };
    this.answer = answer;
    this.onEndedElsewhere = onEndedElsewhere;
  }

  getState = () => this.state;

  /** Also between a reply and what has waited for its end. */
  get isBusy() {
    return this.state.isRunning || this.state.queue.length > 0;
  }

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  /** Sends a message of the person, at once or after the replies before it. */
  send(text: string, images: readonly ChatImage[] = [], id: string = crypto.randomUUID()) {
    const message: UserMessage = {
      role: 'user',
      id,
      text,
      images,
      savedImages: [],
    };
    if (this.state.isRunning) this.change({ queue: [...this.state.queue, message] });
    else this.start(message);
  }

  removeQueued(id: string) {
    this.change({ queue: this.state.queue.filter((message) => message.id !== id) });
  }

  /** Shows what the AI has said by itself: before the reply that is being written. */
  add(message: AssistantMessage) {
    const { messages, isRunning } = this.state;
    if (messages.some((known) => savedIdOf(known) === message.id)) return;
    this.change({ messages: messages.toSpliced(messages.length - Number(isRunning), 0, message) });
  }

  /** Shows the reply that is running elsewhere to the last message. */
  join() {
    const last = lastOfTalk(this.state.messages);
    if (!this.state.isRunning && last?.role === 'user') this.run(last, true);
  }

  /** Shows other messages; not while a reply runs. */
  reset(messages: readonly ThreadMessage[]) {
    if (!this.state.isRunning) this.change({ messages });
  }

  /** Ends the running reply, unless that is the reason why it isn't, and forgets what waits for it. */
  cancel(reason?: typeof GOES_ON) {
    this.change({ queue: [] });
    this.abort.abort(reason);
  }

  private start(message: UserMessage) {
    this.change({ messages: [...this.state.messages, message] });
    this.run(message, false);
  }

  private async run(message: UserMessage, joins: boolean) {
    const reply: AssistantMessage = {
      role: 'assistant',
      id: crypto.randomUUID(),
      text: '',
      status: { kind: 'running' },
      activity: [],
      savedImages: [],
      startedAt: Date.now(),
    };
    this.abort = new AbortController();
    this.change({ isRunning: true, messages: [...this.state.messages, reply] });
    const request = { message, joins, signal: this.abort.signal };
    let endedElsewhere = false;
    try {
      const status = await this.follow(reply.id, this.answer(request));
      this.update(reply.id, { status, endedAt: Date.now() });
    } catch (failure) {
      if (!(failure instanceof ResponseEnded)) throw failure;
      endedElsewhere = true;
      this.change({ messages: this.state.messages.filter(({ id }) => id !== reply.id) });
    }
    this.goOn();
    if (endedElsewhere) this.onEndedElsewhere();
  }

  private async follow(id: string, updates: ReturnType<Answer>): Promise<ReplyOutcome> {
    for (;;) {
      const next = await updates.next();
      if (next.done) return next.value;
      this.update(id, next.value, PUBLISH_EVERY);
    }
  }

  /** Starts the oldest waiting message in the same moment, so that the thread is not idle between. */
  private goOn() {
    const [next, ...queue] = this.state.queue;
    if (!next) return this.change({ isRunning: false });
    this.state = { ...this.state, queue };
    this.start(next);
  }

  private update(id: string, fields: Partial<AssistantMessage>, publishWithin = 0) {
    const messages = this.state.messages.map((message) =>
      message.id === id && message.role === 'assistant' ? { ...message, ...fields } : message,
    );
    this.change({ messages }, publishWithin);
  }

  private change(fields: Partial<ThreadState>, publishWithin = 0) {
    this.state = { ...this.state, ...fields };
    const pause = Math.max(publishWithin, this.drawing * PAUSE_AFTER_DRAWING);
    if (publishWithin) this.publishing ??= setTimeout(this.publish, pause);
    else this.publish();
  }

  private publish = () => {
    clearTimeout(this.publishing);
    this.publishing = undefined;
    const begun = performance.now();
    for (const listener of this.listeners) listener();
    // All drawing is done before the next task.
    setTimeout(() => {
      this.drawing = performance.now() - begun;
    });
  };
}
