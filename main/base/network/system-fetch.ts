import type { Readable } from 'node:stream';
import type { ClientRequest, IncomingMessage, Net } from 'electron';
import { certificateNotTrusted, proxyInTheWay } from '../../../shared/errors/index.ts';

const THIS_COMPUTER = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/;
const WITHOUT_BODY = [204, 205, 304];
const PROXY_WANTS_PASSWORD = 407;

const REASONS: readonly [words: RegExp, sentence: string][] = [
  [/ERR_(?:PROXY_)?CERT/, certificateNotTrusted],
  [/ERR_\w*(?:PROXY|PROXIES|TUNNEL|SOCKS|PAC_)/, proxyInTheWay],
];

/**
 * `fetch` by the system's network, with its proxy and its certificates, as browsers have them. Node's own knows neither;
 * it goes on serving what lies on this computer.
 *
 * The shell's own `net.fetch` won't do: it takes the header `Origin` for a page's, and sends "null" in its place.
 */
export function createSystemFetch(net: Pick<Net, 'request'>, plain: typeof fetch): typeof fetch {
  return async (input, init) => {
    const { hostname, origin } = new URL(input instanceof Request ? input.url : input);
    const isSameOrigin = (address: string) => new URL(address).origin === origin;
    if (THIS_COMPUTER.test(hostname)) return plain(input, init);
    const sent = new Request(input, init);
    const body = sent.body && Buffer.from(await sent.arrayBuffer());
    sent.signal.throwIfAborted();
    return new Promise<Response>((resolve, reject) => {
      const request = net.request({
        method: sent.method,
        url: sent.url,
        redirect: 'manual',
        cache: 'no-store',
      });
      for (const [name, value] of sent.headers) request.setHeader(name, value);
      const inWords = (error: unknown) =>
        sent.signal.aborted ? sent.signal.reason : failure(error);
      const cancel = () => {
        reject(sent.signal.reason);
        request.abort();
      };
      sent.signal.addEventListener('abort', cancel, { once: true });
      request.on('close', () => sent.signal.removeEventListener('abort', cancel));
      request.on('error', (error) => reject(inWords(error)));
      request.on('redirect', (status, _method, location) => {
        if (sent.redirect === 'manual')
          resolve(new Response(null, { status, headers: { location } }));
        // The session is for nobody else, and the system would show it wherever it is led.
        else if (
          sent.redirect === 'follow' &&
          (isSameOrigin(location) || !sent.headers.has('cookie'))
        )
          request.followRedirect();
      });
      request.on('response', (answer) => {
        if (answer.statusCode !== PROXY_WANTS_PASSWORD)
          return resolve(asResponse(request, answer, inWords));
        reject(new TypeError(proxyInTheWay));
        request.abort();
      });
      request.end(body ?? undefined);
    });
  };
}

function failure(error: unknown) {
  const text = error instanceof Error ? error.message : '';
  const [, sentence = 'fetch failed'] = REASONS.find(([words]) => words.test(text)) ?? [];
  return new TypeError(sentence, { cause: error });
}

function asResponse(
  request: ClientRequest,
  answer: IncomingMessage,
  inWords: (error: unknown) => unknown,
): Response {
  const { statusCode: status, statusMessage: statusText } = answer;
  const headers = new Headers();
  for (const [name, values] of Object.entries(answer.headers))
    for (const value of [values].flat()) headers.append(name, value);
  const pieces = (answer as unknown as Readable)[Symbol.asyncIterator]();
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const next = await pieces.next().catch((error) => {
        throw inWords(error);
      });
      if (next.done) controller.close();
      else controller.enqueue(next.value);
    },
    cancel: () => request.abort(),
  });
  const isEmpty = WITHOUT_BODY.includes(status);
  return new Response(isEmpty ? null : body, { status, statusText, headers });
}
