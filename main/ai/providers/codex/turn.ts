import { z } from 'zod';
import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import { commandsBehind } from '../../../website-access/relay/index.ts';
import { defines } from '../../tool-group/index.ts';
import { runtimeIdle } from '../idle.ts';
import { resetIn, turnFailure } from '../limits.ts';
import type { ProviderSessions } from '../sessions.ts';
import type { ProviderRunOptions } from '../turn.ts';
import type { CodexConnection } from './connection.ts';
import { codexTurnFailure } from './failure.ts';
import { codexToolResult } from './input.ts';
import { codexOutput } from './output.ts';
import { unsupportedItem } from './restricted-items.ts';
import type { CodexThread, RunKind } from './thread.ts';

const toolCall = z.object({
  threadId: z.string(),
  tool: z.string(),
  arguments: z.unknown().optional(),
});

/** Of all that are used up, by their names. */
const endOfLimits = (limits: unknown) =>
  Math.max(
    0,
    ...Object.values(Object(limits))
      .filter((limit) => Object(limit).usedPercent >= 100)
      .map(resetIn),
  );

interface TurnParts {
  connection: CodexConnection;
  options: ProviderRunOptions;
  kind: RunKind;
  sessions: ProviderSessions;
  thread: CodexThread | undefined;
}

/** One turn on a connection, from its set-up to the one "done". */
export class CodexTurn {
  /** None until it is started. */
  thread: CodexThread | undefined;
  readonly #connection: CodexConnection;
  readonly #options: ProviderRunOptions;
  readonly #kind: RunKind;
  readonly #sessions: ProviderSessions;
  readonly #output: ReturnType<typeof codexOutput>;
  /** Only a restricted run may not be silent for long. */
  readonly #idle: ReturnType<typeof runtimeIdle> | undefined;
  /** Known once Codex works on the turn. */
  #id: string | undefined;
  /** What Codex has said before that; it can come in one piece with the answer that names the turn. */
  readonly #early: [method: string, params: JsonObject][] = [];
  /** Those that run, by their ids. */
  readonly #steps = new Map<unknown, JsonObject>();
  #over = false;
  /** When the account may work again, where it has used up what it may. */
  #resetsAt = 0;
  /** Why the set-up cannot go on. */
  #obstacle: unknown;

  constructor({ connection, options, kind, sessions, thread }: TurnParts) {
    this.#connection = connection;
    this.#options = options;
    this.#kind = kind;
    this.#sessions = sessions;
    this.thread = thread;
    this.#output = codexOutput(options, kind);
    if (kind === 'restricted')
      this.#idle = runtimeIdle(() =>
        this.#fail(
          'ChatGPT stopped producing activity. Your conversation is saved; you can retry.',
        ),
      );
    const { signal, onInteraction } = options;
    connection.onFailure = (message) => this.#fail(message);
    connection.onNotification = (method, params) => this.#read(method, params);
    connection.onToolCall = (params) => this.#callTool(params);
    connection.onRequest =
      onInteraction &&
      (async (method, params) => {
        const answer = await onInteraction(method, isObject(params) ? this.#whole(params) : params);
        if (this.#over) throw new Error('This response has ended.');
        return answer;
      });
    signal.addEventListener('abort', this.cancel, { once: true });
    if (signal.aborted) this.cancel();
  }

  /**
   * A request names the step that waits for it; what that step does was told when it began. Its folder says something
   * only where it is another one than the turn's own.
   */
  #whole({ cwd, ...params }: JsonObject): JsonObject {
    const item = this.#steps.get(params.itemId);
    const { command = item?.command } = params;
    const line = Array.isArray(command) ? command.join(' ') : command;
    const serverCommand = commandsBehind(line, this.#options.cwd);
    return {
      ...params,
      ...(item && { item }),
      ...(cwd !== this.#options.cwd && { cwd }),
      ...(serverCommand && { serverCommand }),
    };
  }

  /** Codex has taken the turn on. Fails when it was stopped or went wrong in the same moment. */
  begin(id: string) {
    if (this.#obstacle) throw this.#obstacle;
    this.#id = id;
    for (const [method, params] of this.#early) this.#read(method, params);
  }

  readonly cancel = () => {
    if (this.#over) return;
    if (!this.#id) return this.#abandon(this.#options.signal.reason);
    this.#connection
      .request('turn/interrupt', { threadId: this.thread?.id, turnId: this.#id })
      .catch(() => {});
    this.#end({ canceled: true });
  };

  /** Gives the set-up up, and answers the reason to tell. */
  giveUp(error: unknown): unknown {
    if (!this.#over) this.#abandon(error);
    return this.#obstacle ?? error;
  }

  /** Nobody has seen a turn that was never taken on, so it ends without events. */
  #abandon(reason: unknown) {
    this.#obstacle = reason;
    this.#release();
    this.#drop();
  }

  #fail(message: string) {
    if (this.#over) return;
    if (this.#id) this.#end({ error: message, canceled: true });
    else this.#abandon(new Error(message));
  }

  #end({ error, canceled }: { error?: string; canceled: boolean }) {
    const { onEvent } = this.#options;
    this.#release();
    if (canceled) this.#drop();
    else this.#retain();
    if (error !== undefined) onEvent(turnFailure(error, this.#resetsAt));
    onEvent({ type: 'done', text: this.#output.text(), canceled });
  }

  #release() {
    this.#over = true;
    this.#idle?.stop();
    this.#options.signal.removeEventListener('abort', this.cancel);
  }

  #drop() {
    const { session } = this.#options;
    if (session && this.thread) this.#sessions.forgetProviderSession(session.key, this.thread);
    this.#connection.close();
  }

  /** Leaves Codex running for the conversation's next turn. */
  #retain() {
    const { session } = this.#options;
    const { thread } = this;
    if (!session || !thread) return this.#drop();
    // Nothing that stays may hold on to the turn, with all that its tools have kept.
    const connection = this.#connection;
    const sessions = this.#sessions;
    connection.onNotification = undefined;
    connection.onRequest = undefined;
    connection.onToolCall = async () => {
      throw new Error('No active admitted turn.');
    };
    connection.onFailure = () => sessions.forgetProviderSession(session.key, thread);
    sessions.retainProviderSession(session.key, session.nextMessageId);
  }

  #read(method: string, params: JsonObject) {
    const { item } = params;
    // Requests can come in that piece, too, and wait for nothing.
    if (isObject(item) && method === 'item/started') this.#steps.set(item.id, item);
    if (isObject(item) && method === 'item/completed') this.#steps.delete(item.id);
    if (!this.#id) {
      this.#early.push([method, params]);
      return;
    }
    if (method === 'account/rateLimits/updated') this.#resetsAt = endOfLimits(params.rateLimits);
    if (this.#over || params.threadId !== this.thread?.id) return;
    this.#idle?.touch();
    this.#output.read(method, params, this.#id);
    if (method === 'item/started' && this.#kind === 'restricted') {
      const kind = unsupportedItem(item, this.#options.tools !== undefined);
      if (kind)
        this.#fail(`Codex stopped after an unsupported event (${kind}). Your progress is saved.`);
    }
    if (method === 'turn/completed' && isObject(params.turn)) this.#complete(params.turn);
  }

  #complete({ status, error }: JsonObject) {
    if (status === 'failed') this.#end({ error: codexTurnFailure(error), canceled: true });
    else this.#end({ canceled: status === 'interrupted' });
  }

  async #callTool(params: JsonObject) {
    const { tools, signal } = this.#options;
    const call = toolCall.parse(params);
    if (this.#over || signal.aborted || call.threadId !== this.thread?.id || !tools)
      throw new Error('Project tool admission denied.');
    if (!defines(tools, call.tool)) throw new Error('Project tool admission denied.');
    this.#idle?.touch();
    const result = await tools.call(call.tool, call.arguments);
    this.#idle?.touch();
    signal.throwIfAborted();
    return codexToolResult(result);
  }
}
