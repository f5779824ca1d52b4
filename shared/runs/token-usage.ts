import { isObject } from '../parsed.ts';

/** Tokens of a reply: fresh input, output, and input that the model read from its cache. */
export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens: number;
}

const count = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;

/** Reads counts from any value; nothing when there is none above zero. */
export function cleanTokenUsage(raw: unknown): TokenUsage | undefined {
  if (!isObject(raw)) return undefined;
  const { inputTokens, outputTokens, cachedInputTokens } = raw;
  const usage = {
    inputTokens: count(inputTokens),
    outputTokens: count(outputTokens),
    cachedInputTokens: count(cachedInputTokens),
  };
  return usage.inputTokens || usage.outputTokens || usage.cachedInputTokens ? usage : undefined;
}
