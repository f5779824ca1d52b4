/*
 * Runs the notices against mocked publish and copy, so that a test sees what would reach the
 * window and the clipboard. Results go in through deliverUser with a session number, and its
 * answer is then compared with what list holds.
 */
import { expect, test, vi } from 'vitest';
import { createActionNotices } from './index.ts';

const created = { siteId: 'bakery', username: 'ann', role: 'editor', password: 'pass-1' };

function store() {
  const publish = vi.fn();
  const copy = vi.fn();
  return { ...createActionNotices({ publish, copy }), publish, copy };
}

test('a password reaches the person and not the agent, until the notice is closed', () => {
  const { deliverUser, session, handle, list, publish, copy } = store();
  // The email is a number, which the notice keeps as an empty text, like the website that is
  // absent.
  const seen = deliverUser({ ...created, email: 7 }, session());
  expect(JSON.stringify(seen)).not.toContain('pass-1');
  expect(seen.passwordDelivery).toContain('above the message box');
  deliverUser({ ...created, password: 'pass-2' }, session());
  const [first, second] = list();
  expect(first).toMatchObject({ username: 'ann', email: '', website: '', password: 'pass-1' });
  const id = first?.id ?? '';
  expect(handle({ action: 'copy', id })).toEqual([first, second]);
  expect(copy).toHaveBeenCalledWith('pass-1');
  // Both calls come from the two deliveries; copying changes no notice and publishes nothing.
  expect(publish).toHaveBeenCalledTimes(2);
  handle({ action: 'dismiss', id });
  expect(publish).toHaveBeenLastCalledWith([second]);
  expect(() => handle({ action: 'dismiss', id })).toThrow('This notice is no longer available.');
});

test('whoever leaves takes their passwords along, also those still on their way', () => {
  const { deliverUser, session, clear, list, publish } = store();
  // Taken before clear raises the counter from 0 to 1, so the result below arrives with 0 and its
  // password is dropped.
  const before = session();
  clear();
  // Without notices there is nothing to take off the window.
  expect(publish).not.toHaveBeenCalled();
  expect(deliverUser(created, before).passwordDelivery).toContain('signed out before');
  expect(list()).toEqual([]);
});

// An error is answered first, so the password beside it makes no notice and no passwordDelivery.
test.each([
  ['a refusal', { error: 'No', password: 'p' }, undefined],
  ['an existing account', { username: 'ann' }, 'No password was generated'],
  ['a lost result', { verifiedAfterUncertainWrite: true }, 'could not be recovered'],
])('%s makes no notice', (_, result, told) => {
  const { deliverUser, session, list } = store();
  const { passwordDelivery } = deliverUser(result, session());
  if (told) expect(passwordDelivery).toContain(told);
  else expect(passwordDelivery).toBeUndefined();
  expect(list()).toEqual([]);
});
