// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Contained } from './index.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * A flag outside the component, not a count of renders: React may render a failing component again
 * before it gives up, and each such attempt has to fail, too.
 */
let isBroken = true;
function Page() {
  if (isBroken) throw new Error('Broken');
  return 'The page';
}

test('what breaks leaves the rest in place, and can be tried again', async () => {
  // React also logs errors that a boundary has caught.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);
  const place = document.createElement('div');
  await act(async () =>
    createRoot(place).render(
      <>
        <Contained>
          <Page />
        </Contained>
        The rest
      </>,
    ),
  );
  expect(place.textContent).toMatch(/^Trellane could not complete this request.*The rest$/);
  expect(reported).toHaveBeenCalledTimes(1);
  // Has to change before the click, which clears the boundary's state and renders `Page` anew;
  // otherwise it would throw again.
  isBroken = false;
  await act(async () => place.querySelector('button')?.click());
  expect(place.textContent).toBe('The pageThe rest');
});
