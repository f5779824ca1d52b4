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
