import { randomUUID } from 'node:crypto';
import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import { replyText } from '../reply-text.ts';
import type { ProviderEvent } from '../turn.ts';

const NATIVE = 'native command';
const HOOKS: Readonly<Record<string, string>> = {
  SessionStart: 'Run your Claude start hook',
  UserPromptSubmit: 'Run your Claude prompt hook',
};

/** The person's own hooks delay a reply, so the activity view names them while they run. */
function hookActivity(line: JsonObject): ProviderEvent | undefined {
  const { type, subtype, hook_id: id, hook_event: event, exit_code: code } = line;
  const known = typeof event === 'string' && Object.hasOwn(HOOKS, event);
  const name = known ? HOOKS[event] : undefined;
  if (type !== 'system' || typeof id !== 'string' || !name) return undefined;
  if (subtype === 'hook_started') return { type: 'activity', id, name, state: 'running' };
  if (subtype === 'hook_response')
    return { type: 'activity', id, name, state: code === 0 ? 'complete' : 'failed' };
}

/** What Claude does: the steps that a line begins or ends. */
export function claudeActivity(line: JsonObject): ProviderEvent[] {
  const hook = hookActivity(line);
  const ended = contentBlocks(line, 'user').flatMap((block): ProviderEvent[] => {
    const { type, tool_use_id: id, is_error: failed } = block;
    if (type !== 'tool_result' || typeof id !== 'string') return [];
    const state = failed === true ? 'failed' : 'complete';
    return [{ type: 'activity', id, name: NATIVE, state }];
  });
  const begun = contentBlocks(line, 'assistant')
    .filter(({ type }) => type === 'tool_use')
    .map(
      ({ id, name }): ProviderEvent => ({
        type: 'activity',
        id: typeof id === 'string' ? id : randomUUID(),
        name: typeof name === 'string' ? name : NATIVE,
        state: 'running',
      }),
    );
  return [...(hook ? [hook] : []), ...ended, ...begun];
}

/** Collects what Claude says to the person. Its helpers speak to Claude itself, and are left out. */
export function claudeReply() {
  const reply = replyText();
  let count = 0;
  /** The message that is being written. */
  let open: string | undefined;
  const next = () => {
    count += 1;
    return String(count);
  };
  return {
    whole: reply.whole,
    /** Answers whether the line has changed the reply. */
    read(line: JsonObject): boolean {
      if (typeof line.parent_tool_use_id === 'string') return false;
      const piece = textDelta(line);
      if (piece !== undefined) {
        open ??= next();
        reply.add(open, piece);
        return true;
      }
      const message = messageText(line) || (reply.whole() ? '' : lastWords(line));
      if (!message) return false;
      reply.set(open ?? next(), message);
      open = undefined;
      return true;
    },
  };
}

/** The piece of text that a line adds to the reply. */
function textDelta({ type, event }: JsonObject): string | undefined {
  if (type !== 'stream_event' || !isObject(event) || event.type !== 'content_block_delta') return;
  const { delta } = event;
  if (isObject(delta) && delta.type === 'text_delta' && typeof delta.text === 'string')
    return delta.text;
}

/** The blocks of a whole message of this sender. */
export function contentBlocks(line: JsonObject, sender: 'assistant' | 'user'): JsonObject[] {
  if (line.type !== sender || !isObject(line.message)) return [];
  const { content } = line.message;
  return Array.isArray(content) ? content.filter(isObject) : [];
}

/** Whether Claude has refused a command because its automatic mode cannot check any. The turn's end says so again. */
export const automaticModeFails = (line: JsonObject) =>
  contentBlocks(line, 'user').some(
    ({ type, content }) =>
      type === 'tool_result' && /^"?Auto mode is unavailable\b/.test(plainText(content)),
  ) ||
  (Array.isArray(line.permission_denials) &&
    line.permission_denials.some((denial) => isObject(denial) && denial.auto_mode_unchecked));

/** Every turn of the tool begins with this line, also one that nobody has asked for. */
export const beginsTurn = ({ type, subtype }: JsonObject) =>
  type === 'system' && subtype === 'init';

const plainText = (content: unknown): string =>
  Array.isArray(content)
    ? content.map((part) => (isObject(part) ? plainText(part.text) : '')).join('\n')
    : typeof content === 'string'
      ? content
      : '';

/** The end of a turn repeats what was said last. */
const lastWords = ({ type, is_error: failed, result }: JsonObject) =>
  type === 'result' && failed !== true && typeof result === 'string' ? result : '';

/** The text of a whole message of the model, which stands for all the pieces before. */
const messageText = (line: JsonObject) =>
  contentBlocks(line, 'assistant')
    .filter((block) => block.type === 'text')
    .map(({ text }) => (typeof text === 'string' ? text : ''))
    .join('\n');
