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
  position: [x: number, y: number] = [0, 0];
  readonly #target: Promise<WindowTarget>;
  readonly #smallest: { width: number; height: number };
  #settling: NodeJS.Timeout | undefined;

  constructor(target: Promise<WindowTarget>, smallest: { width: number; height: number }) {
    this.#target = target;
    this.#smallest = smallest;
  }

  move(x: number, y: number) {
    this.position = [x, y];
    this.#set({ left: x, top: y });
  }

  change(state: WindowState) {
    this.state = state;
    this.#set({ windowState: state });
  }

  /** Asks the browser anew, after the page has noticed a change. */
  refresh() {
    this.#withWindow(async ({ browser, targetId }) => {
      const { bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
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
