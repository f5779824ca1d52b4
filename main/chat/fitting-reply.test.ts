import { expect, test } from 'vitest';
import { MAX_MESSAGE_BYTES, type NewMessage, REPLY_CUT } from '../../shared/cloud/index.ts';
import { fittingReply } from './fitting-reply.ts';

const reply = (content: string): NewMessage => ({
  id: 'r1',
  role: 'assistant',
  content,
  provider: 'codex',
  images: [],
  status: 'complete',
  toolActivity: [],
});

test.each([
  ['too many characters', 'word '.repeat(1_000_000)],
  ['few characters that take many bytes', '\u0001'.repeat(4_000_000)],
])('of a reply with %s the beginning is saved, and it says so', (_, content) => {
  const saved = fittingReply(reply(content));
  expect(Buffer.byteLength(JSON.stringify(saved))).toBeLessThanOrEqual(MAX_MESSAGE_BYTES);
  const [kept = '', end] = saved.content.split('\n\n');
  expect([content.startsWith(kept), kept.length > 1_000_000, end]).toEqual([true, true, REPLY_CUT]);
});

test('any other reply stays as it is', () => {
  const whole = reply('Short.');
  expect(fittingReply(whole)).toBe(whole);
});
