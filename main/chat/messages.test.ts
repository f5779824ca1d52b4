import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { SavedMessage } from '../../shared/cloud/index.ts';
import { replayToolMemory, savedChatTurn, savedQuestion } from './messages.ts';

const saved = (id: string, role: string, ...tool_activity: unknown[]) =>
  ({ id, role, tool_activity }) as unknown as SavedMessage;
const finding = (length: number, more: object = {}) => ({
  id: randomUUID(),
  name: 'read_page',
  state: 'complete',
  resultSummary: 'x'.repeat(length),
  ...more,
});

test('a reply answers the named message, or the last one if it is the person’s', () => {
  const messages = [saved('a', 'user'), saved('b', 'assistant'), saved('c', 'user')];
  const answered = (list: SavedMessage[], id?: string) => {
    const turn = savedChatTurn(list, id);
    return [turn.messages.length, turn.answered.id, turn.previous?.id];
  };
  expect(answered(messages)).toEqual([3, 'c', 'b']);
  expect(answered(messages, 'a')).toEqual([1, 'a', undefined]);
  const missing = 'The sent message could not be loaded. Send it again to continue.';
  expect(() => savedChatTurn(messages, 'b')).toThrow(missing);
  expect(() => savedChatTurn(messages.slice(0, 2))).toThrow(missing);
  expect(() => savedChatTurn([])).toThrow(missing);
});

test('the newest findings that fit are remembered, oldest first', () => {
  const history = replayToolMemory([
    saved('a', 'assistant', finding(200), finding(3000)),
    saved('b', 'user', finding(1)),
    saved('c', 'assistant', ...Array.from({ length: 5 }, () => finding(2900))),
    saved('d', 'assistant', finding(10, { question: {} }), { ...finding(10), resultSummary: '' }),
    saved('e', 'assistant', finding(20)),
  ]);
  expect(history.map(({ resultSummary }) => resultSummary?.length)).toEqual([
    200, 2900, 2900, 2900, 2900, 2900, 20,
  ]);
});

test('the last well-formed question is the one that was asked', () => {
  const question = { text: 'Which?', answers: ['A', 'B'] };
  const steps = [{ question: { ...question, text: 'Before' } }, { question }, { question: {} }, {}];
  expect(savedQuestion(steps)).toEqual(question);
  expect(savedQuestion('none')).toBeUndefined();
});
