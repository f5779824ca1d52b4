import type { Session } from './connection.ts';
import { OWN_ADDRESSES, ownAnswer } from './protocol.ts';

/** The requests that the browser holds until `answerRequest` has decided about them. */
export const REQUESTS: { urlPattern: string; resourceType?: 'Document'; requestStage: Stage }[] = [
  { urlPattern: OWN_ADDRESSES, requestStage: 'Request' },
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
  const own = rules.allowed ? await ownAnswer(request.url) : undefined;
  if (!rules.allowed) {
    await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  } else if (own) {
    const headers = [...own.headers].map(([name, value]) => ({ name, value }));
    await page.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: own.status,
      responseHeaders: resourceType === 'Document' ? [...headers, ...REFUSALS] : headers,
      body: Buffer.from(await own.arrayBuffer()).toString('base64'),
    });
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
