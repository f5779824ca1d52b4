import { expect, test } from 'vitest';
import { createTabStripWindowDrag } from './tab-strip-drag.ts';

function scene() {
  const cursor = { x: 100, y: 50 };
  const place = { x: 10, y: 20, width: 800, height: 600, maximized: false };
  const drag = createTabStripWindowDrag(() => ({ ...cursor }));
  const window = {
    isFocused: () => true,
    isMovable: () => true,
    isFullScreen: () => false,
    isMaximized: () => place.maximized,
    // As Windows answers on a screen at 125 %.
    getBounds: () => ({ ...place, width: place.width + 1, height: place.height + 1 }),
    setBounds: (bounds: object) => Object.assign(place, bounds),
  };
  return { cursor, place, drag: (phase: string) => drag(window, phase) };
}

test('the window follows the cursor from where the drag began', () => {
  const { cursor, place, drag } = scene();
  drag('begin');
  Object.assign(cursor, { x: 130, y: 45 });
  drag('move');
  expect(place).toMatchObject({ x: 40, y: 15 });
  drag('end');
  Object.assign(cursor, { x: 500, y: 500 });
  drag('move');
  expect(place).toMatchObject({ x: 40, y: 15 });
});

test('the window keeps its size on the way', () => {
  const { cursor, place, drag } = scene();
  drag('begin');
  for (let step = 0; step < 30; step++) {
    cursor.x += 1;
    drag('move');
  }
  expect(place.width).toBeLessThanOrEqual(801);
});

test('a maximised window is not dragged, and becoming one ends the drag', () => {
  const { cursor, place, drag } = scene();
  drag('begin');
  place.maximized = true;
  cursor.x = 300;
  drag('move');
  place.maximized = false;
  drag('move');
  expect(place).toMatchObject({ x: 10, y: 20 });
});
