import type { Chromium } from './chromium.ts';
import type { Session } from './connection.ts';

export interface WindowTarget {
  browser: Session;
  page: Session;
  targetId: string;
}

/**
 * Joins the browser's one window, whose page waits until its session is set up. Whatever wants a window of
 * its own later is closed before it shows anything.
 */
export function joinWindow(chromium: Chromium): Promise<WindowTarget> {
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
      }
    });
  });
  const commands = [
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
  ];
  for (const command of commands) command.catch(() => {});
  const failed = ended.then(() => {
    throw new Error('The browser ended before its window opened.');
  });
  return Promise.race([joined, failed]);
}
