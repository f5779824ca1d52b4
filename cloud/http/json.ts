import { setImmediate as turn } from 'node:timers/promises';
import type { Context } from 'hono';

/** So many items of a list are written at once: far longer texts take several times as long for each item. */
const PART = 50;

/** Answers with JSON. While a long list is written, other people's requests get their turn. */
export function json(context: Context, answer: object): Response {
  const isLong = Object.values(answer).some((value) => Array.isArray(value) && value.length > PART);
  if (!isLong) return context.json(answer);
  const parts = partsOf(answer);
  const encoder = new TextEncoder();
  const bytes = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { value, done } = await parts.next();
      if (done) controller.close();
      else controller.enqueue(encoder.encode(value));
    },
  });
  return context.body(bytes, 200, { 'Content-Type': 'application/json' });
}

async function* partsOf(answer: object): AsyncGenerator<string> {
  let text = '{';
  for (const [name, value] of Object.entries(answer)) {
    if (value === undefined) continue;
    text += `${text === '{' ? '' : ','}${JSON.stringify(name)}:`;
    if (!Array.isArray(value) || value.length <= PART) {
      text += JSON.stringify(value);
      continue;
    }
    for (let start = 0; start < value.length; start += PART) {
      const items = JSON.stringify(value.slice(start, start + PART)).slice(1, -1);
      yield `${text}${start ? ',' : '['}${items}`;
      text = '';
      await turn();
    }
    text = ']';
  }
  yield `${text}}`;
}
