import type { Rectangle, Size } from 'electron';
import type { WindowTarget } from './window-target.ts';

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

interface Bounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: WindowState;
}

const SETTLE_TIME = 200;

/** Where a window stands and how large it is, as last heard from the browser. */
export class WindowPlace {
  state: WindowState = 'normal';
  readonly bounds: Rectangle;
  readonly #target: Promise<WindowTarget>;
  readonly #smallest: Size;
  #settling: NodeJS.Timeout | undefined;

  constructor(target: Promise<WindowTarget>, size: Size, smallest: Size) {
    this.#target = target;
    this.bounds = { x: 0, y: 0, ...size };
    this.#smallest = smallest;
  }

  move(bounds: Partial<Rectangle>) {
    const { x: left, y: top, width, height } = Object.assign(this.bounds, bounds);
    this.#set({ left, top, width, height });
  }

  change(state: WindowState) {
    this.state = state;
    this.#set({ windowState: state });
  }

  /** Asks the browser anew, after the page has noticed a change. */
  refresh() {
    this.#withWindow(async ({ browser, targetId }) => {
      const { bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
      const { width = 0, height = 0 } = bounds;
      Object.assign(this.bounds, { width, height });
      this.state = bounds.windowState ?? 'normal';
      clearTimeout(this.#settling);
      if (this.state === 'normal')
        this.#settling = setTimeout(() => this.#keepSmallest(bounds), SETTLE_TIME);
    });
  }

  /** The browser knows no smallest size, so a window made smaller grows back once it is let go. */
  #keepSmallest({ width = 0, height = 0 }: Bounds) {
    const { width: least, height: lowest } = this.#smallest;
    if (width < least || height < lowest)
      this.#set({ width: Math.max(width, least), height: Math.max(height, lowest) });
  }

  #set(bounds: Bounds) {
    this.#withWindow(async ({ browser, targetId }) => {
      const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
      await browser.send('Browser.setWindowBounds', { windowId, bounds });
    });
  }

  /** A window that has closed meanwhile needs nothing any more. */
  #withWindow(act: (target: WindowTarget) => Promise<void>) {
    void this.#target.then(act).catch(() => {});
  }
}
