import type { Point } from 'electron';

let cursor: Point = { x: 0, y: 0 };

/** Knows the cursor only where it last moved over a window, which is all that dragging one needs. */
export const screen = {
  getCursorScreenPoint: (): Point => ({ ...cursor }),
  moveCursor(point: Point) {
    cursor = point;
  },
};
