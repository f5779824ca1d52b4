/*
 * Drives an account from confirm to leave or quit against a fake cloud that records the cookie of
 * each call and holds its answer until told. The recorded cookies prove in whose name a call went
 * out, and the session's signal shows whether its person has left.
 */
import { expect, test, vi } from 'vitest';
import { createAccount } from './index.ts';

/** A cloud that writes down whose cookie it is shown, and answers when it is told to. */
function cloud() {
  const shown: string[] = [];
  let answer = () => {};
  const account = createAccount({
    origin: 'https://cloud.example',
    callWith: (cookie) => async () => {
      shown.push(cookie());
      await new Promise<void>((resolve) => {
        // Each call replaces the resolver, so `answer` reaches only the latest one.
        answer = resolve;
      });
    },
  });
  return { account, shown, answer: () => answer() };
}

test('a session refuses once its person leaves; what is on its way goes on, in their name alone', async () => {
  const { account, shown, answer } = cloud();
  account.confirm('ana', 'of ana');
  const ana = account.session();
  const asked = ana?.api('/api/me');
  account.confirm('robin', 'of robin');
  answer();
  await expect(asked).rejects.toThrow('The signed-in account changed.');
  await expect(ana?.api('/api/me')).rejects.toThrow('The signed-in account changed.');
  expect(account.session()).toMatchObject({ userId: 'robin', signal: { aborted: false } });
  void ana?.lastingApi('/api/me');
  // Two calls got through: the first `api` call and the `lastingApi` one. The refused `api` call
  // between them never reached the cloud.
  expect(shown).toEqual(['of ana', 'of ana']);
});

test('who signs in once more goes on with the new cookie', () => {
  const { account, shown } = cloud();
  const left = vi.fn();
  account.confirm('ana', 'old');
  const session = account.session();
  session?.signal.addEventListener('abort', left);
  account.confirm('ana', 'new');
  void session?.lastingApi('/api/me');
  // The cookie is looked up at call time, so the same session shows the new one and its signal
  // never fires.
  expect([account.session() === session, shown, left.mock.calls]).toEqual([true, ['new'], []]);
});

test('after a quit nobody is signed in again', () => {
  const { account } = cloud();
  account.confirm('ana', 'of ana');
  account.quit();
  account.confirm('ana', 'of ana');
  expect(account.session()).toBeUndefined();
});
