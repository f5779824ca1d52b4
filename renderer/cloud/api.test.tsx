// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import {
  accountRequests,
  actionRequests,
  filled,
  request,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';
import { keepAnswer, keptAnswer } from './answers.ts';
import {
  accountApi,
  api,
  invalidateAccountApiReads,
  invalidateApiReads,
  sessionEndedEvent,
} from './api.ts';
import { onChange, tellActionsChanged, tellChanged } from './changes.ts';
import { asActionsChange, useRemote } from './use-remote.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const bridge = vi.fn<TrellaneBridge['api']>();
beforeEach(() => {
  window.trellane = { api: bridge } as unknown as TrellaneBridge;
});
afterEach(() => {
  bridge.mockReset();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  delete window.trellane;
});

test('failures of the desktop app: the service answered, or nothing came back', async () => {
  const failure = { message: 'No access.', status: 403, code: 'forbidden' };
  bridge.mockResolvedValueOnce({ __trellaneApiError: failure });
  await expect(api('/api/a')).rejects.toMatchObject(failure);
  bridge.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await expect(api('/api/a')).rejects.toMatchObject({
    message: 'Trellane could not be reached. Check your connection and try again.',
    status: undefined,
  });
});

test.each([
  [
    new Response('<p>Bad gateway</p>', { status: 502 }),
    {
      message: 'Trellane could not be reached. Check your connection and try again.',
      status: undefined,
    },
  ],
  [new Response('<p>Broken</p>', { status: 500 }), { message: 'The request failed.' }],
  [
    Response.json(
      { error: 'Too many.', code: 'busy' },
      { status: 429, headers: { 'Retry-After': '2' } },
    ),
    { message: 'Too many.', status: 429, retryAfterMs: 2000, code: 'busy' },
  ],
  [
    Response.json({ message: 'Gone.' }, { status: 404 }),
    { message: 'Gone.', retryAfterMs: undefined },
  ],
])('failures on the web', async (response, expected) => {
  delete window.trellane;
  vi.stubGlobal('fetch', async () => response);
  await expect(api('/api/a', 'POST', {})).rejects.toMatchObject(expected);
});

test('only its own person hears of a lost sign-in, and of GitHub’s in every workspace', async () => {
  const announced = vi.fn();
  window.addEventListener(sessionEndedEvent, announced);
  const refuses = (refusal: object) =>
    bridge.mockResolvedValue({ __trellaneApiError: { message: 'Sign in.', ...refusal } });
  refuses({ status: 401 });
  await expect(api('/api/workspaces/w1/github/repositories')).rejects.toThrow();
  const late = accountApi(accountRequests.gitHubConnection, {});
  invalidateAccountApiReads();
  await expect(late).rejects.toThrow();
  expect(announced).toHaveBeenCalledTimes(1);
  window.removeEventListener(sessionEndedEvent, announced);

  const gitHub = '/api/account/github/connection';
  keepAnswer(gitHub, { connected: true, login: 'robin', gitHub: 'https://github.example' });
  refuses({ status: 403, code: 'github_authorization_required' });
  await expect(api('/api/workspaces/w1/github/repositories')).rejects.toThrow();
  invalidateApiReads();
  expect(keptAnswer(gitHub)).toMatchObject({ connected: false, gitHub: 'https://github.example' });
  invalidateAccountApiReads();
  expect(keptAnswer(gitHub)).toBeUndefined();
});

test('what was to follow a change is not done in the name of the next person', async () => {
  bridge.mockImplementationOnce(async () => invalidateAccountApiReads());
  const steps = api('/api/first', 'POST', {}).then(() => api('/api/second', 'POST', {}));
  await expect(steps).rejects.toThrow('account changed');
  expect(bridge).toHaveBeenCalledTimes(1);
});

test('what was being read of GitHub when it was lost does not bring it back', async () => {
  const answers: ((connection: object) => void)[] = [];
  bridge.mockImplementation(async ({ path }) =>
    path.endsWith('/connection')
      ? new Promise((resolve) => answers.push(resolve))
      : { __trellaneApiError: { status: 403, code: 'github_authorization_required' } },
  );
  const read = accountApi(accountRequests.gitHubConnection, {});
  await expect(api('/api/workspaces/w1/github/repositories')).rejects.toThrow();
  answers[0]?.({ connected: true });
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]?.({ connected: false });
  await expect(read).resolves.toEqual({ connected: false });
});

const list = (path: string) =>
  request('GET', `/api/workspaces/{org}/${path}`, { answer: z.string() });

type ListProps = { of: ReturnType<typeof list>; repeated?: typeof asActionsChange };

function List({ of, repeated }: ListProps) {
  const { value, error } = useRemote(of, { org: 'w1' }, repeated);
  return `${value ?? '-'} ${error ?? '-'}`;
}

test('whoever shows Actions, or the agents that make them, hears of their change', () => {
  const place = { org: 'w1', site: 's1', task: 't1', query: {} };
  const shown = [
    filled(actionRequests.list, place),
    filled(actionRequests.read, place),
    filled(websiteAgentRequests.list, place),
    filled(websiteAgentRequests.ofWebsite, place),
  ];
  const heard: string[] = [];
  const ends = shown.map(({ path }) => onChange(path, () => heard.push(path)));
  tellActionsChanged('w2');
  tellActionsChanged('w1');
  for (const end of ends) end();
  expect(heard).toEqual(shown.map(({ path }) => path));
});

test('a list that others change is read again as time goes by, and keeps its value after a failure', async () => {
  vi.useFakeTimers();
  const container = document.createElement('div');
  const root = createRoot(container);
  const show = (props: ListProps) => act(async () => root.render(<List {...props} />));
  const happens = (event: () => unknown) =>
    act(async () => {
      event();
      await vi.advanceTimersByTimeAsync(0);
    });

  bridge.mockImplementation(
    async ({ path }) => `${path.split('/').at(-1)}${bridge.mock.calls.length}`,
  );
  await show({ of: list('tasks'), repeated: asActionsChange });
  expect(container.textContent).toBe('tasks1 -');
  await happens(() => vi.advanceTimersByTime(15_000));
  await happens(() => window.dispatchEvent(new Event('focus')));
  await happens(() => tellChanged(list('tasks'), { org: 'w1' }));
  await happens(() => tellChanged(list('task'), { org: 'w1' }));
  expect(container.textContent).toBe('tasks4 -');
  bridge.mockResolvedValueOnce({ __trellaneApiError: { message: 'Not now.', status: 500 } });
  await happens(() => window.dispatchEvent(new Event('focus')));
  expect(container.textContent).toBe('tasks4 Not now.');

  bridge.mockResolvedValueOnce({
    __trellaneApiError: { message: 'Changed.', status: 409, code: 'revision_conflict' },
  });
  await happens(() => api('/api/a', 'POST', {}).catch(() => {}));
  expect(container.textContent).toBe('tasks7 -');

  let answer = (_value: string) => {};
  bridge.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  await show({ of: list('skills') });
  expect(container.textContent).toBe('- -');
  await happens(() => answer('skills'));
  await happens(() => window.dispatchEvent(new Event('focus')));
  expect(container.textContent).toBe('skills -');
  expect(bridge).toHaveBeenCalledTimes(8);
  act(() => root.unmount());
});

test('what was read shows at once the next time, until the cloud refuses it or another person comes', async () => {
  const container = document.createElement('div');
  const answers = (value: string) => async () => value;
  const refuses = (status: number) => async () => ({
    __trellaneApiError: { message: `No ${status}.`, status },
  });
  /** Shows the list anew: what it says before an answer is there, and after it. */
  async function shown(answer: () => Promise<unknown>) {
    let send = () => {};
    bridge.mockImplementationOnce(
      () =>
        new Promise((resolve) => {
          send = () => resolve(answer());
        }),
    );
    const root = createRoot(container);
    await act(async () => root.render(<List of={list('documents')} />));
    const before = container.textContent;
    await act(async () => send());
    const after = container.textContent;
    await act(async () => root.unmount());
    return [before, after];
  }
  expect(await shown(answers('first'))).toEqual(['- -', 'first -']);
  expect(await shown(refuses(500))).toEqual(['first -', 'first No 500.']);
  expect(await shown(answers('second'))).toEqual(['first -', 'second -']);
  expect(await shown(refuses(403))).toEqual(['second -', '- No 403.']);
  expect(await shown(answers('first'))).toEqual(['- -', 'first -']);
  invalidateApiReads();
  expect(await shown(answers('second'))).toEqual(['- -', 'second -']);
});
