import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron';
import { app } from './app.ts';
import { type Chromium, startChromium } from './chromium.ts';
import type { Session } from './connection.ts';
import type { PageWindowState } from './page-worlds.ts';
import { screen } from './screen.ts';
import { WebContentsStandIn } from './web-contents.ts';

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

const open = new Set<BrowserWindowStandIn>();
/** Two browsers cannot share one profile: a new window waits until the one before has ended. */
let profileFree: Promise<void> = Promise.resolve();

type Offered =
  | 'loadURL'
  | 'loadFile'
  | 'show'
  | 'focus'
  | 'restore'
  | 'minimize'
  | 'maximize'
  | 'close'
  | 'destroy'
  | 'isDestroyed'
  | 'isFocused'
  | 'isMinimized'
  | 'isMaximized'
  | 'isFullScreen'
  | 'isMovable'
  | 'getPosition'
  | 'setPosition'
  | 'getTitle'
  | 'setTitle';

/** The one window of a browser of its own. */
export class BrowserWindowStandIn extends EventEmitter implements Pick<BrowserWindow, Offered> {
  static getAllWindows = () => [...open];
  static getFocusedWindow = () => [...open].find((window) => window.isFocused()) ?? null;

  readonly webContents: WebContentsStandIn;
  readonly #options: BrowserWindowConstructorOptions;
  readonly #chromium: Promise<Chromium>;
  readonly #targetId: Promise<string>;
  #title: string;
  #state: WindowState = 'normal';
  #focused = false;
  #position: [x: number, y: number] = [0, 0];
  #destroyed = false;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    this.#options = options;
    this.#title = options.title ?? app.getName();
    this.#chromium = profileFree.then(() => this.#start());
    profileFree = this.#chromium.then(
      ({ ended }) => ended,
      () => {},
    );
    const page = this.#chromium.then(attachPage);
    this.#targetId = page.then(({ targetId }) => targetId);
    const { preload, nodeIntegrationInSubFrames = false } = options.webPreferences ?? {};
    this.webContents = new WebContentsStandIn(
      page.then(({ session }) => session),
      {
        bridgeScript: preload ? readFileSync(preload, 'utf8') : '',
        subFrames: nodeIntegrationInSubFrames,
        filesFolder: app.getAppPath(),
        onWindowState: (state) => this.#observe(state),
        onCloseRequest: () => this.close(),
      },
    );
    this.webContents.once('first-paint', () => this.emit('ready-to-show'));
    this.webContents.on('page-title-updated', (title: string) => this.#followTitle(title));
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
    return this.webContents.load(address);
  }

  loadFile(file: string) {
    return this.loadURL(pathToFileURL(file).href);
  }

  show() {
    this.focus();
  }

  focus() {
    void this.webContents.command('Page.bringToFront');
  }

  restore() {
    this.#setState('normal');
  }

  minimize() {
    this.#setState('minimized');
  }

  maximize() {
    this.#setState('maximized');
  }

  /** Asks to close, as the window's own button does: a listener may hold the window open. */
  close() {
    this.askToClose();
  }

  askToClose() {
    if (this.#destroyed) return true;
    let held = false;
    const event = {
      preventDefault() {
        held = true;
      },
    };
    this.emit('close', event);
    if (!held) this.destroy();
    return !held;
  }

  destroy() {
    void this.#chromium.then(({ browser }) => browser.send('Browser.close')).catch(() => {});
  }

  isDestroyed() {
    return this.#destroyed;
  }

  isFocused() {
    return this.#focused;
  }

  isMinimized() {
    return this.#state === 'minimized';
  }

  isMaximized() {
    return this.#state === 'maximized';
  }

  isFullScreen() {
    return this.#state === 'fullscreen';
  }

  isMovable() {
    return true;
  }

  getPosition() {
    return [...this.#position];
  }

  setPosition(x: number, y: number) {
    this.#position = [x, y];
    this.#setBounds({ left: x, top: y });
  }

  getTitle() {
    return this.#title;
  }

  setTitle(title: string) {
    this.#title = title;
    void this.webContents.command('Runtime.evaluate', {
      expression: `document.title = ${JSON.stringify(title)}`,
    });
  }

  #start() {
    const { width = 800, height = 600, backgroundColor = '#fff' } = this.#options;
    const page = `<title>${this.#title}</title><html style="background:${backgroundColor}">`;
    return startChromium({
      profile: join(app.getPath('userData'), 'browser'),
      startPage: `data:text/html;charset=utf-8,${encodeURIComponent(page)}`,
      width,
      height,
      headless: app.commandLine.hasSwitch('headless'),
      debuggingPort: app.commandLine.getSwitchValue('remote-debugging-port'),
    });
  }

  #setState(windowState: WindowState) {
    this.#state = windowState;
    this.#setBounds({ windowState });
  }

  #setBounds(bounds: { left?: number; top?: number; windowState?: WindowState }) {
    void Promise.all([this.#chromium, this.#targetId])
      .then(async ([{ browser }, targetId]) => {
        const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
        await browser.send('Browser.setWindowBounds', { windowId, bounds });
      })
      .catch(() => {});
  }

  #observe({ focused, position, cursor }: PageWindowState) {
    if (position) this.#position = position;
    if (cursor) screen.moveCursor(cursor);
    if (focused === this.#focused) return;
    this.#focused = focused;
    this.emit(focused ? 'focus' : 'blur');
  }

  #followTitle(title: string) {
    let kept = false;
    const event = {
      preventDefault() {
        kept = true;
      },
    };
    this.emit('page-title-updated', event, title, true);
    if (kept) this.setTitle(this.#title);
    else this.#title = title;
  }

  #ended() {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#focused = false;
    open.delete(this);
    this.webContents.ended();
    this.emit('closed');
    app.windowClosed(this);
  }
}

/** Joins the browser's one page; it waits until its session is set up. */
function attachPage({ browser, page, ended }: Chromium) {
  const attached = new Promise<{ session: Session; targetId: string }>((resolve) => {
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) =>
      resolve({ session: page(sessionId), targetId: targetInfo.targetId }),
    );
  });
  void browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }).catch(() => {});
  void browser
    .send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    .catch(() => {});
  const failed = ended.then(() => {
    throw new Error('The browser ended before its window opened');
  });
  return Promise.race([attached, failed]);
}
