// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Button } from './button.tsx';

// React looks for this flag when `act` is used; without it updates here would log warnings that
// the environment isn't set up for it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('of the buttons in a form only the one for it sends it', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  // The default is prevented because jsdom cannot send a form by itself and would report that as
  // an error.
  const send = vi.fn((event) => event.preventDefault());
  await act(() =>
    root.render(
      <form onSubmit={send}>
        <Button>Choose</Button>
        <Button type="submit">Send</Button>
      </form>,
    ),
  );
  const [choose, submit] = place.querySelectorAll('button');
  // A plain button in a form submits it. This one passes no type, so `Button` gives it "button"
  // and the form hears nothing.
  choose?.click();
  expect(send).not.toHaveBeenCalled();
  submit?.click();
  expect(send).toHaveBeenCalledOnce();
  act(() => root.unmount());
});

test('a second click of a double-click counts only where a button is there to be pressed again and again', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const press = vi.fn();
  await act(() =>
    root.render(
      <>
        <Button onClick={() => press('Queue')}>Queue</Button>
        <Button data-repeats onClick={() => press('Next')}>
          Next
        </Button>
      </>,
    ),
  );
  // `detail` is the browser's click count, so 1 and 2 together make a double-click. Four clicks go
  // out and three are expected: the second on "Queue" is dropped, while `data-repeats` lets both
  // on "Next" through. They must bubble, as React listens at the root.
  for (const button of place.querySelectorAll('button'))
    for (const detail of [1, 2])
      button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }));
  expect(press.mock.calls.flat()).toEqual(['Queue', 'Next', 'Next']);
  act(() => root.unmount());
});

test('the second press of a double-click reaches nothing that has come under the pointer meanwhile', () => {
  const places = ['Open', 'Menu'].map((name) => {
    const place = document.body.appendChild(document.createElement('div'));
    place.textContent = name;
    return place;
  });
  const heard: string[] = [];
  const listen = ({ type, target }: Event) =>
    heard.push(`${type} ${(target as Element).textContent}`);
  for (const name of ['pointerdown', 'pointerup']) document.addEventListener(name, listen);
  const press = (place: Element | undefined, clientX: number) => {
    for (const name of ['pointerdown', 'pointerup'])
      place?.dispatchEvent(new PointerEvent(name, { clientX, bubbles: true }));
  };
  const [open, menu] = places;
  // The second press comes at once and 2 pixels away (10, then 12), on another element, and must
  // not be heard. The third is 78 pixels further on (90) and counts, so four of the six events
  // arrive.
  press(open, 10);
  press(menu, 12);
  press(menu, 90);
  expect(heard).toEqual([
    'pointerdown Open',
    'pointerup Open',
    'pointerdown Menu',
    'pointerup Menu',
  ]);
});
