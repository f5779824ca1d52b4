/*
 * Drives the quit sequence with fake timers, one running reply and services that record their
 * calls. A request to quit is either held, by preventing the default, or let through. The tests
 * check what holds it, for how long, and in which order things are stopped.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { recordingServices } from '../../test-services.ts';
import { createQuitSequence } from './quit.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function scene() {
  let saved = () => {};
  // The executor runs at once, so saved is already the real resolver when scene returns it.
  const settled = new Promise<void>((resolve) => {
    saved = resolve;
  });
  const cancel = vi.fn();
  const runs = new Map([['reply', { cancel, settled }]]);
  const quit = vi.fn();
  const { services, calls } = recordingServices();
  const account = { quit: vi.fn() };
  const handle = createQuitSequence({
    state: { runs, quitting: false },
    account,
    services,
    noteInstallation() {},
    closeBrowserBridge() {},
    quit,
  });
  // True means that the quit was held back.
  const request = () => {
    const preventDefault = vi.fn();
    handle({ preventDefault });
    return preventDefault.mock.calls.length > 0;
  };
  return { saved, runs, cancel, quit, services, calls, request };
}

test('quitting waits until a stopped reply is saved, and for a failed stop no longer', async () => {
  const { saved, runs, cancel, quit, services, calls, request } = scene();
  services.stopWebsiteCopies = () => Promise.reject(new Error('no'));
  expect(request()).toBe(true);
  expect(request()).toBe(true);
  expect(cancel).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5000);
  expect(quit).not.toHaveBeenCalled();
  // The run has to leave the map as well as settle, and nothing in this scene removes it by
  // itself.
  runs.clear();
  saved();
  await vi.advanceTimersByTimeAsync(0);
  expect(quit).toHaveBeenCalledOnce();
  expect(request()).toBe(false);
  // Three requests reset the terminals three times, while the stop that is waited for ran once.
  expect(calls.filter((name) => name === 'resetTerminals')).toHaveLength(3);
  expect(calls.filter((name) => name === 'stopWebsiteClones')).toHaveLength(1);
});

test('a reply is stopped before its AI tool is let go, and so does not fail', () => {
  const { cancel, services, request } = scene();
  services.clearProviderSessions = vi.fn(() => expect(cancel).toHaveBeenCalled());
  request();
  expect(services.clearProviderSessions).toHaveBeenCalled();
});

test('a reply that never settles holds the quit only for a while', async () => {
  const { quit, request } = scene();
  request();
  // Five seconds were not enough to give up in the test above; by ten the quit goes ahead although
  // the reply is still unsettled.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(quit).toHaveBeenCalledOnce();
  expect(request()).toBe(false);
});

test('services that hold nothing let the quit through at once', () => {
  const { runs, request } = scene();
  runs.clear();
  expect(request()).toBe(false);
});
