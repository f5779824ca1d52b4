import { randomUUID } from 'node:crypto';

type Json = Record<string, unknown>;

export const print = (line: Json) => process.stdout.write(`${JSON.stringify(line)}\n`);

/** Writes one answer in the form of Claude Code's stream: pieces first, then the whole message. */
export function messageStream(promptLength: number) {
  const id = `msg_${randomUUID()}`;
  const usage = { input_tokens: Math.ceil(promptLength / 4), cache_read_input_tokens: 0 };
  let text = '';
  const counted = () => ({ ...usage, output_tokens: Math.ceil(text.length / 4) });
  const event = (value: Json) => print({ type: 'stream_event', event: value });
  event({ type: 'message_start', message: { id, usage } });

  return {
    say(piece: string) {
      text += piece;
      event({ type: 'content_block_delta', delta: { type: 'text_delta', text: piece } });
    },
    toolBegins(toolId: string, name: string, input: Json) {
      const content = [{ type: 'tool_use', id: toolId, name, input }];
      print({ type: 'assistant', message: { id: `msg_${randomUUID()}`, content } });
    },
    toolEnds(toolId: string, failed: boolean, result: string) {
      const content = [
        { type: 'tool_result', tool_use_id: toolId, is_error: failed, content: result },
      ];
      print({ type: 'user', message: { role: 'user', content } });
    },
    end() {
      event({ type: 'message_delta', usage: { output_tokens: counted().output_tokens } });
      if (text)
        print({
          type: 'assistant',
          message: { id, usage: counted(), content: [{ type: 'text', text }] },
        });
      print({
        type: 'result',
        subtype: 'success',
        is_error: false,
        result: text,
        usage: counted(),
      });
    },
    fail(reason: string) {
      print({ type: 'result', subtype: 'error', is_error: true, result: reason, errors: [] });
    },
  };
}
