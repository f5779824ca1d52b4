import { afterEach, expect, test, vi } from 'vitest';
import { createProviderSessions } from './sessions.ts';

afterEach(() => vi.useRealTimers());

/** A registry in which conversations finish replies, and the sessions that it has closed. */
function registry() {
  const sessions = createProviderSessions();
  const closed: string[] = [];
  const reply = (chatId: string, anchor = 'reply') => {
    sessions.rememberProviderSession(
      { key: chatId, orgId: 'org', chatId },
      { close: () => closed.push(chatId) },
    );
    return () => sessions.retainProviderSession(chatId, anchor);
  };
  return { sessions, closed, reply };
}

test('the two newest idle sessions stay, for ten minutes', () => {
  vi.useFakeTimers();
  const { closed, reply } = registry();
  for (const chat of ['a', 'b', 'c']) reply(chat)();
  expect(closed).toEqual(['a']);
  vi.advanceTimersByTime(599_999);
  expect(closed).toEqual(['a']);
  vi.advanceTimersByTime(1);
  expect(closed).toEqual(['a', 'b', 'c']);
});

test('a session with a permission for the whole conversation stays until it is cleared', () => {
  vi.useFakeTimers();
  const { sessions, closed, reply } = registry();
  const end = reply('a');
  sessions.retainPermissionScope('a');
  end();
  for (const chat of ['b', 'c']) reply(chat)();
  vi.advanceTimersByTime(600_000);
  expect(closed).toEqual(['b', 'c']);
  sessions.clearProviderSessions('other');
  sessions.clearProviderSessions('org', 'a');
  expect(closed).toEqual(['b', 'c', 'a']);
});

test('a session with work in its background stays for as long as that takes', () => {
  vi.useFakeTimers();
  const { sessions, closed, reply } = registry();
  const session = { worksInBackground: true, close: () => closed.push('working') };
  sessions.rememberProviderSession({ key: 'working', orgId: 'org', chatId: 'working' }, session);
  sessions.retainProviderSession('working', 'reply');
  for (const chat of ['a', 'b', 'c']) reply(chat)();
  vi.advanceTimersByTime(15 * 60_000);
  expect(closed).toEqual(['a', 'b', 'c']);
  expect(sessions.backgroundWork()).toEqual([session]);
  session.worksInBackground = false;
  vi.advanceTimersByTime(10 * 60_000);
  expect(closed).toContain('working');
});

test('a session goes on only after its own reply, and with one turn at a time', () => {
  const { sessions, closed, reply } = registry();
  const busy = 'This conversation already has an active provider turn.';
  const end = reply('a');
  expect(() => sessions.getProviderSession('a')).toThrow(busy);
  expect(() => reply('a')).toThrow(busy);
  end();
  expect(sessions.getProviderSession('a', 'reply')).toBeDefined();
  end();
  expect(sessions.getProviderSession('a', '')).toBeUndefined();
  expect(closed).toEqual(['a']);

  reply('a')();
  sessions.forgetProviderSession('a', { close() {} });
  expect(sessions.getProviderSession('a')).toBeDefined();
});
