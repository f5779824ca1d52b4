import type { BrowserWindow, Point, Rectangle } from 'electron';

type MovableWindow = Pick<
  BrowserWindow,
  'isFocused' | 'isMovable' | 'isFullScreen' | 'isMaximized' | 'getBounds' | 'setBounds'
>;

/**
 * Moves a window while the person drags its tab strip. Both positions come from the system's cursor: the
 * page moves with the window, so its own pointer positions would make the window tremble. The size goes along as it was:
 * on an enlarged Windows screen it is rounded at each reading, and the window would grow on the way.
 */
export function createTabStripWindowDrag(cursor: () => Point) {
  const drags = new WeakMap<MovableWindow, { cursor: Point; window: Rectangle }>();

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
    if (phase === 'begin') {
      drags.set(window, { cursor: cursor(), window: window.getBounds() });
      return;
    }
    const start = drags.get(window);
    if (!start) return;
    const now = cursor();
    const { x, y } = window.getBounds();
    const next = {
      x: start.window.x + now.x - start.cursor.x,
      y: start.window.y + now.y - start.cursor.y,
    };
    if (next.x !== x || next.y !== y) window.setBounds({ ...start.window, ...next });
  };
}
