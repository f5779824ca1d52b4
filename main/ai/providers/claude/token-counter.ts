import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import type { TokenUsage } from '../../../../shared/runs/index.ts';

const FIELDS = [
  'input_tokens',
  'output_tokens',
  'cache_creation_input_tokens',
  'cache_read_input_tokens',
];
const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;
const NOTHING: TokenUsage = { inputTokens: 0, outputTokens: 0, cachedInputTokens: 0 };

const combined = (one: TokenUsage, other: TokenUsage, join: (a: number, b: number) => number) => ({
  inputTokens: join(one.inputTokens, other.inputTokens),
  outputTokens: join(one.outputTokens, other.outputTokens),
  cachedInputTokens: join(one.cachedInputTokens, other.cachedInputTokens),
});

/** Claude's counts as the app counts; nothing when there is none among them. */
function converted(usage: unknown): TokenUsage | undefined {
  if (!isObject(usage) || !FIELDS.some((field) => isCount(usage[field]))) return undefined;
  const [input = 0, output = 0, written = 0, read = 0] = FIELDS.map((field) => {
    const value = usage[field];
    return isCount(value) ? value : 0;
  });
  return { inputTokens: input + written, outputTokens: output, cachedInputTokens: read };
}

/**
 * Adds up a turn's tokens from the lines of its output. Claude repeats the counts of a message while it
 * grows, so the largest of each message counts.
 */
export function claudeTokenCounter() {
  const messages = new Map<string, TokenUsage>();
  let current: unknown = '';
  let final: TokenUsage | undefined;
  let told = '';

  function note(id: unknown, usage: unknown) {
    const counts = converted(usage);
    if (typeof id !== 'string' || !id || !counts) return;
    messages.set(id, combined(messages.get(id) ?? NOTHING, counts, Math.max));
  }

  /** Whether the line says anything about tokens. */
  function read(line: JsonObject): boolean {
    const event = line.type === 'stream_event' && isObject(line.event) ? line.event : {};
    const message = isObject(line.message) ? line.message : {};
    if (event.type === 'message_start') {
      const begun = isObject(event.message) ? event.message : {};
      current = begun.id;
      note(current, begun.usage);
    } else if (event.type === 'message_delta') note(current, event.usage);
    else if (line.type === 'assistant') note(message.id, message.usage);
    else if (line.type === 'result' && converted(line.usage)) final = converted(line.usage);
    else return false;
    return true;
  }

  return {
    /** The turn's totals, when the line has changed them. */
    take(line: JsonObject): TokenUsage | undefined {
      if (!read(line) || (!messages.size && !final)) return undefined;
      const sum = [...messages.values()].reduce(
        (total, usage) => combined(total, usage, (a, b) => a + b),
        NOTHING,
      );
      const totals = final ? combined(sum, final, Math.max) : sum;
      const key = JSON.stringify(totals);
      if (key === told) return undefined;
      told = key;
      return totals;
    },
  };
}
