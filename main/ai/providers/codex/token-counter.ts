import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import type { TokenUsage } from '../../../../shared/runs/index.ts';

const count = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;

/** Codex counts cached input among the input; the app counts it apart. */
function codexUsage(raw: unknown): TokenUsage {
  const { inputTokens, outputTokens, cachedInputTokens } = isObject(raw) ? raw : {};
  const input = count(inputTokens);
  const cached = Math.min(count(cachedInputTokens), input);
  return {
    inputTokens: input - cached,
    outputTokens: count(outputTokens),
    cachedInputTokens: cached,
  };
}

const difference = (total: TokenUsage, part: TokenUsage): TokenUsage => ({
  inputTokens: Math.max(0, total.inputTokens - part.inputTokens),
  outputTokens: Math.max(0, total.outputTokens - part.outputTokens),
  cachedInputTokens: Math.max(0, total.cachedInputTokens - part.cachedInputTokens),
});

/** Counts one turn of a thread. Codex tells the totals of the whole thread, earlier turns included. */
export function codexTokenCounter() {
  let before: TokenUsage | undefined;
  let told: string | undefined;
  return {
    /** The turn's totals, when they have changed. */
    take({ tokenUsage }: JsonObject): TokenUsage | undefined {
      if (!isObject(tokenUsage) || !tokenUsage.total) return undefined;
      const total = codexUsage(tokenUsage.total);
      before ??= difference(total, codexUsage(tokenUsage.last));
      const turn = difference(total, before);
      const key = JSON.stringify(turn);
      if (key === told) return undefined;
      told = key;
      return turn;
    },
  };
}
