/*
 * Checks that mergedMessages puts shown and saved messages into one order, keeps the shown
 * objects, and turns a reply kept on this computer into a saved one once its id turns up among the
 * saved messages.
 */
import { expect, test } from 'vitest';
import { mergedMessages } from './merged.ts';
import type { AssistantMessage, ThreadMessage, UserMessage } from './messages.ts';

const asked = (id: string): UserMessage => ({
  role: 'user',
  id,
  text: id,
  images: [],
  savedImages: [],
});
const reply = (id: string, more: Partial<AssistantMessage> = {}): AssistantMessage => ({
  role: 'assistant',
  id,
  text: id,
  status: { kind: 'complete' },
  activity: [],
  savedImages: [],
  ...more,
});
const names = (messages: readonly ThreadMessage[]) => messages.map(({ id }) => id);

test('what was written elsewhere stands in its place, and what is only here keeps its own', () => {
  const own = reply('here', { savedMessageId: 'r1', startedAt: 1, warning: 'Look.' });
  const shown = [asked('q1'), own, asked('unsaved'), reply('failed', { startedAt: 2 })];
  const saved = [
    asked('q1'),
    asked('elsewhere'),
    reply('r0'),
    reply('r1'),
    asked('q2'),
    reply('r2'),
  ];
  const merged = mergedMessages(shown, saved);
  // `here` takes the place of r1, which is its savedMessageId. The two unsaved messages follow
  // their neighbour on screen: `unsaved` goes behind `here`, then `failed` behind `unsaved`, so
  // both come before q2.
  expect(names(merged)).toEqual(['q1', 'elsewhere', 'r0', 'here', 'unsaved', 'failed', 'q2', 'r2']);
  expect(merged[3]).toBe(own);
  expect(mergedMessages(merged, saved)).toBe(merged);
});

test('a reply that was kept on this computer loses its warning once the cloud has it', () => {
  const shown = [
    asked('q1'),
    reply('here', { keptMessageId: 'r1', usage: undefined, warning: 'Kept.' }),
  ];
  // While r1 is not among the saved messages, the reply goes back behind q1; nothing differs, so
  // the same array returns.
  expect(mergedMessages(shown, [asked('q1')])).toBe(shown);
  const [, merged] = mergedMessages(shown, [asked('q1'), reply('r1')]);
  expect(merged).toEqual({ ...reply('here'), usage: undefined, savedMessageId: 'r1' });
});
