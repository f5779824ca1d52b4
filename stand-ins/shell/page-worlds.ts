import { randomUUID } from 'node:crypto';
import { type Copies, createCopies, messageCopy, type Tagged } from './copies.ts';
import { type DesktopMessage, runDesktop } from './page-desktop.ts';
import { type Answer, askPerson, type Question } from './page-questions.ts';

// The page has two worlds over the same document. The bridge script lives in one of its own, where the
// messaging is; the page's world gets plain frozen objects whose functions call over. Both scripts below
// are handed to the browser as their source, so each uses only its arguments and the browser's globals.

type AnyFunction = (...values: unknown[]) => unknown;
type CreateCopies = typeof createCopies;
type Pack = Parameters<CreateCopies>[1];
type Unpack = Parameters<CreateCopies>[2];

/** Name of the isolated world and of the function that it alone has to reach the main process. */
export const WORLD = 'trellane-bridge';
/** Marks in copied texts what is no plain value; new for every start. */
export const TAG = randomUUID();
export const TO_MAIN = 'shellToMain';
export const FROM_MAIN = 'shellFromMain';

/** What the isolated world tells the main process. */
export type PageMessage =
  | { kind: 'invoke'; id: number; channel: string; values: unknown[] }
  | { kind: 'send'; channel: string; values: unknown[] }
  | DesktopMessage
  | Answer;

/** What the main process tells the isolated world. */
export type MainMessage =
  | { kind: 'push'; channel: string; values: unknown[] }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'ask'; id: number; question: Question };

/** The scripts that every new document of the window runs first. */
export function pageScripts(bridgeScript: string, options: { subFrames: boolean }) {
  const settings = JSON.stringify({ ...options, TAG, TO_MAIN, FROM_MAIN });
  return {
    page: `(${runPageWorld})(${settings}, ${linkWorlds}, ${createCopies});`,
    bridge: `(${runBridgeWorld})(${settings}, ${linkWorlds}, ${createCopies}, ${messageCopy}, ${runDesktop}, ${askPerson},
      function (require, module, exports) {\n${bridgeScript}\n});`,
  };
}

interface Settings {
  subFrames: boolean;
  TAG: string;
  TO_MAIN: string;
  FROM_MAIN: string;
}

/** Receives the bridge objects; runs before any script of the page, which can then no longer interfere. */
function runPageWorld({ subFrames, TAG }: Settings, link: typeof linkWorlds, copies: CreateCopies) {
  if (location.protocol === 'data:' || (window.top !== window && !subFrames)) return;
  const { defineProperty, freeze, values } = Object;
  const frozen = (value: unknown): unknown => {
    if (typeof value === 'object' && value) for (const part of values(value)) frozen(part);
    return freeze(value);
  };
  document.addEventListener(
    'shell:port',
    (event) => {
      event.stopImmediatePropagation();
      const port = (event as MouseEvent).relatedTarget;
      if (port)
        link(
          port,
          'to-bridge',
          'to-page',
          (...values) => copies(TAG, ...values),
          (name, value) => {
            defineProperty(window, name as string, { value: frozen(value), enumerable: true });
          },
        );
    },
    { once: true, capture: true },
  );
}

/**
 * Calls functions across the worlds. The port is an event target that only the two ends know; its events
 * are delivered at once, so a function answers as if it were on this side.
 */
function linkWorlds(
  port: EventTarget,
  outgoing: string,
  incoming: string,
  createCopies: (pack: Pack, unpack: Unpack) => Copies,
  expose: AnyFunction,
): AnyFunction {
  // biome-ignore lint/suspicious/noShadowRestrictedNames: the page may replace the global ones later
  const { Promise, Error, CustomEvent, String } = globalThis;
  const { apply } = Reflect;
  const { freeze } = Object;
  const then = Promise.prototype.then;
  const dispatch = port.dispatchEvent.bind(port);
  const detail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')
    ?.get as () => string;

  type Settle = { resolve(value: unknown): void; reject(error: unknown): void };
  const own: Record<number, AnyFunction> = { __proto__: null, 0: expose } as never;
  const settles: Record<number, Settle> = { __proto__: null } as never;
  let lastId = 0;
  let answer: [succeeded: boolean, value: unknown] = [true, undefined];

  const post = (...message: unknown[]) =>
    dispatch(new CustomEvent(outgoing, { detail: copies.toText(message) }));
  const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  const pack = (value: unknown): Tagged | undefined => {
    if (typeof value === 'function') {
      const id = ++lastId;
      own[id] = value as AnyFunction;
      return ['function', id];
    }
    if (!(value instanceof Promise)) return;
    const id = ++lastId;
    apply(then, value, [
      (result: unknown) => post('settle', id, true, result),
      (error: unknown) => post('settle', id, false, textOf(error)),
    ]);
    return ['promise', id];
  };
  const unpack = ([kind, id = 0]: Tagged): unknown => {
    if (kind === 'function') return freeze((...values: unknown[]) => call(id, values));
    if (kind === 'promise')
      return new Promise((resolve, reject) => {
        settles[id] = { resolve, reject };
      });
  };
  const copies: Copies = createCopies(pack, unpack);

  function call(id: number, values: unknown[]) {
    post('call', id, values);
    const [succeeded, value] = answer;
    answer = [true, undefined];
    if (!succeeded) throw new Error(value as string);
    return value;
  }

  port.addEventListener(incoming, (event) => {
    const message = copies.fromText(apply(detail, event, [])) as [string, ...unknown[]];
    if (message[0] === 'call') {
      const id = message[1] as number;
      const values = message[2] as unknown[];
      try {
        const run = own[id];
        post('answer', true, run ? apply(run, undefined, values) : undefined);
      } catch (error) {
        post('answer', false, textOf(error));
      }
    } else if (message[0] === 'answer') {
      answer = [message[1] as boolean, message[2]];
    } else {
      const id = message[1] as number;
      const settle = settles[id];
      delete settles[id];
      if (message[2]) settle?.resolve(message[3]);
      else settle?.reject(new Error(message[3] as string));
    }
  });
  return (...values) => call(0, values);
}

/** Runs the bridge script with its `electron` module, and reports what the window's state follows from. */
function runBridgeWorld(
  { subFrames, TAG, TO_MAIN, FROM_MAIN }: Settings,
  link: typeof linkWorlds,
  createCopies: CreateCopies,
  carried: typeof messageCopy,
  desktop: typeof runDesktop,
  questions: typeof askPerson,
  bridgeScript: (require: AnyFunction, module: { exports: object }, exports: object) => void,
) {
  if (location.protocol === 'data:' || (window.top !== window && !subFrames)) return;
  type Listener = (event: object, ...values: unknown[]) => void;
  const world = globalThis as unknown as Record<string, (text: string) => void>;
  const copies = createCopies(TAG);
  const post = (message: PageMessage) => world[TO_MAIN]?.(copies.toText(message));

  if (window.top === window) desktop(post);
  const ask = questions(post);

  const requests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Listener[]>();
  let lastId = 0;
  const ipcRenderer = {
    invoke: (channel: string, ...values: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        post({ kind: 'invoke', id, channel, values: carried(values) });
        requests.set(id, { resolve, reject });
      }),
    send: (channel: string, ...values: unknown[]) =>
      post({ kind: 'send', channel, values: carried(values) }),
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener(channel: string, listener: Listener) {
      const left = [...(listeners.get(channel) ?? [])];
      const index = left.lastIndexOf(listener);
      if (index !== -1) left.splice(index, 1);
      listeners.set(channel, left);
      return ipcRenderer;
    },
  };
  world[FROM_MAIN] = (text) => {
    const message = copies.fromText(text) as MainMessage;
    if (message.kind === 'push') {
      for (const listener of listeners.get(message.channel) ?? [])
        listener({ sender: ipcRenderer }, ...message.values);
      return;
    }
    if (message.kind === 'ask') {
      ask(message.id, message.question);
      return;
    }
    const request = requests.get(message.id);
    requests.delete(message.id);
    if (message.kind === 'answer') request?.resolve(message.value);
    else request?.reject(new Error(message.message));
  };

  const port = new EventTarget();
  const exposeInMainWorld = link(
    port,
    'to-page',
    'to-bridge',
    (...values) => createCopies(TAG, ...values),
    () => {},
  );
  document.dispatchEvent(new MouseEvent('shell:port', { relatedTarget: port }));

  const electron = { contextBridge: { exposeInMainWorld }, ipcRenderer };
  const module = { exports: {} };
  const require: AnyFunction = (name) => {
    if (name === 'electron') return electron;
    throw new Error(`module not found: ${name}`);
  };
  bridgeScript(require, module, module.exports);
}
