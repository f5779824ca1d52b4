import type { WebFrameMain } from 'electron';
import type { Session } from './connection.ts';
import { WORLD } from './page-worlds.ts';
import { inApp } from './protocol.ts';

/** A frame of the page, by the browser's word. */
interface Frame extends Pick<WebFrameMain, 'parent' | 'top'> {
  url: string;
}

/** Which frames the page has, and in which execution context of each the bridge script lives. */
export class PageFrames {
  readonly main: Frame = { url: '', parent: null, top: null };
  mainId = '';
  readonly #frames = new Map<string, Frame>();
  /** Frame ids by context. The numbers of contexts are used again for later documents. */
  readonly #contexts = new Map<number, string>();

  follow(page: Session) {
    page.on('Page.frameAttached', ({ frameId, parentFrameId }) =>
      this.#add(frameId, parentFrameId),
    );
    page.on('Page.frameDetached', ({ frameId }) => this.#frames.delete(frameId));
    page.on('Page.frameNavigated', ({ frame }) => {
      const url = inApp(frame.url + (frame.urlFragment ?? ''));
      if (frame.parentId) {
        this.#add(frame.id, frame.parentId).url = url;
        return;
      }
      this.main.url = url;
      this.mainId = frame.id;
      this.#frames.clear();
      this.#frames.set(frame.id, this.main);
    });
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.#frames.get(frameId);
      if (frame) frame.url = inApp(url);
    });
    page.on('Runtime.executionContextCreated', ({ context }) => {
      const frame = context.auxData as { frameId: string } | undefined;
      if (context.name === WORLD && frame) this.#contexts.set(context.id, frame.frameId);
    });
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#contexts.delete(executionContextId),
    );
    page.on('Runtime.executionContextsCleared', () => this.#contexts.clear());
    page.on('Inspector.targetCrashed', () => this.#contexts.clear());
  }

  /** Before the first document has come, nobody else can ask for one. */
  isMain(frameId: string) {
    return !this.mainId || frameId === this.mainId;
  }

  hasContext(context: number) {
    return this.#contexts.has(context);
  }

  /** The frame of a context, or nothing when its document is gone. */
  ofContext(context: number): Frame | null {
    return this.#frames.get(this.#contexts.get(context) ?? '') ?? null;
  }

  mainContext() {
    for (const [context, frameId] of this.#contexts) if (frameId === this.mainId) return context;
  }

  #add(id: string, parentId: string) {
    const known = this.#frames.get(id);
    if (known) return known;
    const parent = this.#frames.get(parentId) ?? this.main;
    const frame: Frame = {
      url: '',
      parent: parent as WebFrameMain,
      top: this.main as WebFrameMain,
    };
    this.#frames.set(id, frame);
    return frame;
  }
}
