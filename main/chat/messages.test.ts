import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { SavedMessage } from '../../shared/cloud/index.ts';
import { BACKGROUND_WORK_ENDED } from '../../shared/runs/index.ts';
import { lastRead, replayToolMemory, savedChatTurn, savedQuestion } from './messages.ts';

const saved = (id: string, role: string, ...tool_activity: unknown[]) =>
  ({ id, role, tool_activity }) as unknown as SavedMessage;
const UNASKED = { id: 'step', name: BACKGROUND_WORK_ENDED, state: 'complete' };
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
  const byOther = { ...saved('d', 'user'), by_other: true as const };
  for (const id of [undefined, 'd'])
    expect(() => savedChatTurn([...messages, byOther], id)).toThrow(missing);
});

test.each([
  ['nothing between', 'q1 r1', 'r1'],
  ['an exchange of another computer between', 'q1 qB rB r1', ''],
  ['a question from another computer between', 'q1 qB r1', ''],
  ['an exchange of another computer behind', 'q1 r1 qB rB', 'rB'],
  ['what the session said by itself behind', 'q1 r1 said', 'said'],
  ['both', 'q1 qB rB r1 said', ''],
  ['a reply from before the start', 'q0 r0', 'r0'],
  ['no message', '', ''],
])('a session goes on after the last message that it knows: %s', (_, order, expected) => {
  const ids = [...order.split(' ').filter(Boolean), 'next'];
  const messages = ids.map((id) =>
    saved(id, /^[rs]/.test(id) ? 'assistant' : 'user', ...(id === 'said' ? [UNASKED] : [])),
  );
  expect(lastRead(savedChatTurn(messages), new Map([['r1', 'q1']]))).toBe(expected);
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
