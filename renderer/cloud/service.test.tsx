// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { request } from '../../shared/cloud/index.ts';
import { ASKED_EVERY, PATIENCE, service } from './service.ts';
import { useRemote } from './use-remote.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => {
  vi.useRealTimers();
  delete window.trellane;
});

const refused = (status?: number) => async () => ({
  __trellaneApiError: { message: 'No.', status },
});
const unreached = () => Promise.reject(new TypeError('fetch failed'));
const silent = () => new Promise<never>(() => {});
const list = request('GET', '/api/workspaces/{org}/list', { answer: z.string() });

function List({ org }: { org: string }) {
  const { value, error } = useRemote(list, { org });
  return `${value ?? '-'} ${error ?? '-'}`;
}

/** A list that was read before, read again: by a service that answers so, and so when it is asked for itself. */
async function reading(org: string, ofList: () => Promise<unknown>, ofService = ofList) {
  vi.useFakeTimers();
  let isWell = true;
  const asked: string[] = [];
  const api = vi.fn(async ({ path }: { path: string }) => {
    asked.push(path);
    if (isWell) return path === '/api/me' ? { user: null } : `read ${asked.length}`;
    return path === '/api/me' ? ofService() : ofList();
  });
  window.trellane = { api } as unknown as TrellaneBridge;
  const place = document.createElement('div');
  const root = createRoot(place);
  const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time));
  await act(async () => root.render(<List org={org} />));
  isWell = false;
  await act(async () => root.render(null));
  await act(async () => root.render(<List org={org} />));
  await pass(PATIENCE);
  return {
    asked,
    said: () => place.textContent,
    async recover() {
      isWell = true;
      await pass(ASKED_EVERY);
      const text = place.textContent;
      act(() => root.unmount());
      return text;
    },
  };
}

test.each([
  ['nothing', unreached],
  ['502', refused(502)],
  ['504', refused(504)],
  ['no readable answer', refused()],
])(
  'a service that answers %s is away; what is shown stays, and is read anew by the first answer',
  async (name, answer) => {
    const { said, recover, asked } = await reading(name, answer);
    expect([said(), service.getState().isAway]).toEqual(['read 1 -', true]);
    expect(asked.filter((path) => path === '/api/me')).toHaveLength(1);
    expect(await recover()).toMatch(/^read [5-9] -$/);
    expect(service.getState().isAway).toBe(false);
  },
);

test.each([
  [
    'one request fails',
    unreached,
    refused(401),
    'read 1 Trellane could not be reached. Check your connection and try again.',
  ],
  ['the service breaks', refused(500), refused(500), 'read 1 No.'],
  ['one answer is late', silent, async () => ({ user: null }), 'read 1 -'],
])('it is not away when %s', async (name, ofList, ofService, text) => {
  const { said, recover } = await reading(name, ofList, ofService);
  expect([said(), service.getState().isAway]).toEqual([text, false]);
  await recover();
});
