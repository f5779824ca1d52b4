import { expect, test } from 'vitest';
import { UNKNOWN_REQUEST } from '../../shared/cloud/index.ts';
import { CloudRequestError } from '../base/errors/index.ts';
import { settleReply } from './settle.ts';

const reply = { orgId: 'studio', chatId: 'soup', answers: 'question' };

test.each([
  { service: 'one that knows replies', code: undefined, told: ['messages/question/settle'] },
  {
    service: 'an older one',
    code: UNKNOWN_REQUEST,
    told: ['messages/question/settle', 'settle'],
  },
])('$service hears once that a reply is over', async ({ code, told }) => {
  const heard: string[] = [];
  const service = async (path: string) => {
    heard.push(path.replace('/api/workspaces/studio/workflow/chats/soup/', ''));
    if (code && heard.length === 1) throw new CloudRequestError('Older', 404, '', 0, code);
    return {};
  };
  await settleReply(service, reply, true);
  expect(heard).toEqual(told);
});

test('a reply that ended before it knew its question ends nothing', async () => {
  const service = () => Promise.reject(new Error('Asked for nothing'));
  await settleReply(service, { ...reply, answers: null }, false);
});
