// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { AnswerOf, hostingToolRequests } from '../../shared/cloud/index.ts';
import { ProviderConnection } from './provider-connection.tsx';

/**
 * The type follows the request definition, so a change to the status answer shows up here as a
 * type error.
 */
type Status = AnswerOf<typeof hostingToolRequests.status>;

/**
 * Vitest lifts vi.mock above the imports, so the state its factory closes over has to be hoisted
 * as well. Status is what a GET answers, and sent collects the bodies of other requests.
 */
const cloud = vi.hoisted(() => ({ status: {} as object, sent: [] as unknown[] }));
vi.mock('../cloud/index.ts', () => ({
  ask: async ({ method }: { method: string }, { body }: { body?: unknown }) => {
    // A request with another method records its body and then rejects, which puts connect on its
    // failure path.
    if (method === 'GET') return cloud.status;
    cloud.sent.push(body);
    throw new Error('This token was refused.');
  },
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

async function shown(status: Partial<Status>) {
  // The defaults describe an offered token provider without a connection, so a case names just
  // what differs.
  cloud.status = { offered: true, kind: 'token', connected: false, requests: [], ...status };
  document.body.innerHTML = '<div id="root"></div>';
  const root = createRoot(document.getElementById('root') as HTMLElement);
  // The async act lets the status read begun on mount settle, so the answer is rendered before a
  // test looks.
  await act(async () => root.render(<ProviderConnection place={{ org: 'o', hosting: 'h' }} />));
  return root;
}

test.each<[string, Partial<Status>, string[] | undefined]>([
  ['does not offer one', { offered: false }, undefined],
  ['is not connected by its account', { kind: 'api' }, undefined],
  ['is connected by its account', { kind: 'api', connected: true }, []],
  ['takes a token', {}, ['Connect']],
  ['has a token', { connected: true }, ['Replace token', 'Disconnect']],
])('the connection of a provider that %s', async (_case, status, buttons) => {
  const root = await shown(status);
  const section = document.querySelector('section');
  // A missing section ends up as undefined, which differs from the empty list of a section without
  // buttons.
  const names = section && [...section.querySelectorAll('button')].map((one) => one.textContent);
  expect(names ?? undefined).toEqual(buttons);
  await act(() => root.unmount());
});

test('a token is sent once it is long enough, and stays nowhere when it is refused', async () => {
  const root = await shown({});
  const field = document.querySelector('input') as HTMLInputElement;
  const button = document.querySelector('button') as HTMLButtonElement;
  const type = (text: string) =>
    act(() => {
      // React tracks what is assigned to the element's own value property and would ignore the
      // event as no change. The prototype's setter goes round that tracking, so onChange runs.
      const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value') ?? {};
      set?.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  await type('x'.repeat(15));
  expect(button.disabled).toBe(true);
  await type('x'.repeat(16));
  await act(async () => button.click());
  expect(cloud.sent).toEqual([{ token: 'x'.repeat(16) }]);
  expect(field.value).toBe('');
  expect(document.querySelector('[role=alert]')?.textContent).toBe('This token was refused.');
  await act(() => root.unmount());
});
