import type { Chromium } from './chromium.ts';
import type { Session } from './connection.ts';

export interface WindowTarget {
  browser: Session;
  page: Session;
  targetId: string;
}

export interface WindowTargetEvents {
  onTitle(title: string): void;
  /** Something wanted a window of its own; it was closed before it showed anything. */
  onOtherWindow(address: string): void;
}

/** Joins the browser's one window, whose page waits until its session is set up. */
export function joinWindow(chromium: Chromium, events: WindowTargetEvents): Promise<WindowTarget> {
  const { browser, ended } = chromium;
  let own: string | undefined;
  const joined = new Promise<WindowTarget>((resolve) => {
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, url } = targetInfo;
      const page = chromium.page(sessionId);
      if (!own) {
        own = targetId;
        resolve({ browser, page, targetId });
      } else if (url.startsWith('devtools:')) {
        void page.send('Runtime.runIfWaitingForDebugger').catch(() => {});
      } else {
        void browser.send('Target.closeTarget', { targetId }).catch(() => {});
        events.onOtherWindow(url);
      }
    });
  });
  browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
    if (targetInfo.targetId === own) events.onTitle(targetInfo.title);
  });
  const filter = [{ type: 'page' }];
  const commands = [
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    browser.send('Target.setDiscoverTargets', { discover: true, filter }),
    browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    }),
  ];
  for (const command of commands) command.catch(() => {});
  const failed = ended.then(() => {
    throw new Error('The browser ended before its window opened.');
  });
  return Promise.race([joined, failed]);
}
