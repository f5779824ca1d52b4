import { EventEmitter } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from 'electron';
import { app } from './app.ts';
import { type Chromium, startChromium } from './chromium.ts';
import type { PageWindowState } from './page-desktop.ts';
import { preventable } from './preventable.ts';
import { inBrowser, isOwn } from './protocol.ts';
import { screen } from './screen.ts';
import { WebContentsStandIn } from './web-contents.ts';
import { WindowPlace } from './window-place.ts';
import { joinWindow } from './window-target.ts';

const open = new Set<BrowserWindowStandIn>();
/** Two browsers cannot share one profile: a new window with the app's own storage waits until the one before has ended. */
let profileFree: Promise<void> = Promise.resolve();

type Offered =
  | 'loadURL'
  | 'show'
  | 'focus'
  | 'restore'
  | 'close'
  | 'destroy'
  | 'isDestroyed'
  | 'isFocused'
  | 'isMinimized'
  | 'isMaximized'
  | 'isFullScreen'
  | 'isMovable'
  | 'getBounds'
  | 'setBounds'
  | 'setTitle';

/** The one window of a browser of its own. */
export class BrowserWindowStandIn extends EventEmitter implements Pick<BrowserWindow, Offered> {
  static getAllWindows = () => [...open];
  static getFocusedWindow = () => [...open].find((window) => window.isFocused()) ?? null;

  readonly webContents: WebContentsStandIn;
  readonly #options: BrowserWindowConstructorOptions;
  readonly #chromium: Promise<Chromium>;
  readonly #place: WindowPlace;
  #title: string;
  #focused = false;
  #closing = false;
  #closed = false;
  /** What was asked for before the browser starts. */
  #firstPage = '';
  /** Starts the browser of a window with storage of its own; until then its proxy can be set. */
  #begin: (() => void) | undefined;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    this.#options = options;
    this.#title = options.title ?? app.getName();
    if (options.webPreferences?.partition)
      this.#chromium = new Promise<void>((resolve) => {
        this.#begin = resolve;
      }).then(() => this.#start());
    else {
      this.#chromium = profileFree.then(() => this.#start());
      profileFree = this.#chromium.then(
        ({ ended }) => ended,
        () => {},
      );
    }
    const target = this.#chromium.then(joinWindow);
    const { width = 800, height = 600, minWidth = 0, minHeight = 0 } = options;
    this.#place = new WindowPlace(
      target,
      { width, height },
      { width: minWidth, height: minHeight },
    );
    const { preload, nodeIntegrationInSubFrames = false } = options.webPreferences ?? {};
    this.webContents = new WebContentsStandIn(
      target.then(({ page }) => page),
      {
        bridgeScript: preload ? readFileSync(preload, 'utf8') : '',
        subFrames: nodeIntegrationInSubFrames,
        onWindowState: (state) => this.#observe(state),
        onCloseRequest: () => this.close(),
        onQuitRequest: () => app.quit(),
      },
    );
    this.webContents.once('first-paint', () => this.emit('ready-to-show'));
    this.webContents.on('page-title-updated', (_event, title) => this.#followTitle(title));
    open.add(this);
    app.windowOpened(this);
    this.#chromium.then(
      ({ ended }) => ended.then(() => this.#ended()),
      (error) => {
        console.error(`The window could not be opened. ${error.message}`);
        this.#ended();
      },
    );
  }

  loadURL(address: string) {
    this.#firstPage ||= address;
    this.#begin?.();
    this.#begin = undefined;
    return this.webContents.load(address);
  }

  show() {
    this.focus();
  }

  focus() {
    void this.webContents.command('Page.bringToFront');
  }

  restore() {
    this.#place.change('normal');
  }

  /** Asks to close, as the window's own button does: a listener may hold the window open. */
  close() {
    this.askToClose();
  }

  askToClose() {
    if (this.#closing) return true;
    const closes = preventable((event) => this.emit('close', event));
    if (closes) this.#close(true);
    return closes;
  }

  destroy() {
    this.#close(false);
  }

  #close(tellsPage: boolean) {
    this.#closing = true;
    if (this.#begin) return this.#ended();
    void this.#chromium.then(({ close }) => close(tellsPage)).catch(() => {});
  }

  /** True at once; "closed" follows when the browser has saved the page's data. */
  isDestroyed() {
    return this.#closing;
  }

  isFocused() {
    return this.#focused;
  }

  isMinimized() {
    return this.#place.state === 'minimized';
  }

  isMaximized() {
    return this.#place.state === 'maximized';
  }

  isFullScreen() {
    return this.#place.state === 'fullscreen';
  }

  isMovable() {
    return true;
  }

  getBounds() {
    return { ...this.#place.bounds };
  }

  setBounds(bounds: Partial<Rectangle>) {
    this.#place.move(bounds);
  }

  setTitle(title: string) {
    this.#title = title;
    void this.webContents.command('Runtime.evaluate', {
      expression: `document.title = ${JSON.stringify(title)}`,
    });
  }

  #start() {
    const { width = 800, height = 600, backgroundColor = '#fff' } = this.#options;
    const blank = `<title>${this.#title}</title><html style="background:${backgroundColor}">`;
    const { partition } = this.#options.webPreferences ?? {};
    const partitions = join(app.getPath('userData'), 'partitions');
    const profile = partition
      ? join(partitions, partition)
      : join(app.getPath('userData'), 'browser');
    const debuggingPort = app.commandLine.getSwitchValue('remote-debugging-port');
    // Nothing of it is kept; what a killed app has left goes with the next window.
    if (!partition) rmSync(partitions, { recursive: true, force: true });
    const chromium = startChromium({
      profile,
      // The page that is loaded replaces it before it shows, soonest in the process of the same address. One from
      // elsewhere would be asked for here, before the app could refuse it.
      startPage: isOwn(this.#firstPage)
        ? inBrowser(this.#firstPage)
        : `data:text/html;charset=utf-8,${encodeURIComponent(blank)}`,
      width,
      height,
      headless: app.commandLine.hasSwitch('headless'),
      ownsProfile: app.hasSingleInstanceLock(),
      // Its port stands in a file of the profile.
      debuggingPort: partition && debuggingPort ? '0' : debuggingPort,
      proxy: this.webContents.session.proxy,
      webRtcPolicy: this.webContents.session.webRtcPolicy,
    });
    if (partition)
      void chromium.ended.then(() =>
        rmSync(profile, { recursive: true, force: true, maxRetries: 5 }),
      );
    return chromium;
  }

  #observe({ focused, position, cursor }: PageWindowState) {
    if (position) {
      const [x, y] = position;
      Object.assign(this.#place.bounds, { x, y });
      this.#place.refresh();
    }
    if (cursor) screen.moveCursor(cursor);
    if (focused === this.#focused) return;
    this.#focused = focused;
    this.emit(focused ? 'focus' : 'blur');
  }

  #followTitle(title: string) {
    if (title === this.#title) return;
    const follows = preventable((event) => this.emit('page-title-updated', event, title, true));
    if (follows) this.#title = title;
    else this.setTitle(this.#title);
  }

  #ended() {
    if (this.#closed) return;
    this.#closing = true;
    this.#closed = true;
    this.#focused = false;
    open.delete(this);
    this.webContents.ended();
    this.emit('closed');
    app.windowClosed(this);
  }
}
