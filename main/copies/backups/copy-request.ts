import { setTimeout as pause } from 'node:timers/promises';
import type { Method } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage, failureBehind } from '../../../shared/errors/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import type { Session } from '../../account/session/index.ts';
import { exclusiveQueue } from '../../base/files/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';

/** Sends one request for a copy, after all that were asked for before it. */
export type CopyRequest = (
  person: Session,
  path: string,
  method: Method,
  body: unknown,
  signal: AbortSignal,
) => Promise<unknown>;

const ID = '[0-9a-f-]{36}';
const COPY_PATH = new RegExp(`^/api/workspaces/${ID}/sites/${ID}/copy/(?:source|${ID})$`);
const LIMIT = 65_000;
/** What a copy tells of a website names each of its links, of which some have tens of thousands. */
const MOST_BYTES = 16 * 1024 * 1024;

export const CONTEXT_CHANGED =
  'The signed-in website copy context changed. Existing copies were preserved.';

/**
 * The only way to the exports of websites. A copy of a large website takes thousands of requests, which must leave room
 * for everything else that the person does, and stop with their session. So many milliseconds lie between the starts of
 * two of them.
 */
export function createCopyRequest(spacing = 100): CopyRequest {
  const inOrder = exclusiveQueue();
  let next = 0;
  return (person, path, method, body, caller) =>
    inOrder(async () => {
      caller.throwIfAborted();
      if (!COPY_PATH.test(path) || person.signal.aborted) throw new Error(CONTEXT_CHANGED);
      const early = next - performance.now();
      if (early > 0) await pause(early, undefined, { signal: caller });
      next = performance.now() + spacing;
      const { response, text } = await withTimeLimit(LIMIT, caller, async (signal) => {
        const response = await fetch(new URL(path, person.origin), {
          method,
          headers: {
            ...person.headers(),
            ...(body !== undefined && { 'Content-Type': 'application/json' }),
          },
          body: body === undefined ? undefined : JSON.stringify(body),
          signal,
        });
        const text = await readText(response).catch((error) => {
          // A connection that breaks inside the answer is as lost as one that breaks before it.
          throw error instanceof TypeError
            ? new TypeError('fetch failed', { cause: error })
            : error;
        });
        return { response, text };
      });
      if (person.signal.aborted) throw new Error(CONTEXT_CHANGED);
      if (!response.ok) throw new Error(refusalOf(response, text));
      const answer = parsedJson(text);
      // The service says everything in JSON: a page is that of a Wi-Fi which wants a sign-in first.
      if (answer === undefined) throw new TypeError('fetch failed');
      return answer;
    });
}

async function readText({ body }: Response): Promise<string> {
  if (!body) throw new Error(CONTEXT_CHANGED);
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body) {
    bytes += chunk.length;
    if (bytes > MOST_BYTES) throw new Error(CONTEXT_CHANGED);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

function refusalOf(response: Response, text: string): string {
  const reason = Object(parsedJson(text)).error;
  // With 511 only a network speaks, in whatever words.
  const known = response.status !== 511 && typeof reason === 'string' && reason.length <= 500;
  const behind = failureBehind(response);
  if (!known && behind) return cloudErrorMessage(behind);
  return `${known ? reason : 'The website backup request was refused.'} (HTTP ${response.status}). Existing copies were preserved.`;
}
