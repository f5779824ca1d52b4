import { EventEmitter, once } from 'node:events';
import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron';
import { commandLine } from './command-line.ts';
import type { Session } from './connection.ts';
import { createCopies, messageCopy } from './copies.ts';
import { deliver, invoke } from './ipc-main.ts';
import { sizeAfter } from './menu-bar.ts';
import type { PageWindowState, PointerMenu } from './page-desktop.ts';
import { PageFrames } from './page-frames.ts';
import type { Choice, Question } from './page-questions.ts';
import { answerRequest, REQUESTS } from './page-requests.ts';
import {
  FROM_MAIN,
  type MainMessage,
  type PageMessage,
  pageScripts,
  TAG,
  TO_MAIN,
  WORLD,
} from './page-worlds.ts';
import { preventable } from './preventable.ts';
import { inApp, inBrowser } from './protocol.ts';
import { WindowSession } from './window-session.ts';

type WindowOpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0];

interface PageOptions {
  bridgeScript: string;
  subFrames: boolean;
  onWindowState(state: PageWindowState): void;
  /** The person asked to close the window. */
  onCloseRequest(): void;
  /** The person asked to quit the app. */
  onQuitRequest(): void;
}

type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';
type Offered =
  EditCommand | 'send' | 'isDestroyed' | 'setWindowOpenHandler' | 'setWebRTCIPHandlingPolicy';

const copies = createCopies(TAG);

export class WebContentsStandIn extends EventEmitter implements Pick<WebContents, Offered> {
  readonly session = new WindowSession();
  /** Where the person last asked for a menu. */
  pointer = { x: 0, y: 0 };
  readonly #options: PageOptions;
  readonly #page: Promise<Session>;
  #prepared: Promise<unknown> | undefined;
  /** Ids of the documents that have loaded; the start page can do so after the app's own is asked for. */
  readonly #loaded = new Set<string>();
  readonly #frames = new PageFrames();
  readonly #questions = new Map<number, (choice: Choice) => void>();
  #lastQuestion = 0;
  #destroyed = false;
  #loading = '';
  /** While the app itself leads the page somewhere, which is not announced to it. */
  #isLoading = false;
  #navigationAsked = false;
  #windowOpenHandler: WindowOpenHandler | undefined;
  /** How often everything was made larger, or smaller. */
  #size = 0;

  constructor(page: Promise<Session>, options: PageOptions) {
    super();
    this.#options = options;
    this.#page = page.then((session) => {
      this.#prepared = this.#setUp(session);
      return session;
    });
    this.#page.catch(() => {});
  }

  get mainFrame() {
    return this.#frames.main;
  }

  send(channel: string, ...values: unknown[]) {
    const copied = messageCopy(values);
    this.#post(this.#frames.mainContext(), { kind: 'push', channel, values: copied });
  }

  isDestroyed() {
    return this.#destroyed;
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#windowOpenHandler = handler;
  }

  /** Counts for a window that has loaded nothing yet. */
  setWebRTCIPHandlingPolicy(policy: string) {
    this.session.webRtcPolicy = policy;
  }

  undo = () => this.#edit('undo');
  redo = () => this.#edit('redo');
  cut = () => this.#edit('cut');
  copy = () => this.#edit('copy');
  paste = () => this.#edit('paste');
  selectAll = () => this.#edit('selectAll');

  /** Loads an address; completes when the page has loaded. */
  async load(address: string) {
    const page = await this.#page;
    this.#loading = address;
    this.#isLoading = true;
    const url = inBrowser(address);
    const { errorText, loaderId = '' } = await page.send('Page.navigate', { url });
    this.#isLoading = false;
    if (errorText) throw new Error(`${errorText.replace(/^net::/, '')} loading '${address}'`);
    while (!this.#loaded.has(loaderId)) {
      if (this.#destroyed) throw new Error(`The window closed while loading '${address}'`);
      await Promise.race([once(this, 'document-loaded'), once(this, 'destroyed')]);
    }
    await page.send('Page.resetNavigationHistory');
    this.emit('did-finish-load');
  }

  /** Sends one of the browser's own commands; one to a window that is gone is lost. */
  command(name: Parameters<Session['send']>[0], parameters?: object) {
    return this.#page.then((page) => page.send(name, parameters as never)).catch(() => {});
  }

  /** Asks the person in the window. A page that has no place for it or goes away dismisses the question. */
  ask(question: Question): Promise<Choice> {
    const context = this.#frames.mainContext();
    if (context === undefined) return Promise.resolve({});
    const id = ++this.#lastQuestion;
    this.#post(context, { kind: 'ask', id, question });
    return new Promise((resolve) => this.#questions.set(id, resolve));
  }

  /** Refuses an address that would have opened a window of its own; the app hears of it. */
  #refuseWindow(url: string) {
    this.#windowOpenHandler?.({ url } as Parameters<WindowOpenHandler>[0]);
  }

  ended() {
    this.#destroyed = true;
    this.#dismissQuestions();
    this.emit('destroyed');
  }

  /** All in one go: a page that waits for the debugger answers nothing before it runs. */
  #setUp(page: Session) {
    const { bridgeScript, subFrames } = this.#options;
    const scripts = pageScripts(bridgeScript, { subFrames });
    this.#frames.follow(page);
    this.#followNavigation(page);
    page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === TO_MAIN)
        this.#receive(copies.fromText(payload) as PageMessage, executionContextId);
    });
    page.on('Runtime.executionContextsCleared', () => this.#dismissQuestions());
    page.on('Page.windowOpen', ({ url }) => this.#refuseWindow(url));
    page.on('Page.lifecycleEvent', ({ name, frameId, loaderId }) => {
      if (name === 'load') {
        this.#loaded.add(loaderId);
        this.emit('document-loaded');
      }
      if (name === 'firstPaint' && frameId === this.#frames.mainId && this.#loading)
        this.emit('first-paint');
    });
    page.on('Inspector.targetCrashed', () => {
      this.#dismissQuestions();
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
    });

    const commands = [
      page.send('Page.enable'),
      page.send('Inspector.enable'),
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: TO_MAIN, executionContextName: WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: scripts.bridge,
        worldName: WORLD,
      }),
      page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      page.send('Fetch.enable', {
        patterns: this.session.isFiltered ? [...REQUESTS, { urlPattern: '*' }] : REQUESTS,
      }),
      page.send('Runtime.runIfWaitingForDebugger'),
    ];
    return Promise.allSettled(commands);
  }

  /**
   * The page asks before it leaves its document, for a navigation as for the end of the window. Only a
   * navigation is announced before.
   */
  #followNavigation(page: Session) {
    for (const announced of [
      'Page.frameRequestedNavigation',
      'Page.frameStartedNavigating',
    ] as const)
      page.on(announced, ({ frameId }) => {
        if (frameId === this.#frames.mainId) this.#navigationAsked = true;
      });
    page.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
      if (type !== 'beforeunload') {
        // Without a window nobody could answer, and the page would stand still.
        if (!hasBrowserHandler) void this.command('Page.handleJavaScriptDialog', { accept: false });
        return;
      }
      const leaves = this.#navigationAsked;
      this.#navigationAsked = false;
      void this.command('Page.handleJavaScriptDialog', { accept: leaves });
      if (!leaves) this.#options.onCloseRequest();
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      // Without a gesture in the page the browser would close the window without asking it.
      if (!frame.parentId)
        void this.command('Runtime.evaluate', { expression: '0', userGesture: true });
    });
    page.on('Fetch.requestPaused', async (request) => {
      const topDocument =
        request.resourceType === 'Document' && this.#frames.isMain(request.frameId);
      if (topDocument) this.#navigationAsked = false;
      const url = inApp(request.request.url);
      const isAnswered = request.responseStatusCode !== undefined;
      if (topDocument && isAnswered) this.emit('did-navigate', {}, url, request.responseStatusCode);
      // Only what the page before has answered reaches the process of the next document.
      await this.#prepared;
      const allowed =
        isAnswered ||
        ((await this.session.mayRequest(url)) && (!topDocument || this.#mayNavigate(url)));
      answerRequest(page, request, { allowed, topDocument }).catch(() => {});
    });
  }

  #mayNavigate(url: string) {
    if (this.#isLoading && withoutFragment(url) === withoutFragment(this.#loading)) return true;
    return preventable((event) => this.emit('will-navigate', Object.assign(event, { url }), url));
  }

  #receive(message: PageMessage, context: number) {
    const event = { sender: this, senderFrame: this.#frames.ofContext(context) };
    switch (message.kind) {
      case 'invoke': {
        const { id, channel, values } = message;
        invoke(channel, event as unknown as IpcMainInvokeEvent, values).then(
          (value) => this.#post(context, { kind: 'answer', id, value }),
          (error: Error) => this.#post(context, { kind: 'failure', id, message: error.message }),
        );
        break;
      }
      case 'send':
        deliver(message.channel, event as unknown as IpcMainEvent, message.values);
        break;
      case 'window':
        this.#options.onWindowState(message.state);
        break;
      case 'title':
        this.emit('page-title-updated', {}, message.title, true);
        break;
      case 'quit':
        this.#options.onQuitRequest();
        break;
      case 'size-key':
        // On a screen the browser does it itself.
        if (commandLine.hasSwitch('headless'))
          void this.#resize(sizeAfter(message.key, this.#size));
        break;
      case 'open-window':
        this.#refuseWindow(message.address);
        break;
      case 'pointer-menu':
        this.#askForMenu(message.menu);
        break;
      case 'choice':
        this.#questions.get(message.id)?.(message.choice);
        this.#questions.delete(message.id);
        break;
      default:
        message satisfies never;
    }
  }

  /** To a page a larger size is a smaller window with larger pixels. */
  async #resize(size: number) {
    if (size === this.#size) return;
    const page = await this.#page;
    const { cssLayoutViewport } = await page.send('Page.getLayoutMetrics');
    const shrinks = 1.2 ** (this.#size - size);
    this.#size = size;
    await this.command('Emulation.setDeviceMetricsOverride', {
      width: Math.round(cssLayoutViewport.clientWidth * shrinks),
      height: Math.round(cssLayoutViewport.clientHeight * shrinks),
      deviceScaleFactor: 1.2 ** size,
      mobile: false,
    });
  }

  #askForMenu(menu: PointerMenu) {
    this.pointer = { x: menu.x, y: menu.y };
    this.emit('context-menu', {}, menu);
  }

  #dismissQuestions() {
    for (const answer of this.#questions.values()) answer({});
    this.#questions.clear();
  }

  /** Edit commands go through the browser, which alone may read the clipboard. */
  #edit(command: EditCommand) {
    void this.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /** A page that has moved on misses the message. */
  #post(context: number | undefined, message: MainMessage) {
    if (context === undefined || !this.#frames.hasContext(context)) return;
    void this.command('Runtime.callFunctionOn', {
      functionDeclaration: `(text) => globalThis.${FROM_MAIN}(text)`,
      arguments: [{ value: copies.toText(message) }],
      executionContextId: context,
    });
  }
}

const withoutFragment = (url: string) => url.replace(/#.*$/s, '');
