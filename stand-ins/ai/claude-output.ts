import { randomUUID } from 'node:crypto';
import { limitEnd, REFUSALS, type Refusal, sentenceOf } from './refusals.ts';

type Json = Record<string, unknown>;

export const print = (line: Json) => process.stdout.write(`${JSON.stringify(line)}\n`);

/**
 * Writes one answer in the form of Claude Code's stream: a message ends with each use of a tool, its text comes in
 * pieces first and then whole, every whole line holds one block, and the end repeats the last words alone.
 */
export function messageStream(promptLength: number) {
  const input = { input_tokens: Math.ceil(promptLength / 4), cache_read_input_tokens: 0 };
  let written = 0;
  let lastWords = '';
  let message: { id: string; text: string } | undefined;
  const event = (value: Json) => print({ type: 'stream_event', event: value });
  const tokens = (length: number) => ({ ...input, output_tokens: Math.ceil(length / 4) });

  function begun() {
    if (!message) {
      message = { id: `msg_${randomUUID()}`, text: '' };
      event({ type: 'message_start', message: { id: message.id, usage: tokens(0) } });
    }
    return message;
  }
  function wholeBlock(block: Json) {
    const { id, text } = begun();
    print({ type: 'assistant', message: { id, usage: tokens(text.length), content: [block] } });
  }
  function endText() {
    if (!message?.text) return;
    lastWords = message.text;
    wholeBlock({ type: 'text', text: message.text });
    event({ type: 'content_block_stop', index: 0 });
  }
  function endMessage() {
    if (message) event({ type: 'message_delta', usage: tokens(message.text.length) });
    message = undefined;
  }

  return {
    say(piece: string) {
      const current = begun();
      if (!current.text) event({ type: 'content_block_start', index: 0 });
      current.text += piece;
      written += piece.length;
      const delta = { type: 'text_delta', text: piece };
      event({ type: 'content_block_delta', index: 0, delta });
    },
    toolBegins(id: string, name: string, toolInput: Json) {
      endText();
      wholeBlock({ type: 'tool_use', id, name, input: toolInput });
      endMessage();
    },
    toolEnds(toolId: string, failed: boolean, result: string) {
      const content = [
        { type: 'tool_result', tool_use_id: toolId, is_error: failed, content: result },
      ];
      print({ type: 'user', message: { role: 'user', content } });
    },
    /** With what says more about the end, such as what has caused the turn. */
    end(more: Json = {}) {
      endText();
      endMessage();
      const ending = { subtype: 'success', is_error: false, result: lastWords };
      print({ type: 'result', ...ending, usage: tokens(written), ...more });
    },
    /** At a limit a line of its own comes first; then the tool says what happened itself, in place of the model. */
    refuse(refusal: Refusal) {
      const { error, status, ...more } = REFUSALS[refusal];
      const said = sentenceOf(refusal);
      if ('limit' in more) {
        const limit = {
          rateLimitType: more.limit,
          resetsAt: Math.floor(limitEnd().getTime() / 1000),
        };
        print({
          type: 'rate_limit_event',
          rate_limit_info: { status: 'rejected', ...limit, isUsingOverage: false },
        });
      }
      const content = [{ type: 'text', text: said }];
      const message = { id: randomUUID(), model: '<synthetic>', content };
      print({ type: 'assistant', error, message });
      const ending = { subtype: 'success', is_error: true, api_error_status: status };
      print({ type: 'result', ...ending, result: said });
    },
  };
}
