import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MODEL_UNAVAILABLE } from '../../../shared/cloud/index.ts';
import { SIGNED_OUT } from '../../ai/providers/index.ts';
import type { Attempt } from './attempt.ts';
import { usableTool } from './usable-tool.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const SECONDS = 1000;
const WORKS = { installed: true, connected: true, models: [{ id: 'one' }] };
const LATE = { installed: true, connected: false, models: [], mayComeBack: true };
const AWAY = { ...LATE, installed: false };
/** It has said who is signed in, and not which models there are. */
const HALF = { ...LATE, connected: true };
const SIGNED_OFF = { installed: true, connected: false, models: [], isSignedOut: true };
const OUTDATED = { installed: true, connected: false, models: [] };
const OTHERS = { ...WORKS, models: [{ id: 'two' }] };

/** Each look takes some seconds, and the last answer stays. */
function look(answers: readonly object[], seconds: number) {
  const ending = new AbortController();
  const waiting = [...answers];
  const stages: string[] = [];
  const status = async () => {
    await new Promise((resolve) => setTimeout(resolve, seconds * SECONDS));
    return { id: 'codex', name: 'ChatGPT', ...(waiting.length > 1 ? waiting.shift() : waiting[0]) };
  };
  const attempt = {
    options: { aiTools: { status, noteSignedOut() {} } },
    task: { selection: { provider: 'codex', model: 'one' } },
    signal: ending.signal,
    stage: async (text: string) => stages.push(text),
  } as unknown as Attempt;
  const start = Date.now();
  const after = () => Math.round((Date.now() - start) / SECONDS);
  const ended = usableTool(attempt).then(
    () => ({ error: undefined, after: after() }),
    (error: Error) => ({ error: error.message, after: after() }),
  );
  return { ending, ended, stages };
}

test.each<[string, object[], number, string | undefined, number]>([
  ['works', [WORKS], 1, undefined, 1],
  ['is late three times', [LATE, LATE, LATE, WORKS], 10, undefined, 55],
  ['is away for a minute', [...Array(12).fill(AWAY), WORKS], 0, undefined, 60],
  ['does not tell its models at first', [HALF, WORKS], 1, undefined, 7],
  ['stays away', [AWAY], 0, MODEL_UNAVAILABLE, 120],
  ['never answers', [LATE], 10, MODEL_UNAVAILABLE, 130],
  ['is signed out', [SIGNED_OFF], 1, SIGNED_OUT.codex, 1],
  ['is late, and then signed out', [LATE, SIGNED_OFF], 1, SIGNED_OUT.codex, 7],
  ['is too old', [OUTDATED], 1, MODEL_UNAVAILABLE, 1],
  ['lacks the model', [OTHERS], 1, MODEL_UNAVAILABLE, 1],
])('an AI tool that %s', async (_, answers, seconds, error, after) => {
  const { ended, stages } = look(answers, seconds);
  await vi.advanceTimersByTimeAsync(200 * SECONDS);
  expect(await ended).toEqual({ error, after });
  const waits = after > seconds ? ['Waiting until ChatGPT answers on this computer.'] : [];
  expect(stages).toEqual(waits);
});

test('whoever stops the Action doesn’t wait for its AI tool', async () => {
  const { ending, ended } = look([AWAY], 0);
  await vi.advanceTimersByTimeAsync(7 * SECONDS);
  ending.abort();
  await vi.advanceTimersByTimeAsync(0);
  expect(await ended).toMatchObject({ after: 7 });
});
