import type { BrowserWindow, Point } from 'electron';

type MovableWindow = Pick<
  BrowserWindow,
  'isFocused' | 'isMovable' | 'isFullScreen' | 'isMaximized' | 'getPosition' | 'setPosition'
>;

/**
 * Moves a window while the person drags its tab strip. Both positions come from the system's cursor: the
 * page moves with the window, so its own pointer positions would make the window tremble.
 */
export function createTabStripWindowDrag(cursor: () => Point) {
  const drags = new WeakMap<MovableWindow, { cursor: Point; window: Point }>();

  return (window: MovableWindow, phase: string) => {
    if (phase === 'end') drags.delete(window);
    if (phase !== 'begin' && phase !== 'move') return;
    if (
      !window.isFocused() ||
      !window.isMovable() ||
      window.isFullScreen() ||
      window.isMaximized()
    ) {
      drags.delete(window);
      return;
    }
    const [x = 0, y = 0] = window.getPosition();
    if (phase === 'begin') {
      drags.set(window, { cursor: cursor(), window: { x, y } });
      return;
    }
    const start = drags.get(window);
    if (!start) return;
    const now = cursor();
    const next = {
      x: start.window.x + now.x - start.cursor.x,
      y: start.window.y + now.y - start.cursor.y,
    };
    if (next.x !== x || next.y !== y) window.setPosition(next.x, next.y);
  };
}
