import type { Method } from '../../../shared/cloud/index.ts';
import { failureBehind } from '../../../shared/errors/index.ts';
import { SCHEME } from '../../../shared/product.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import { routeLimit, transferTime } from './route-limit.ts';

/**
 * Sends one JSON request to the cloud service and answers its JSON, unchecked; never repeats it. A
 * refusal of the cloud is a `CloudRequestError`, an answer without JSON a `SyntaxError`, no answer a
 * `TypeError`, also where a proxy says so, and `timeout` milliseconds replace the limit of the route, which grows with
 * what is sent.
 */
export type CloudCall = (
  path: string,
  method?: Method,
  body?: unknown,
  timeout?: number,
  signal?: AbortSignal,
) => Promise<unknown>;

interface CloudCallOptions {
  apiOrigin: string;
  /** The session cookie at this moment; empty when nobody is signed in. */
  cookie: () => string;
  /** Tells whether a browser extension is connected, without which no website can be connected. */
  startBrowserBridge: () => Promise<{ ready: boolean; problem?: string | undefined }>;
}

export const EXTENSION_REQUIRED =
  'Enable the required browser extension before connecting a website: open Brightfen Browser Bridge from Chrome’s toolbar and choose Enable browser connection.';

const connectsWebsite = /(?:\/sites|\/adm-connect-website|\/connect-website)$/;

export function createCloudCall(options: CloudCallOptions): CloudCall {
  const { apiOrigin, cookie, startBrowserBridge } = options;
  return async (path, method = 'GET', body, timeout, signal) => {
    if (method === 'POST' && connectsWebsite.test(path)) {
      const { ready, problem = EXTENSION_REQUIRED } = await startBrowserBridge();
      if (!ready) throw new Error(problem);
    }
    const text = body === undefined ? undefined : JSON.stringify(body);
    const limit = timeout ?? routeLimit(path, method, body) + transferTime(text?.length ?? 0);
    return withTimeLimit(limit, signal, async (signal) => {
      const response = await fetch(new URL(path, apiOrigin), {
        method,
        headers: {
          cookie: cookie(),
          origin: `${SCHEME}:/`,
          ...(body !== undefined && { 'Content-Type': 'application/json' }),
        },
        body: text,
        signal,
      });
      const answer = await readJson(response);
      if (!response.ok) throw refusal(response, answer);
      return answer;
    });
  };
}

async function readJson(response: Response): Promise<unknown> {
  try {
    return await response.json();
  } catch (error) {
    // A server on the way says it in a page of its own, and would say it again.
    if (response.status === 413) return { error: 'This request is larger than Trellane accepts.' };
    // A connection that breaks inside the body is reported in other words than one that breaks before it.
    if (error instanceof TypeError) throw new TypeError('fetch failed', { cause: error });
    throw failureBehind(response) ?? error;
  }
}

function refusal(response: Response, answer: unknown) {
  const { error, reference, code, questions } = Object(answer) as Record<string, unknown>;
  const seconds = response.headers.get('retry-after') ?? '';
  return new CloudRequestError(
    typeof error === 'string' ? error : 'The cloud request failed.',
    response.status,
    typeof reference === 'string' && /^[0-9a-f-]{36}$/.test(reference) ? reference : undefined,
    (/^\d+(?:\.\d+)?$/.test(seconds) && Number(seconds) * 1000) || undefined,
    typeof code === 'string' ? code : undefined,
    questions,
  );
}
