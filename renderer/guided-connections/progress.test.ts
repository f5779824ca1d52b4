/*
 * Checks the two sources of connection steps: `runProgress` for a run under way, and
 * `hostingProgress` for what is saved about a hosting. Small builders supply a full default, and
 * each case overrides just what it is about. Statuses are compared in order, since a step is known
 * by its position.
 */
import { expect, test } from 'vitest';
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import type { Hosting } from '../../shared/cloud/index.ts';
import type { HostingProvider } from '../../shared/hosting-providers.ts';
import { runProgress } from './run-steps.ts';
import { hostingProgress, type KnownHosting } from './saved-progress.ts';

/**
 * By default the first four steps are done and the fifth, index 4, is the current one.
 */
const state = (more: Partial<HostingConnectorState>): HostingConnectorState => ({
  runId: 'run',
  orgId: 'org',
  hostingId: 'hosting',
  purpose: 'hosting',
  status: 'running',
  step: 4,
  completed: [0, 1, 2, 3],
  message: '',
  ...more,
});

// The columns are the case's name, its changes to the run, the number of websites and the expected
// statuses. In the third case step 0 is current, yet waiting for the browser keeps all seven
// pending. In the fourth, a complete run with 0 websites is cut to four steps, and `completed`
// covers them all.
test.each<[string, Partial<HostingConnectorState>, number, string]>([
  ['failed', { status: 'failed' }, 3, 'done done done done failed pending pending'],
  ['waits for a choice', { choices: ['a'] }, 3, 'done done done done waiting pending pending'],
  [
    'waits for the browser',
    { browserWaiting: true, step: 0, completed: [] },
    0,
    'pending '.repeat(7).trim(),
  ],
  ['found no website', { status: 'complete', step: 3 }, 0, 'done done done done'],
  ['connects one website', { purpose: 'website', step: 1, completed: [] }, 3, 'pending running'],
])('the steps of a run that %s', (_, more, websites, statuses) => {
  const steps = runProgress(state(more), 'siteground', websites);
  expect(steps.map(({ status }) => status).join(' ')).toBe(statuses);
});

/**
 * Spreading undefined adds nothing, so a website without WordPress has no `wordpress` key at all.
 */
const website = (wordpress: string | undefined, error: string | null = null) => ({
  status: wordpress ? 'verified' : 'not-connected',
  verification: { ...(wordpress && { wordpress }) },
  last_check_error: error,
});
/**
 * `known` is spread last and so replaces the defaults. The cast hides that the hosting has nothing
 * but a provider and a connection.
 */
const progress = (provider: HostingProvider, known: Partial<KnownHosting>, connection = {}) =>
  hostingProgress({
    hosting: { provider, connection } as Hosting,
    websites: [],
    account: { available: true, authorized: true },
    live: null,
    ...known,
  });

test('a saved connection names what keeps it from going on, and only that', () => {
  // The account is connected but holds no websites, so the first step is done and the second
  // fails. The empty objects only fix the number of steps at five.
  const api = { connectedAt: 'now', services: [], websites: [] };
  expect(progress('adm-tools', {}, { api })).toMatchObject({
    error: 'connections.stepErrorNoAccounts',
    steps: [{ status: 'done' }, { status: 'failed' }, {}, {}, {}],
  });
  // One website works, one failed and one was not checked. The working one is enough to finish the
  // last step with 1 of 3 and to silence the error; without it the failed one's text comes
  // through.
  const websites = [website('6.9'), website(undefined, 'No WordPress.'), website(undefined)];
  const works = progress('cloudways', { websites });
  expect(works.errorText).toBeUndefined();
  expect(works.steps.at(-1)).toMatchObject({ status: 'done', count: { done: 1, total: 3 } });
  expect(progress('cloudways', { websites: websites.slice(1) }).errorText).toBe('No WordPress.');
  // Live facts alone carry the steps here: two are true, so two are done, and the closed cPanel
  // leaves the third pending.
  const live = { signedIn: true, hostingFound: true, cpanelOpen: false };
  const statuses = progress('godaddy-cpanel', { live }).steps.map(({ status }) => status);
  expect(statuses).toEqual(['done', 'done', 'pending', 'pending', 'pending', 'pending']);
});
