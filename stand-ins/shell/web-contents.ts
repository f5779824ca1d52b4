import { EventEmitter } from 'node:events';
import type { Event, IpcMainEvent, IpcMainInvokeEvent, WebContents, WebFrameMain } from 'electron';
import type { Session } from './connection.ts';
import { createCopies } from './copies.ts';
import { deliver, invoke } from './ipc-main.ts';
import { answerRequest, REQUESTS } from './page-requests.ts';
import {
  FROM_MAIN,
  type MainMessage,
  type PageMessage,
  type PageWindowState,
  pageScripts,
  TAG,
  TO_MAIN,
  WORLD,
} from './page-worlds.ts';

type WindowOpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0];

/** A frame of the page, by the browser's word. */
interface Frame extends Pick<WebFrameMain, 'parent' | 'top'> {
  url: string;
}

export interface PageOptions {
  bridgeScript: string;
  subFrames: boolean;
  /** The only folder whose files the page may read. */
  filesFolder: string;
  onWindowState(state: PageWindowState): void;
  /** The person asked to close the window. */
  onCloseRequest(): void;
}

const copies = createCopies(TAG);

export class WebContentsStandIn
  extends EventEmitter
  implements Pick<WebContents, 'send' | 'isDestroyed' | 'setWindowOpenHandler' | 'reload'>
{
  readonly session = {
    // Every permission is refused by the browser's own switch; there is nobody to ask.
    setPermissionRequestHandler() {},
  };
  readonly #options: PageOptions;
  readonly #page: Promise<Session>;
  readonly #frames = new Map<string, Frame>();
  /** The bridge script's execution contexts, with the frame of each. */
  readonly #contexts = new Map<number, string>();
  #mainFrame: Frame = { url: '', parent: null, top: null };
  #mainFrameId = '';
  #destroyed = false;
  #loading = '';
  #navigationAsked = false;
  #windowOpenHandler: WindowOpenHandler | undefined;

  constructor(page: Promise<Session>, options: PageOptions) {
    super();
    this.#options = options;
    this.#page = page.then((session) => {
      this.#setUp(session);
      return session;
    });
    this.#page.catch(() => {});
  }

  get mainFrame() {
    return this.#mainFrame;
  }

  send(channel: string, ...values: unknown[]) {
    this.#post(this.#mainContext(), { kind: 'push', channel, values });
  }

  isDestroyed() {
    return this.#destroyed;
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#windowOpenHandler = handler;
  }

  reload() {
    void this.command('Page.reload');
  }

  /** Loads an address; completes when the page has loaded. */
  async load(address: string) {
    const page = await this.#page;
    this.#loading = address;
    const loaded = new Promise<void>((resolve) =>
      page.once('Page.loadEventFired', () => resolve()),
    );
    const { errorText } = await page.send('Page.navigate', { url: address });
    if (errorText) throw new Error(`${errorText.replace(/^net::/, '')} loading '${address}'`);
    await loaded;
    await page.send('Page.resetNavigationHistory');
    this.emit('did-finish-load');
  }

  /** Sends one of the browser's own commands; one to a window that is gone is lost. */
  command(name: Parameters<Session['send']>[0], parameters?: object) {
    return this.#page.then((page) => page.send(name, parameters as never)).catch(() => {});
  }

  ended() {
    this.#destroyed = true;
    this.emit('destroyed');
  }

  /** All in one go: a page that waits for the debugger answers nothing before it runs. */
  #setUp(page: Session) {
    const { bridgeScript, subFrames } = this.#options;
    const scripts = pageScripts(bridgeScript, { subFrames });
    page.on('Runtime.executionContextCreated', ({ context }) => {
      const frame = context.auxData as { frameId: string } | undefined;
      if (context.name === WORLD && frame) this.#contexts.set(context.id, frame.frameId);
    });
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#contexts.delete(executionContextId),
    );
    page.on('Runtime.executionContextsCleared', () => this.#contexts.clear());
    page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === TO_MAIN)
        this.#receive(copies.fromText(payload) as PageMessage, executionContextId);
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      const url = frame.url + (frame.urlFragment ?? '');
      if (frame.parentId) this.#addFrame(frame.id, frame.parentId).url = url;
      else {
        this.#mainFrame.url = url;
        this.#mainFrameId = frame.id;
        this.#frames.clear();
        this.#frames.set(frame.id, this.#mainFrame);
        // Without a gesture in the page the browser would close the window without asking it.
        void page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
      }
    });
    page.on('Page.frameAttached', ({ frameId, parentFrameId }) =>
      this.#addFrame(frameId, parentFrameId),
    );
    page.on('Page.frameDetached', ({ frameId }) => this.#frames.delete(frameId));
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.#frames.get(frameId);
      if (frame) frame.url = url;
    });
    // The page asks before it leaves its document, for a navigation as for the end of the window. Only a
    // navigation is announced before.
    for (const announced of [
      'Page.frameRequestedNavigation',
      'Page.frameStartedNavigating',
    ] as const)
      page.on(announced, ({ frameId }) => {
        if (frameId === this.#mainFrameId) this.#navigationAsked = true;
      });
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const leaves = this.#navigationAsked;
      this.#navigationAsked = false;
      void page.send('Page.handleJavaScriptDialog', { accept: leaves }).catch(() => {});
      if (!leaves) this.#options.onCloseRequest();
    });
    page.on('Page.windowOpen', ({ url }) => {
      this.#windowOpenHandler?.({ url } as Parameters<WindowOpenHandler>[0]);
    });
    page.on('Page.lifecycleEvent', ({ name, frameId }) => {
      if (name === 'firstPaint' && frameId === this.#mainFrameId && this.#loading)
        this.emit('first-paint');
    });
    page.on('Inspector.targetCrashed', () =>
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 }),
    );
    page.on('Fetch.requestPaused', (request) => {
      const navigates =
        request.resourceType === 'Document' && request.frameId === this.#mainFrameId;
      if (navigates) this.#navigationAsked = false;
      const allowed = !navigates || this.#mayNavigate(request.request.url);
      const { filesFolder } = this.#options;
      answerRequest(page, request, { allowed, topDocument: navigates, filesFolder }).catch(
        () => {},
      );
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
      page.send('Fetch.enable', { patterns: REQUESTS }),
      page.send('Runtime.runIfWaitingForDebugger'),
    ];
    for (const command of commands) command.catch(() => {});
  }

  #addFrame(id: string, parentId: string) {
    const known = this.#frames.get(id);
    if (known) return known;
    const parent = this.#frames.get(parentId) ?? this.#mainFrame;
    const frame: Frame = {
      url: '',
      parent: parent as WebFrameMain,
      top: this.#mainFrame as WebFrameMain,
    };
    this.#frames.set(id, frame);
    return frame;
  }

  #mayNavigate(url: string) {
    if (withoutFragment(url) === withoutFragment(this.#loading)) return true;
    let prevented = false;
    const event = { url, preventDefault: () => (prevented = true) };
    this.emit('will-navigate', event as unknown as Event, url);
    return !prevented;
  }

  #mainContext() {
    for (const [id, frameId] of this.#contexts) if (frameId === this.#mainFrameId) return id;
  }

  #receive(message: PageMessage, context: number) {
    if (message.kind === 'window') {
      this.#options.onWindowState(message.state);
      return;
    }
    const event = {
      sender: this,
      senderFrame: this.#frames.get(this.#contexts.get(context) ?? '') ?? null,
    };
    if (message.kind === 'send') {
      deliver(message.channel, event as unknown as IpcMainEvent, message.values);
      return;
    }
    const { id, channel, values } = message;
    invoke(channel, event as unknown as IpcMainInvokeEvent, values).then(
      (value) => this.#post(context, { kind: 'answer', id, value }),
      (error: Error) => this.#post(context, { kind: 'failure', id, message: error.message }),
    );
  }

  /** A page that has moved on misses the message. */
  #post(context: number | undefined, message: MainMessage) {
    if (context === undefined || !this.#contexts.has(context)) return;
    const value = copies.toText(message);
    void this.#page
      .then((page) =>
        page.send('Runtime.callFunctionOn', {
          functionDeclaration: `(text) => globalThis.${FROM_MAIN}(text)`,
          arguments: [{ value }],
          executionContextId: context,
        }),
      )
      .catch(() => {});
  }
}

const withoutFragment = (url: string) => url.replace(/#.*$/s, '');
