/*
 * Covers both halves of the hand-off: reading an id out of a link, and carrying it through the
 * window's questions to the cloud. The second half shares one mutable state object with the
 * registration, so tests switch the person or begin a sign-out simply by writing to it. The fake
 * cloud answers with the path it was asked for, which shows the id that was used.
 */
import { expect, test, vi } from 'vitest';
import { CloudRequestError } from '../../base/errors/index.ts';
import { createRegistration, registrationIntent } from './registration.ts';

const id = '3f2b8c1e-9d4a-4b6c-8e7f-0123456789ab';
const link = `app.brightfen.trellane:/onboarding#intent=${id}`;

// URL parsing lowers the case of the scheme but not of path or parameter name, so the second row
// restores those two; the id keeps its capitals. With two slashes, "onboarding" becomes the host
// and the link is refused. The two replacements break the version digit (4 to 1) and the variant
// digit (8 to 7).
test.each<[string, string | undefined]>([
  [link, id],
  [link.toUpperCase().replace('/ONBOARDING#INTENT', '/onboarding#intent'), id.toUpperCase()],
  [`app.brightfen.trellane:/onboarding#other=1&intent=${id}`, id],
  [`app.brightfen.trellane:/onboarding?a=1#intent=${id}`, undefined],
  [`app.brightfen.trellane://onboarding#intent=${id}`, undefined],
  [`app.brightfen.trellane://host/onboarding#intent=${id}`, undefined],
  [`app.brightfen.trellane:/onboarding/#intent=${id}`, undefined],
  [`https:/onboarding#intent=${id}`, undefined],
  [link.replace('-4b6c', '-1b6c'), undefined],
  [link.replace('-8e7f', '-7e7f'), undefined],
  ['app.brightfen.trellane:/onboarding', undefined],
  ['--type=renderer', undefined],
])('reads %s', (address, expected) => {
  expect(registrationIntent(address)).toBe(expected);
});

function start() {
  const api = vi.fn(async (path: string): Promise<unknown> => ({ path }));
  const state = {
    registrationHandoff: undefined as string | undefined,
    signingOut: false,
    person: 'ada',
  };
  // Records the order of the steps, as the window has to be there before the browser opens.
  const steps: string[] = [];
  const registration = createRegistration({
    state,
    api,
    startBrowserBridge: async () => ({ ready: false }),
    showMainWindow: async () => void steps.push('window'),
    beginSignIn: async () => void steps.push('browser'),
    userId: () => state.person,
  });
  return { state, steps, api, ...registration };
}

test('a hand-off link shows the window, starts the sign-in, and stays until the cloud took note', async () => {
  const { api, steps, openRegistration, registration } = start();
  expect(await registration('landing')).toBeNull();
  expect(await registration('acknowledge')).toBeNull();
  // Without a hand-off both questions end in null before the cloud is asked.
  expect(api).not.toHaveBeenCalled();

  await openRegistration(link);
  expect(steps).toEqual(['window', 'browser']);
  expect(await registration('landing')).toEqual({ path: `/api/registration/handoffs/${id}` });
  // A failed acknowledgement throws before the hand-off is dropped, so the second try still has an
  // id to send.
  api.mockRejectedValueOnce(new Error('Try again.'));
  await expect(registration('acknowledge')).rejects.toThrow('Try again.');
  await registration('acknowledge');
  expect(api.mock.lastCall?.slice(0, 3)).toEqual([
    `/api/registration/handoffs/${id}/acknowledge`,
    'POST',
    {},
  ]);
  expect(await registration('landing')).toBeNull();
});

test('somebody else’s link is refused once, and still leads its own person', async () => {
  const { api, state, openRegistration, registration } = start();
  await openRegistration(link);
  const refusal = new CloudRequestError('This set-up link is not available.', 404);
  api.mockRejectedValueOnce(refusal);
  await expect(registration('landing')).rejects.toThrow(refusal);
  // Null proves that the cloud was not asked again: the rejection was for one call only, and a
  // second would have returned a path.
  expect(await registration('landing')).toBeNull();
  // The refusal is remembered for the pair of link and person, so a change of person alone makes
  // the same link count again.
  state.person = 'ben';
  expect(await registration('landing')).toEqual({ path: `/api/registration/handoffs/${id}` });
});

test('a link during sign-out is not remembered, and one during the acknowledgement is not lost', async () => {
  const { api, state, openRegistration, registration } = start();
  state.signingOut = true;
  await openRegistration(link);
  expect(state.registrationHandoff).toBeUndefined();

  state.signingOut = false;
  await openRegistration(link);
  const newer = id.replace('3f', '4f');
  // The newer link arrives while the cloud is still answering for the older one. The hand-off is
  // dropped only if it is still the acknowledged id, so the one starting with 4f survives.
  api.mockImplementationOnce(async () => openRegistration(link.replace(id, newer)));
  await registration('acknowledge');
  expect(state.registrationHandoff).toBe(newer);
});
