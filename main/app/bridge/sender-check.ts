import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron';

export type BridgeEvent = IpcMainEvent | IpcMainInvokeEvent;

/** The one page that may speak to the main process. */
interface TrustedPage {
  contents(): WebContents | undefined;
  ownPage: string;
  /** Address of the development page, while there is one. */
  developmentPage(): string | undefined;
}

/**
 * Throws unless the message comes from the top frame of the main window's own page. Everything is read
 * from the shell before the first wait: the sending frame is gone when the page has moved on.
 */
export function checkSender(event: BridgeEvent, page: TrustedPage) {
  const contents = page.contents();
  const frame = event.senderFrame;
  if (!contents || event.sender !== contents || !frame || frame !== contents.mainFrame)
    throw new Error('Untrusted IPC sender');
  if (!trustedRendererLocation(frame.url, page.ownPage, page.developmentPage()))
    throw new Error('Untrusted renderer location');
}

export function trustedRendererLocation(
  frameAddress: string,
  ownPage: string,
  developmentPage: string | undefined,
): boolean {
  if (!URL.canParse(frameAddress)) return false;
  const frame = new URL(frameAddress);
  if (developmentPage !== undefined)
    return URL.canParse(developmentPage) && sameOrigin(frame, new URL(developmentPage));
  frame.hash = '';
  return frame.href === ownPage;
}

// Addresses without a network origin all read "null" there, so scheme and host are compared as well.
const sameOrigin = (one: URL, other: URL) =>
  one.protocol === other.protocol && one.host === other.host && one.origin === other.origin;
