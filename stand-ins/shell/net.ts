/*
 * Makes requests through Node's http and https modules while reporting events and errors in the
 * browser's terms. A request gathers headers and body first; `end` sends them, and each redirect
 * that is followed sends again to the next address. Every outcome passes through `#end`, which
 * emits 'close' once and makes later failures and aborts do nothing.
 */
import { EventEmitter } from 'node:events';
import type { IncomingMessage, ClientRequest as Sent } from 'node:http';
import type { ClientRequestConstructorOptions } from 'electron';
import { app } from './app.ts';

/** The browser's names for what can go wrong, by those of Node. */
const ERRORS: Readonly<Record<string, string>> = {
  ECONNREFUSED: 'CONNECTION_REFUSED',
  ECONNRESET: 'CONNECTION_RESET',
  ENOTFOUND: 'NAME_NOT_RESOLVED',
  CERT_HAS_EXPIRED: 'CERT_DATE_INVALID',
  ERR_TLS_CERT_ALTNAME_INVALID: 'CERT_COMMON_NAME_INVALID',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'CERT_AUTHORITY_INVALID',
  SELF_SIGNED_CERT_IN_CHAIN: 'CERT_AUTHORITY_INVALID',
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: 'CERT_AUTHORITY_INVALID',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'CERT_AUTHORITY_INVALID',
};
const nameOf = ({ code = '' }: NodeJS.ErrnoException) => ERRORS[code] ?? 'FAILED';
/**
 * For a failed proxy the cause decides: CERT_HAS_EXPIRED maps to a name that starts with CERT and
 * so blames the proxy's certificate, while ECONNREFUSED becomes a failed tunnel.
 */
function inBrowserWords(error: Error) {
  if (error.name !== 'ProxyFailed') return `net::ERR_${nameOf(error)}`;
  const isUnknown = error.cause instanceof Error && nameOf(error.cause).startsWith('CERT');
  return `net::ERR_${isUnknown ? 'PROXY_CERTIFICATE_INVALID' : 'TUNNEL_CONNECTION_FAILED'}`;
}

const SET_BY_BROWSER =
  /^(?:content-length|host|trailer|te|upgrade|cookie2|keep-alive|transfer-encoding)$/i;

/** Loaded at the first request, as the window would wait for it at every start. */
const systemNetwork = () => import('./system-network.ts');

/** A request over the desktop's network: with its proxy, and to whom its certificates vouch for. */
class ClientRequestStandIn extends EventEmitter {
  readonly #options: ClientRequestConstructorOptions & { url: string };
  readonly #headers: Record<string, string | string[]> = {};
  /**
   * Held back until `end`, and kept after it, since a redirect with 307 or 308 sends the same body
   * again.
   */
  readonly #body: Buffer[] = [];
  #sent: Sent | undefined;
  #ended = false;
  #follows = false;

  constructor(given: ClientRequestConstructorOptions | string) {
    super();
    if (!app.isReady()) throw new Error('net module can only be used after app is ready');
    const options = typeof given === 'string' ? { url: given } : given;
    const {
      protocol = 'http:',
      hostname = options.host ?? 'localhost',
      port,
      path = '/',
    } = options;
    // A given `url` wins over the single parts. With only a port of 8080, the result is http on
    // localhost with the path '/'.
    const url = options.url ?? `${protocol}//${hostname}${port ? `:${port}` : ''}${path}`;
    this.#options = { ...options, url };
    // Goes through `setHeader`, so a refused name makes the constructor throw as well.
    for (const [name, value] of Object.entries(options.headers ?? {})) this.setHeader(name, value);
  }

  setHeader(name: string, value: string | string[]) {
    if (SET_BY_BROWSER.test(name)) throw new Error('net::ERR_INVALID_ARGUMENT');
    this.#headers[name] = value;
  }

  write(piece: string | Buffer) {
    this.#body.push(Buffer.from(piece));
  }

  end(piece?: string | Buffer) {
    if (piece) this.write(piece);
    void this.#send(this.#options.url, this.#options.method);
  }

  /**
   * Counts only while the 'redirect' event is being emitted, because `#receive` sets the flag anew
   * before it and reads it right after. A listener that waits first is too late.
   */
  followRedirect() {
    this.#follows = true;
  }

  abort() {
    if (this.#ended) return;
    this.#end();
    this.emit('abort');
  }

  async #send(url: string, method = 'GET') {
    const isSecure = url.startsWith('https:');
    const { agent } = await systemNetwork();
    // The request may have been aborted while the network module was loading; without this check
    // it would still go out after 'close'.
    if (this.#ended) return;
    const { request } = process.getBuiltinModule(isSecure ? 'node:https' : 'node:http');
    const options = { method, headers: this.#headers, ...(isSecure && { agent }) };
    this.#sent = request(url, options, (answer) => this.#receive(answer, url, method));
    this.#sent.on('error', (error) => this.#fail(inBrowserWords(error)));
    // A GET drops whatever was written, which also covers a POST that a redirect has turned into a
    // GET.
    this.#sent.end(method === 'GET' ? undefined : Buffer.concat(this.#body));
  }

  #receive(answer: IncomingMessage, url: string, method: string) {
    const { statusCode = 0, headers } = answer;
    if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) {
      // The request ends with its answer, so 'close' comes only after the listener's stream has
      // closed.
      answer.on('close', () => this.#end());
      this.emit('response', answer);
      return;
    }
    answer.destroy();
    const { redirect = 'follow' } = this.#options;
    if (redirect === 'error')
      return this.#fail("Attempted to redirect, but redirect policy was 'error'");
    // A relative location is resolved against the address that was just asked; one that can't be
    // parsed gives nothing.
    const next = URL.parse(headers.location, url)?.href;
    if (!next) return this.#fail('net::ERR_INVALID_REDIRECT');
    // A POST becomes a GET after 301, 302 or 303 and stays a POST after 307 or 308. HEAD stays
    // HEAD throughout.
    const nextMethod = statusCode < 307 && method !== 'HEAD' ? 'GET' : method;
    this.#follows = redirect === 'follow';
    this.emit('redirect', statusCode, nextMethod, next, headers);
    // A listener of 'redirect' may have called `abort`.
    if (this.#ended) return;
    if (this.#follows) void this.#send(next, nextMethod);
    else this.#fail('Redirect was cancelled');
  }

  #fail(reason: string) {
    if (this.#ended) return;
    this.emit('error', new Error(reason));
    this.#end();
  }

  #end() {
    if (this.#ended) return;
    // Set before the rest, since destroying the request or a listener of 'close' may lead back
    // here.
    this.#ended = true;
    this.#sent?.destroy();
    this.emit('close');
  }
}

export const net = {
  request: (options: ClientRequestConstructorOptions | string) => new ClientRequestStandIn(options),
};

/** Nothing is kept between requests, so all sessions are alike. */
export const session = {
  defaultSession: {
    resolveProxy: async (address: string) => (await systemNetwork()).resolveProxy(address),
  },
  fromPartition: () => ({}),
};
