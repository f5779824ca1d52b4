/*
 * Puts createKeptReplies to the test over a real temporary folder and a cloud that is one
 * callback: it throws a 503 while isAway is true and otherwise adds each message to saved. Calling
 * app() again plays a restart, because the new instance learns of earlier replies only from the
 * files on disk. The tests compare saved, in order of arrival, with kept(), the files still lying
 * there. beforeEach gives them a new folder and a cloud that is away.
 */
import { cpSync, mkdtempSync, readdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NewMessage } from '../../shared/cloud/index.ts';
import { WAITING_FOR_COMMAND } from '../../shared/runs/index.ts';
import { CloudRequestError } from '../base/errors/index.ts';
import { signedIn } from '../test-session.ts';
import { createKeptReplies } from './kept-replies.ts';

const begun = { orgId: 'org', chatId: 'chat', replyId: 'r1', provider: 'codex', model: 'm' };
const whole: NewMessage = {
  id: 'r1',
  role: 'assistant',
  content: 'Whole',
  provider: 'codex',
  model: 'm',
  images: [],
  status: 'complete',
  toolActivity: [],
};

let folder = '';
let isAway = true;
let saved: NewMessage[] = [];
/** What holds a message up, by its id. */
const onTheirWay = new Map<string, Promise<unknown>>();
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'replies-'));
  isAway = true;
  saved = [];
  onTheirWay.clear();
});
const kept = (userId: string) => readdirSync(join(folder, userId, 'replies'));

/** The app with this person in it; each is a start of its own. */
function app(userId: string) {
  const { account, session } = signedIn(async (path, _method, body) => {
    // A 503 must not count as a final refusal, or end would answer 'unsaved' and give up sending
    // the reply again.
    if (isAway) throw new CloudRequestError('Not now.', 503);
    if (!path.endsWith('/messages')) return;
    const message = body as NewMessage;
    // An id without an entry gives undefined and goes straight on; one with an entry is held
    // before it reaches saved.
    await onTheirWay.get(message.id);
    saved.push(message);
  }, userId);
  const replies = createKeptReplies({
    session: account.session,
    personalFolder: (userId) => join(folder, userId),
  });
  // Without this call no person is set, and deliver answers false before it sends anything.
  replies.sendKeptReplies();
  return {
    ...replies,
    begin: (replyId = begun.replyId) => replies.begin(session, { ...begun, replyId }),
  };
}

test('a reply that the cloud misses is sent until it is there, before its conversation is read', async () => {
  const first = app('robin');
  expect(await first.begin().end(whole, {})).toEqual({ kind: 'kept' });
  await first.conversationWhole('org', 'chat');
  expect(saved).toEqual([]);
  isAway = false;
  // The cloud is back, but only replies of the conversation asked for are sent, and this one lacks
  // none.
  await first.conversationWhole('org', 'another');
  expect(saved).toEqual([]);
  await first.conversationWhole('org', 'chat');
  expect(saved).toEqual([whole]);
  expect(kept('robin')).toEqual([]);
});

test('what ends later in a conversation arrives later, and is not read without what came before', async () => {
  const { begin, conversationWhole } = app('robin');
  isAway = false;
  let arrives = () => {};
  onTheirWay.set(
    'r1',
    new Promise<void>((resolve) => {
      arrives = resolve;
    }),
  );
  const [first, second] = [begin('r1'), begin('r2')];
  // The first end puts r1 into the waiting map, with its running send, before the second looks
  // there. So r2 waits for that same send and r1 is not sent twice.
  const ends = [first.end(whole, {}), second.end({ ...whole, id: 'r2' }, {})];
  const reading = conversationWhole('org', 'chat').then(() => saved.length);
  // Held back until pending promise callbacks have run, so that an r2 which did not wait would get
  // ahead of r1.
  setImmediate(arrives);
  expect(await Promise.all(ends)).toEqual([{ kind: 'saved' }, { kind: 'saved' }]);
  expect(saved.map(({ id }) => id)).toEqual(['r1', 'r2']);
  expect(await reading).toBe(2);
});

test('it is sent by itself after a restart, in the name of its person alone', async () => {
  const first = app('robin');
  await first.begin().end(whole, {});
  first.stop();
  isAway = false;
  const other = app('ana');
  await other.conversationWhole('org', 'chat');
  expect(saved).toEqual([]);
  // The mask drops the file type bits: 0o100600 becomes 0o600, readable and writable by its owner
  // alone.
  expect(statSync(join(folder, 'robin/replies', kept('robin')[0] ?? '')).mode & 0o777).toBe(0o600);
  app('robin');
  // The file is removed after the cloud has taken the message, so an empty folder means saved can
  // be checked at once.
  await vi.waitFor(() => expect(kept('robin')).toEqual([]));
  expect(saved).toEqual([whole]);
});

test('after a restart they arrive as they ended, not as they began', async () => {
  const { begin, stop } = app('robin');
  const [first, second, third] = [begin('r1'), begin('r2'), begin('r3')];
  third.text('Half a word');
  await second.end({ ...whole, id: 'r2' }, {});
  await first.end(whole, {});
  stop();
  isAway = false;
  app('robin');
  // Sorted by file name they would come as r1, r2, r3. The time of ending puts r2 before r1, and
  // r3, which had no end, comes last.
  await vi.waitFor(() => expect(saved.map(({ id }) => id)).toEqual(['r2', 'r1', 'r3']));
});

test('what was being written when the app was killed is saved as interrupted', async () => {
  const reply = app('robin').begin();
  reply.step({ id: 's', name: 'Bash', state: 'running' });
  const progress = { kind: 'working', message: 'mysql -psecret' } as const;
  reply.step({ id: 'w', name: WAITING_FOR_COMMAND, state: 'running', progress });
  // Each call brings the whole text so far. The second ends in letters that the third replaces, so
  // a record that only appended would keep "sv".
  for (const text of ['Привіт', 'Привіт, sv', 'Привіт, світе']) reply.text(text);
  isAway = false;
  app('robin');
  await vi.waitFor(() => expect(saved).toHaveLength(1));
  expect(saved[0]).toMatchObject({
    id: 'r1',
    content: 'Привіт, світе',
    status: 'canceled',
    toolActivity: [
      { id: 's', state: 'failed' },
      { id: 'w', state: 'failed', progress: { message: WAITING_FOR_COMMAND } },
      { name: 'Response ending', progress: { message: expect.stringContaining('interrupted') } },
    ],
  });
});

test('a copied profile sends what has ended, and not what its twin may still be writing', async () => {
  const first = app('robin');
  first.begin('r2').text('Half a word');
  await first.begin().end(whole, {});
  const twin = mkdtempSync(join(tmpdir(), 'copied-'));
  cpSync(folder, twin, { recursive: true });
  first.stop();
  // personalFolder reads this variable when it is called, so the next app works in the copy.
  folder = twin;
  isAway = false;
  await app('robin').conversationWhole('org', 'chat');
  expect(saved).toEqual([whole]);
});
