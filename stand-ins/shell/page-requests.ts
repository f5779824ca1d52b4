import { readFile, realpath } from 'node:fs/promises';
import { extname, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Session } from './connection.ts';

/** The requests that the browser holds until `answerRequest` has decided about them. */
export const REQUESTS: { urlPattern: string; resourceType?: 'Document'; requestStage: Stage }[] = [
  { urlPattern: 'file:*', requestStage: 'Request' },
  { urlPattern: 'http*', resourceType: 'Document', requestStage: 'Request' },
  { urlPattern: 'http*', resourceType: 'Document', requestStage: 'Response' },
];
type Stage = 'Request' | 'Response';

interface HeldRequest {
  requestId: string;
  request: { url: string };
  resourceType: string;
  responseStatusCode?: number;
  responseHeaders?: Header[];
}
type Header = { name: string; value: string };

interface Rules {
  /** False for a document that the window may not be led to. */
  allowed: boolean;
  /** The document of the window itself, not of a frame in it. */
  topDocument: boolean;
  filesFolder: string;
}

// Left out of the sandbox: pop-ups, downloads and leading the window elsewhere from a frame. Workers are
// refused because their requests are not held here.
const REFUSALS: Header[] = [
  {
    name: 'Content-Security-Policy',
    value:
      "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-pointer-lock; worker-src 'none'",
  },
  {
    name: 'Permissions-Policy',
    value:
      'camera=(), microphone=(), geolocation=(), display-capture=(), midi=(), usb=(), serial=(), hid=(), bluetooth=(), clipboard-read=(), local-fonts=(), idle-detection=()',
  },
];

export async function answerRequest(page: Session, held: HeldRequest, rules: Rules) {
  const { requestId, request, resourceType, responseStatusCode, responseHeaders } = held;
  if (!rules.allowed) {
    await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  } else if (request.url.startsWith('file:')) {
    const file = await insideFolder(request.url, rules.filesFolder);
    if (!file) await page.send('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
    else if (resourceType === 'Document')
      await page.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Content-Type', value: typeOf(file) }, ...REFUSALS],
        body: (await readFile(file)).toString('base64'),
      });
    else await page.send('Fetch.continueRequest', { requestId });
  } else if (rules.topDocument && responseStatusCode !== undefined) {
    await page.send('Fetch.continueResponse', {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: [...(responseHeaders ?? []), ...REFUSALS],
    });
  } else {
    await page.send('Fetch.continueRequest', { requestId });
  }
}

/** The file of an address, by its real path, or nothing when it is missing or lies outside the folder. */
async function insideFolder(address: string, folder: string) {
  try {
    const [file, root] = await Promise.all([realpath(fileURLToPath(address)), realpath(folder)]);
    return file.startsWith(root + sep) ? file : undefined;
  } catch {}
}

const typeOf = (file: string) =>
  ({ '.html': 'text/html; charset=utf-8', '.svg': 'image/svg+xml' })[extname(file)] ??
  'text/plain; charset=utf-8';
