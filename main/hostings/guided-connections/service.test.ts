import { randomUUID } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import type { ConnectorInput, HostingConnectorState } from '../../../shared/bridge/index.ts';
import type { HostingProvider } from '../../../shared/hosting-providers.ts';
import { createState } from '../../base/state.ts';
import { signedIn } from '../../test-session.ts';
import type { Connector } from './connector.ts';
import { progressOf } from './progress.ts';
import { createHostingConnectors } from './service.ts';

const hosting = { orgId: randomUUID(), hostingId: randomUUID() };
const input = (more: Partial<ConnectorInput> = {}): ConnectorInput => ({
  runId: randomUUID(),
  ...hosting,
  authorization: 'adm-tools',
  ...more,
});

/** Offers two websites, and is complete with the chosen one. */
const choosing: Connector = async (run) => {
  const tell = progressOf(run);
  tell({ message: 'Looking…' });
  const choices = ['one.example', 'two.example'];
  try {
    const chosen = run.select(choices, run.signal);
    tell({ status: 'waiting', message: 'Choose', choices });
    tell({ status: 'complete', message: await chosen, choices: [] });
  } catch (error) {
    tell({ status: 'stopped', message: (error as Error).message, choices: [] });
  }
};

function scene(provider: HostingProvider = 'adm-tools') {
  const state = createState();
  const told: HostingConnectorState[] = [];
  const browser = { ready: true };
  const showWindow = vi.fn();
  const service = createHostingConnectors({
    state,
    session: signedIn().account.session,
    api: async () => ({ host: { provider, status: 'new' }, connection: {}, sites: [] }),
    browserBridge: { start: async () => browser } as never,
    workingRoot: () => '/work',
    prepareCore: async () => '',
    connectors: { 'adm-tools': choosing },
    chatBrowser: { progress: () => null, stop: async () => {} },
    push: (next) => told.push(next),
    showWindow,
  });
  const start = (given: ConnectorInput) => service.handle({ action: 'start', input: given });
  const last = () => told.at(-1);
  return { state, told, browser, showWindow, service, start, last };
}

test('a person chooses what a run offers, once, and finds the outcome after a reload', async () => {
  const { start, last, service, showWindow, state } = scene();
  const given = input();
  const { runId } = given;
  expect(await start(given)).toEqual({ started: true });
  await expect(start(input())).rejects.toThrow('A hosting connection is already running.');
  await vi.waitFor(() => expect(last()?.choices).toHaveLength(2));
  expect(showWindow).toHaveBeenCalledOnce();
  const select = (domain: string) => service.handle({ action: 'select', runId, domain });
  await expect(select('three.example')).rejects.toThrow('Choose a website from this connection.');
  await select('two.example');
  await expect(select('one.example')).rejects.toThrow('Choose a website from this connection.');
  await vi.waitFor(() => expect(state.runs.size).toBe(0));
  const outcome = { runId, status: 'complete', message: 'two.example' };
  expect(await service.handle({ action: 'status', ...hosting })).toMatchObject(outcome);
  expect(await service.handle({ action: 'stop', runId })).toBeNull();
  service.forget();
  expect(await service.handle({ action: 'status', ...hosting })).toBeNull();
});

test('a stopped run has told its end when the stop is answered', async () => {
  const { start, last, service } = scene();
  const given = input();
  await start(given);
  await vi.waitFor(() => expect(last()?.status).toBe('waiting'));
  await service.handle({ action: 'stop', runId: given.runId });
  expect(last()).toMatchObject({ status: 'stopped', message: 'Connection stopped.' });
  expect(await start(input())).toEqual({ started: true });
});

test.each<[string, HostingProvider, Partial<ConnectorInput>, string]>([
  ['GoDaddy', 'godaddy-cpanel', {}, 'Continue GoDaddy setup in its hosting conversation.'],
  ['a server', 'manual', {}, 'Automatic connection is not available for this provider.'],
  [
    'one website',
    'adm-tools',
    { targetDomain: 'one.example' },
    'Selected-website connection is not available for this provider.',
  ],
])('a run that cannot begin for %s says why', async (_, provider, more, message) => {
  const { start, last } = scene(provider);
  await start(input(more));
  await vi.waitFor(() => expect(last()).toMatchObject({ status: 'failed', message }));
});

test('nothing starts without the extension, nor during a sign-out', async () => {
  const { start, browser, state, told } = scene();
  browser.ready = false;
  await expect(start(input())).rejects.toThrow('Enable the required browser extension');
  browser.ready = true;
  state.signingOut = true;
  await expect(start(input())).rejects.toThrow('Wait for sign-out to finish.');
  expect(told).toEqual([]);
});
