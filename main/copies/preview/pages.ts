/*
 * Decides over HTTP whether the local website is ready to be shown. isHealthy asks the generated
 * plugin and turns a failure into false, so its caller can ask again; checkHomepage throws
 * instead. Both read bodies through previewText and end at a time limit or at the caller's signal.
 */
import { withTimeLimit } from '../../base/time-limit/index.ts';

const MOST_REDIRECTS = 5;

/** Reads at most so many bytes of an answer. */
export async function previewText(response: Response, limit: number): Promise<string> {
  if (!response.body) throw new Error('The local health response is empty.');
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body) {
    length += chunk.length;
    // Tested before the chunk is kept: under a limit of 4096, chunks of 4000 and 97 bytes throw at
    // 4097.
    if (length > limit) throw new Error('The local response is too large.');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

/** Whether it is this preview that answers, with its database. */
export const isHealthy = (url: string, nonce: string, signal: AbortSignal): Promise<boolean> =>
  withTimeLimit(3_000, signal, async (ending) => {
    const answer = await fetch(`${url}/__trellane_${nonce}`, { redirect: 'error', signal: ending });
    const health = JSON.parse(await previewText(answer, 4096));
    return (
      answer.ok && health.verified === true && health.nonce === nonce && health.url === `${url}/`
    );
  }).catch(() => false);

/** Fails unless the website shows a page, be it one to which its homepage leads, such as that of a language. */
export const checkHomepage = (url: string, signal: AbortSignal): Promise<void> =>
  withTimeLimit(15_000, signal, async (ending) => {
    const answer = await ownPage(url, ending);
    if (!answer.ok || !answer.headers.get('content-type')?.includes('text/html')) {
      await answer.body?.cancel();
      throw new Error('The local WordPress page could not be verified.');
    }
    if (!/<!doctype\s+html|<(?:html|body)[\s>]/i.test(await previewText(answer, 2 * 1024 * 1024)))
      throw new Error('The local WordPress page did not contain HTML.');
  });

async function ownPage(origin: string, signal: AbortSignal): Promise<Response> {
  let address = `${origin}/`;
  // Allows six requests, the first and one after each of five redirects; a sixth redirect ends in
  // the error below.
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const answer = await fetch(address, { redirect: 'manual', signal });
    const location = answer.headers.get('location');
    if (answer.status < 300 || answer.status > 399 || !location) return answer;
    await answer.body?.cancel();
    const next = new URL(location, address);
    if (next.origin !== origin) break;
    address = next.href;
  }
  throw new Error('The local WordPress page leads elsewhere.');
}
