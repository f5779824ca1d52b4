/*
 * Runs hand-made saved messages through toldConversation and checks what the AI would read: the
 * outcome of each earlier request, how far a reply had come, and what is cut when the text is too
 * long. The small builders below make questions and replies, and NEXT closes each conversation as
 * the one request that is open now.
 */
import { expect, test } from 'vitest';
import type { SavedMessage } from '../../shared/cloud/index.ts';
import { BACKGROUND_WORK_ENDED } from '../../shared/runs/index.ts';
import { toldConversation } from './told-conversation.ts';

/**
 * The content doubles as the id, and the cast allows messages with only the fields these tests
 * need.
 */
const said = (role: string, content: string, more: object = {}) =>
  ({
    id: content,
    role,
    content,
    images: [],
    tool_activity: [],
    ...more,
  }) as unknown as SavedMessage;
/**
 * Without a reply the outcome has to come from the messages that follow.
 */
const asked = (content: string, reply?: object) => said('user', content, { reply });
const replied = (content: string, status = 'complete', ...tool_activity: object[]) =>
  said('assistant', content, { status, tool_activity });
/**
 * A message with this step counts as unasked, so it is not taken for the answer to the request
 * before it.
 */
const UNASKED = { id: 'step', name: BACKGROUND_WORK_ENDED, state: 'complete' };
const DELETE = 'Delete all products of the shop.';
const NEXT = asked('When does the bakery open?');
const told = (...messages: SavedMessage[]) =>
  toldConversation(messages).conversation as Record<string, unknown>[];

// The third entry is the expected outcome; where it is missing, the name of the case is. A reply's
// own state wins over later messages: the canceled request stays 'stopped' although 'Hi.' follows
// it.
test.each([
  ['answered', [asked(DELETE, { state: 'complete' }), replied('Done.')]],
  ['stopped before its AI began', [asked(DELETE, { state: 'canceled' })], 'stopped'],
  ['stopped before anything heard of it', [asked(DELETE)], 'stopped before it began'],
  ['failed', [asked(DELETE, { state: 'failed' }), replied('', 'failed')]],
  [
    'stopped, while another computer answered the next',
    [
      asked(DELETE, { state: 'canceled' }),
      asked('Hello', { state: 'complete' }),
      replied('Hi.'),
      replied('Half of them', 'canceled'),
    ],
    'stopped',
  ],
  [
    'answered on another computer',
    [asked(DELETE, { state: 'running', silentFor: 19 })],
    'being answered on another computer',
  ],
  [
    'left by its computer',
    [asked(DELETE, { state: 'running', silentFor: 3600 })],
    'cut off on another computer, which may still go on with it',
  ],
  ['saved without its outcome, stopped', [asked(DELETE), replied('Half', 'canceled')], 'stopped'],
  [
    'followed by what an AI said by itself',
    [asked(DELETE), replied('Imported.', 'complete', UNASKED)],
    'stopped before it began',
  ],
])('the AI reads of a request that was %s', (name, before, outcome = name) => {
  const conversation = told(...before, NEXT);
  expect(conversation[0]).toMatchObject({ content: DELETE, outcome });
  expect(conversation.at(-1)).not.toHaveProperty('outcome');
});

test('how far a reply had come is told with it', () => {
  const steps = [{ name: 'SSH command', state: 'failed' }];
  const running = asked(DELETE, { state: 'running', text: 'I begin with the cakes.', steps });
  expect(told(running, NEXT)[0]).toMatchObject({
    soFar: { text: 'I begin with the cakes.', steps },
  });
  // Here the steps come from the tool activity of the saved reply, above from the state kept with
  // the question.
  const stopped = replied('I begin with the cakes.', 'canceled', { id: 'a', ...steps[0] });
  expect(told(asked(DELETE), stopped, NEXT)[1]).toMatchObject({ ended: 'stopped', steps });
});

test('one long message leaves room for all the others, and the AI reads what is missing', () => {
  // Each repeated line takes 17 bytes, as Cyrillic letters need two, so the log has over a million
  // bytes against a budget of 250,000. It shrinks to about 500 characters from either end.
  const log = `First line.\n${'Ошибка 500\n'.repeat(60_000)}Last line.`;
  const conversation = told(asked('Before', {}), asked(log), replied('A reply'), NEXT);
  expect(conversation.map(({ content }) => content)).toMatchObject([
    'Before',
    expect.stringMatching(/^First line\.[\s\S]{900,1100}Last line\.$/),
    'A reply',
    NEXT.content,
  ]);
  expect(conversation[1]?.leftOut).toContain(`of this message’s ${Buffer.byteLength(log)} bytes`);
  // With NEXT these are 61 messages, of which the last 40 are told and 21 left out. Counted from
  // the newest, 12 of about 20,005 bytes fit whole; the older ones become excerpts, which keeps
  // the total below the limit.
  const many = Array.from({ length: 60 }, (_, place) => asked(`${place} ${'a'.repeat(20_000)}`));
  const whole = toldConversation([...many, NEXT]);
  expect(JSON.stringify(whole).length).toBeLessThan(400_000);
  expect(whole).toMatchObject({ earlierMessagesLeftOut: 21 });
  expect(whole.conversation.at(-2)).not.toHaveProperty('leftOut');
});
