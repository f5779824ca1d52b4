// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { english } from '../../locales/index.ts';
import { Failure } from './failure.tsx';
import { SaidOnce } from './said-once.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('what fails for one reason is said once, by the first on the screen, and read again together', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const read: string[] = [];
  // The first two can be read again, the third cannot. That sets it apart: it is still shown when
  // its words equal theirs.
  const screen = (page: string, side: string) => (
    <SaidOnce>
      <Failure text={page} retry={() => read.push('page')} />
      <Failure text={side} retry={() => read.push('side')} />
      <Failure text="Unreachable." />
    </SaidOnce>
  );
  // A failure already said elsewhere stays in the page with `hidden`, so it has to be filtered
  // out. One without text renders nothing.
  const said = () =>
    [...document.querySelectorAll('[role=alert]:not([hidden])')].map((alert) => alert.textContent);

  await act(() => root.render(screen('', 'Unreachable.')));
  expect(said()).toEqual(['Unreachable. Try again', 'Unreachable.']);
  // Now the page fails for the same reason and stands first, so it speaks and the side falls
  // silent. The count of alerts stays at two.
  await act(() => root.render(screen('Unreachable.', 'Unreachable.')));
  expect(said()).toEqual(['Unreachable. Try again', 'Unreachable.']);
  const button = document.querySelector<HTMLButtonElement>('[role=alert]:not([hidden]) button');
  // One click on the visible button runs both retries, in the order on the screen.
  await act(() => button?.click());
  expect(read).toEqual(['page', 'side']);
  // The button is disabled while the retries run; the empty `act` lets React apply the state that
  // ends this.
  await vi.waitFor(async () => {
    await act(async () => {});
    expect(button?.disabled).toBe(false);
  });

  await act(() => root.render(screen('Unreachable.', 'Refused.')));
  expect(said()).toEqual(['Unreachable. Try again', 'Refused. Try again', 'Unreachable.']);
  await act(() => root.render(screen('', 'Unreachable.')));
  expect(said()).toEqual(['Unreachable. Try again', 'Unreachable.']);
  // The text ends with the request that the button already makes, so it is cut to "Unread." and
  // the button's words follow, without a full stop.
  await act(() => root.render(screen('', 'Unread. Try again.')));
  expect(said()).toEqual(['Unread. Try again', 'Unreachable.']);
  act(() => root.unmount());
});

test('of a read that got no answer nothing is left to be checked', async () => {
  const late = english.common.ownedTrellaneDidNotAnswerInTime75;
  const place = document.createElement('div');
  await act(() =>
    createRoot(place).render(
      <>
        <Failure text={late} />
        <Failure text={late} retry={() => {}} />
      </>,
    ),
  );
  const said = [...place.children].map(({ textContent }) => textContent);
  // Without `retry` the text may concern something that was done after all, so it stays whole.
  // With it, it was only a read, and the shorter sentence stands.
  expect(said).toEqual([late, 'Trellane did not answer in time. Try again']);
});
