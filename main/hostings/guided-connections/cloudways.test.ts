/*
 * Drives the Cloudways connector with scripted stages and cloud answers, and checks its presses,
 * its sentences and how it closes the hand-off. `scene` turns an `Answers` object into a run in
 * which whatever is left out goes well, so a test names just what deviates. Time is faked together
 * with the date, on which the expiry of the hand-off depends.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectCloudways } from './cloudways.ts';
import { refused, runConnector } from './test-run.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const grant = { id: randomUUID(), publicKey: 'A'.repeat(392) };
const envelope = {
  version: 1,
  grantId: grant.id,
  wrappedKey: 'A'.repeat(344),
  nonce: 'A'.repeat(16),
  ciphertext: 'A'.repeat(80),
};
const application = (id: string, more = {}) => ({
  id,
  serverId: '8',
  label: `Shop ${id}`,
  serverLabel: 'Server',
  ...more,
});
/**
 * The first four stages each call for one press, and the fifth ends the search once the form was
 * submitted.
 */
const WAY = ['dashboard', 'api-integration-available', 'api', 'token-form', 'token-created'];

interface Answers {
  stages?: string[];
  /** Whether the account was authorized before. */
  reuse?: boolean;
  /** How long the hand-off lasts. */
  minutes?: number;
  applications?: object[];
  ready?: string;
  verified?: object;
  sealed?: object;
}

function scene(answers: Answers = {}) {
  // `WAY` is copied because the browser below takes stages off the list; without the copy one test
  // would use it up for the later ones.
  const { stages = [...WAY], reuse = false, minutes = 14 } = answers;
  const { applications = [application('1')], ready = 'ready' } = answers;
  const expiresAt = Date.now() + minutes * 60_000;
  // A hand-off without `publicKey` tells the connector that no token is needed, so `reuse` skips
  // the browser.
  const cloud: Record<string, unknown> = {
    'cloudways-handoff': reuse ? { reuse, expiresAt } : { ...grant, expiresAt },
    'cloudways-handoff/token': { received: true },
    'cloudways-handoff/applications': { applications },
    'cloudways-handoff/select': { selected: true },
    'cloudways-handoff/ssh-readiness': { result: ready },
    'cloudways-handoff/verify-website': answers.verified ?? { verified: true },
  };
  return runConnector(connectCloudways, {
    provider: 'cloudways',
    cloud: (path) => cloud[path] ?? {},
    browser(op) {
      if (op === 'cloudways-token') return { envelope: answers.sealed ?? envelope };
      if (op === 'cloudways-act') return { submitted: true };
      const stage = stages.length > 1 ? stages.shift() : stages[0];
      // `refused` is no stage of the page but a failed reading that may be retried.
      return stage === 'refused' ? refused(true) : { stage, canOpenForm: stage === 'api' };
    },
    // Takes the second choice on offer, which is `12` in the first test.
    choose: ([, second = '']) => second,
  });
}
const CANCEL = 'POST cloudways-handoff/cancel';

test('a token is made once on the way that the pages show, and the application is chosen by its name', async () => {
  const applications = [application('12', { hostname: 'shop.example' }), application('3')];
  const run = scene({ stages: ['sign-in', 'refused', ...WAY], applications });
  await vi.runAllTimersAsync();
  await run.ended;
  expect(run.asked.filter((request) => request.startsWith('cloudways-act'))).toEqual(
    ['open-profile-menu', 'open-api-integration', 'open-token-form', 'configure-token'].map(
      (action) => `cloudways-act ${action}`,
    ),
  );
  // The applications come as 12 and 3, but object keys that look like integers are ordered by
  // value, so `3` is offered first.
  expect(run.told.find(({ choices }) => choices)).toMatchObject({
    choices: ['3', '12'],
    choiceLabels: { 3: 'Shop 3 · Server', 12: 'Shop 12 · shop.example · Server' },
  });
  expect(run.told.at(-1)).toMatchObject({ status: 'complete', step: 3, completed: [0, 1, 2] });
  expect(run.asked).not.toContain(CANCEL);
});

test('an account that is authorized already opens no browser', async () => {
  const run = scene({ reuse: true });
  await run.ended;
  expect(run.told.at(-1)?.status).toBe('complete');
  expect(run.asked.some((request) => request.startsWith('begin'))).toBe(false);
});

// In the third case the page shows a created token before this run has submitted the form, so it
// is not accepted; the readings after it are refused and retried until the one minute is over.
test.each<[string, Answers, string]>([
  ['an endless sign-in', { stages: ['sign-in'] }, 'The Cloudways setup expired.'],
  [
    'an account without API',
    { stages: ['api-integration-disabled'] },
    'Cloudways has disabled API Integration for this account.',
  ],
  [
    'a token of somebody else',
    { stages: ['token-created', 'refused'], minutes: 1 },
    'The Cloudways setup expired.',
  ],
  [
    'a token that was sealed for another run',
    { sealed: { ...envelope, grantId: randomUUID() } },
    'Trellane could not save the Cloudways authorization.',
  ],
  ['no application', { applications: [] }, 'Cloudways returned no WordPress applications'],
  [
    'SSH that is off',
    { ready: 'ssh-disabled' },
    'SSH access is disabled for this Cloudways application.',
  ],
  [
    'a missing key',
    { verified: { verified: false, reason: 'website-key-required' } },
    'This website has no verified application key.',
  ],
])('%s ends the run with a sentence, and closes the hand-off', async (_, answers, message) => {
  const run = scene(answers);
  await vi.runAllTimersAsync();
  await run.ended;
  expect(run.told.at(-1)).toMatchObject({
    status: 'failed',
    message: expect.stringContaining(message),
  });
  // The connector cancels in its `finally`, after the failure has been told, so no request may
  // follow this one.
  expect(run.asked.at(-1)).toBe(CANCEL);
});

// With `reuse` the browser stays out of it, and a single application needs no choice, so `choose`
// answers just the question about the account.
test.each([
  ['connect', 'complete'],
  ['keep', 'failed'],
])('another account than expected is used only by whoever means it: %s', async (answer, status) => {
  const run = runConnector(connectCloudways, {
    provider: 'cloudways',
    browser: () => undefined,
    cloud(path, body) {
      if (path === 'cloudways-handoff') return { reuse: true, expiresAt: Date.now() + 60_000 };
      if (path.endsWith('/ssh-readiness')) return { result: 'ready' };
      if (path.endsWith('/verify-website')) return { verified: true };
      if (!path.endsWith('/applications')) return { selected: true };
      const { isMeant } = body as { isMeant?: boolean };
      // The same path is asked twice: without `isMeant` it returns a question, with it the
      // applications.
      return isMeant ? { applications: [application('1')] } : { question: 'Another account.' };
    },
    choose: () => answer,
  });
  await run.ended;
  expect(run.told).toContainEqual(
    expect.objectContaining({ status: 'waiting', message: 'Another account.' }),
  );
  expect(run.told.at(-1)).toMatchObject({ status });
  // The next run is to ask the browser again.
  const isForgotten = run.asked.includes('DELETE cloudways-handoff/status');
  expect(isForgotten).toBe(answer === 'keep');
});
