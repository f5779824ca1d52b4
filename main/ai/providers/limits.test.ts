import { expect, test, vi } from 'vitest';
import { AT_LIMIT, createLimits, ENDED, resetIn, turnFailure } from './limits.ts';
import type { ProviderAdapter, ProviderEvent, ProviderRunOptions } from './turn.ts';

const USED_UP = AT_LIMIT.codexPlan;
const failed = { type: 'done', text: '', canceled: true } as const;
const worked = { ...failed, canceled: false };

/** A computer whose AI says these things, one turn after the other. */
function computer() {
  let says: ProviderEvent[] = [];
  let turns = 0;
  let told = {};
  const adapter = {
    async startTurn({ onEvent }: ProviderRunOptions) {
      turns++;
      for (const event of says) onEvent(event);
      return () => {};
    },
    status: async () => ({ models: [{ id: 'large' }, { id: 'small', isDefault: true }], ...told }),
    signIn: async () => {},
  } as unknown as ProviderAdapter;
  const { adapters, limits, lookAgain } = createLimits({ codex: adapter, 'claude-code': adapter });
  const selection = { provider: 'codex', model: 'small' };
  return {
    adapters,
    turns: () => turns,
    tells: (status: object) => {
      told = status;
    },
    will: (...events: ProviderEvent[]) => {
      says = events;
    },
    async turn(...events: ProviderEvent[]) {
      says = events;
      await adapters.codex.startTurn({ selection, onEvent() {} } as unknown as ProviderRunOptions);
      return limits();
    },
    limits,
    lookAgain: () => lookAgain(['codex'], '/', new AbortController().signal),
  };
}

test('a computer knows which of its AIs is at its limit, until that has worked again', async () => {
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 1) });
  const { turn } = computer();
  const nothing = { limits: {}, modelLimits: {}, ended: {} };
  expect(await turn(turnFailure('Crashed.'), failed)).toEqual(nothing);
  const inAnHour = '2030-01-01T01:00:00.000Z';
  expect(await turn(turnFailure(USED_UP), failed)).toMatchObject({ limits: { codex: inAnHour } });
  const reset = resetIn({ resetsAt: Date.UTC(2030, 0, 3) / 1000 });
  const later = '2030-01-03T00:00:00.000Z';
  expect(await turn(turnFailure(USED_UP, reset), failed)).toMatchObject({
    limits: { codex: later },
  });
  expect(await turn(worked)).toMatchObject({ limits: { codex: null } });
  expect(await turn(turnFailure(AT_LIMIT.claudeModel, reset), failed)).toMatchObject({
    limits: { codex: null },
    modelLimits: { 'codex/small': later },
  });
  vi.useRealTimers();
});

test('an account that has ended is asked for a word now and then, until it works or its person signs in', async () => {
  vi.useFakeTimers();
  const { adapters, turn, turns, will, limits, lookAgain } = computer();
  const ended = turnFailure(ENDED.codexLogin);
  expect(await turn(ended, failed)).toMatchObject({ ended: { codex: 'login' } });
  for (const _ of 'abc') await lookAgain();
  expect(turns()).toBe(2);
  expect(limits().ended).toEqual({ codex: 'login' });
  await adapters.codex.signIn(new AbortController().signal);
  expect(limits()).toMatchObject({ ended: { codex: null }, modelLimits: { 'codex/large': null } });

  await turn(ended, failed);
  vi.advanceTimersByTime(11 * 60_000);
  will(worked);
  await lookAgain();
  expect(limits().ended).toEqual({ codex: null });
  vi.useRealTimers();
});

test('an account that somebody has signed in to in a terminal is asked at once, and once', async () => {
  const { adapters, turn, turns, tells, limits, lookAgain, will } = computer();
  await turn(turnFailure(ENDED.codexLogin), failed);
  tells({ isSignedOut: true, connected: false, models: [] });
  for (const _ of 'ab') await lookAgain();
  expect(turns()).toBe(1);
  tells({ connected: true });
  await adapters.codex.status();
  for (const _ of 'ab') await lookAgain();
  expect(turns()).toBe(2);
  expect(limits().ended).toEqual({ codex: 'login' });

  tells({ isSignedOut: true, connected: false, models: [] });
  await adapters.codex.status();
  tells({ connected: true });
  await adapters.codex.status();
  will(worked);
  await lookAgain();
  expect(limits().ended).toEqual({ codex: null });
});
