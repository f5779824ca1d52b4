// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Button } from './button.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('of the buttons in a form only the one for it sends it', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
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
  for (const button of place.querySelectorAll('button'))
    for (const detail of [1, 2])
      button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }));
  expect(press.mock.calls.flat()).toEqual(['Queue', 'Next', 'Next']);
  act(() => root.unmount());
});
