import { randomUUID } from 'node:crypto';
import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import { jsonLineReader } from '../lines.ts';
import { type ProcessLaunch, startProcess, type ToolProcess } from '../process.ts';
import type { RetainedSession } from '../sessions.ts';
import type { ProviderRunOptions, SessionDescriptor } from '../turn.ts';
import { controlAnswer, controlRefusal, ordinaryPermissions, userMessage } from './input.ts';
import {
  automaticModeFails,
  claudeHookActivity,
  claudeReply,
  claudeResponseError,
  contentBlocks,
} from './output.ts';
import { claudeTokenCounter } from './token-counter.ts';

export type SessionRunOptions = ProviderRunOptions & { session: SessionDescriptor };

interface ClaudeTurn {
  readonly options: SessionRunOptions;
  readonly tokens: ReturnType<typeof claudeTokenCounter>;
  readonly reply: ReturnType<typeof claudeReply>;
  readonly cancel: () => void;
  /** Claude has refused commands that the person may still permit. */
  refused: boolean;
  /** Claude was told to run them again. */
  ranAgain: boolean;
}

export interface SessionSetup {
  /** The person's own instructions and plugins are kept out. */
  readonly isolated: boolean;
  /** Claude decides by itself what it may do. */
  readonly auto: boolean;
}

interface SessionParts {
  setup: SessionSetup;
  launch: ProcessLaunch;
  /** Removes what the tool reads only when it starts. */
  started(): void;
  /** Closes everything that lives as long as the session. */
  closed(): void;
  /** A completed turn leaves the session to the next one; any other end of a turn ends it. */
  retain(descriptor: SessionDescriptor): void;
  forget(session: ClaudeSession): void;
  /** Claude's automatic mode does not work for this account. */
  automaticModeFailed(): void;
}

const RUN_AGAIN =
  'The automatic permission mode is not available here. It is off now, and the person is asked instead. Run the refused commands again where the request still needs them.';

const ENDS = {
  start: 'Claude Code could not be started.',
  exit: 'Claude Code stopped before completing this response.',
  input: 'Claude Code could not accept this message.',
} as const;

/** One Claude Code process that carries a conversation, one turn at a time. */
export class ClaudeSession implements RetainedSession {
  readonly isolated: boolean;
  auto: boolean;
  /** The turn that runs now. */
  turn: ClaudeTurn | undefined;
  readonly #parts: SessionParts;
  readonly #process: ToolProcess;
  #closed = false;

  constructor(parts: SessionParts) {
    this.#parts = parts;
    this.isolated = parts.setup.isolated;
    this.auto = parts.setup.auto;
    this.#process = startProcess(parts.launch, {
      onOutput: jsonLineReader((line) => {
        if (this.turn) this.#read(line, this.turn);
      }),
      onEnd: ({ cause }) => {
        const { turn } = this;
        if (turn) this.#end(turn, { error: ENDS[cause] });
        else this.#drop();
      },
    });
  }

  /** Starts a turn. One that is continued sends only what the tool does not know yet. */
  send(options: SessionRunOptions, continued: boolean): () => void {
    if (this.#closed || this.turn) throw new Error('This Claude session is no longer available.');
    const { signal, session, prompt, images, continuedImages } = options;
    signal.throwIfAborted();
    const cancel = () => this.#end(turn, { canceled: true });
    const turn: ClaudeTurn = {
      options,
      tokens: claudeTokenCounter(),
      reply: claudeReply(),
      cancel,
      refused: false,
      ranAgain: false,
    };
    this.turn = turn;
    signal.addEventListener('abort', cancel, { once: true });
    this.#process.write(
      continued
        ? userMessage(session.promptWhenContinued, continuedImages)
        : userMessage(prompt, images),
    );
    return cancel;
  }

  takesInput = () => this.#process.takesInput();

  close() {
    if (this.#closed) return;
    this.#closed = true;
    this.#parts.closed();
    this.#process.stop();
  }

  #read(line: JsonObject, turn: ClaudeTurn) {
    const { onEvent } = turn.options;
    const usage = turn.tokens.take(line);
    if (usage) onEvent({ type: 'usage', usage });

    if (automaticModeFails(line)) {
      if (this.auto) this.#process.write(ordinaryPermissions());
      this.auto = false;
      turn.refused = true;
      this.#parts.automaticModeFailed();
    }
    if (line.type === 'control_request') {
      // Claude has tried again by itself.
      turn.refused = false;
      const { request_id: id, request } = line;
      if (typeof id === 'string' && isObject(request)) void this.#answer(id, request, turn);
      return;
    }
    const hook = claudeHookActivity(line);
    if (hook) onEvent(hook);
    for (const { type, tool_use_id: id, is_error: failed } of contentBlocks(line, 'user'))
      if (type === 'tool_result' && typeof id === 'string') {
        const state = failed === true ? 'failed' : 'complete';
        onEvent({ type: 'activity', id, name: 'native command', state });
      }
    for (const { type, id, name } of contentBlocks(line, 'assistant'))
      if (type === 'tool_use')
        onEvent({
          type: 'activity',
          id: typeof id === 'string' ? id : randomUUID(),
          name: typeof name === 'string' ? name : 'native command',
          state: 'running',
        });

    if (turn.reply.read(line)) onEvent({ type: 'text', text: turn.reply.whole() });
    if (line.type !== 'result') return;
    this.#parts.started();
    const failed = line.is_error === true;
    if (turn.refused && !turn.ranAgain && !failed) {
      turn.refused = false;
      turn.ranAgain = true;
      this.#process.write(userMessage(RUN_AGAIN));
      return;
    }
    this.#end(turn, failed ? { error: claudeResponseError(line, turn.reply.whole()) } : {});
  }

  /** Asks the person. What they answer after the turn's end is dropped. */
  async #answer(id: string, request: JsonObject, turn: ClaudeTurn) {
    const { onInteraction, signal } = turn.options;
    try {
      if (!onInteraction) throw new Error('This run cannot show questions to the person yet.');
      const answer = await onInteraction(`claude/${request.subtype}`, request);
      if (this.turn !== turn || this.#closed) return;
      if (switchesToAuto(answer)) this.auto = true;
      this.#process.write(controlAnswer(id, answer));
    } catch (error) {
      if (this.#closed) return;
      const reason = error instanceof Error ? error.message : '';
      this.#process.write(
        controlRefusal(
          id,
          signal.aborted
            ? 'The person stopped this response.'
            : reason || 'Trellane could not answer this request.',
        ),
      );
    }
  }

  #end(turn: ClaudeTurn, { error, canceled = false }: { error?: string; canceled?: boolean }) {
    if (this.turn !== turn) return;
    const { signal, session, onEvent } = turn.options;
    this.turn = undefined;
    signal.removeEventListener('abort', turn.cancel);
    const broken = canceled || error !== undefined;
    // A tool that refuses on in the ordinary mode makes room for a new one.
    if (broken || turn.refused) this.#drop();
    else this.#parts.retain(session);
    if (error !== undefined) onEvent({ type: 'error', message: error });
    onEvent({ type: 'done', text: turn.reply.whole(), canceled: broken });
  }

  #drop() {
    this.#parts.forget(this);
    this.close();
  }
}

/** The person let Claude decide by itself for the rest of the session. */
const switchesToAuto = (answer: unknown) =>
  isObject(answer) &&
  Array.isArray(answer.updatedPermissions) &&
  answer.updatedPermissions.some(
    (change) => isObject(change) && change.type === 'setMode' && change.mode === 'auto',
  );
