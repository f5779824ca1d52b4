import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import { type Admit, LocalPreparationError } from '../app/index.ts';

const MOST_PAGE = 4 * 1024 * 1024;
const MOST_REDIRECTS = 5;
const REDIRECTS = [301, 302, 303, 307, 308];

/**
 * What the guard does to say that it is loaded. A page that was kept repeats an earlier request's token. Only a check asks: in a
 * terminal PHP would warn about a header after any output.
 */
export const GUARD_SIGN = `if ( isset( $_SERVER['HTTP_X_TRELLANE_PROBE'] ) ) {
	header( 'X-Trellane-Guard: ' . $_SERVER['HTTP_X_TRELLANE_PROBE'] );
}`;

/** The website could write to the customers of the live one, as soon as anything runs its code outside of the sandbox. */
export class UnguardedWebsite extends LocalPreparationError {
  constructor() {
    super(
      'WordPress doesn’t load wp-content/mu-plugins. Let WPMU_PLUGIN_DIR in wp-config.php lead there.',
    );
  }
}

export interface PageAnswer {
  status: number;
  type: string;
  location?: string;
  /** What the guard has answered, where it is loaded. */
  guard?: string | string[];
  text: string;
}

/** Asks this computer for a page of a website that is known by its host name; redirects are answered as they are. */
export const localWordPressRequest = (
  port: number,
  path: string,
  host: string,
  token: string,
  signal: AbortSignal,
): Promise<PageAnswer> =>
  withTimeLimit(15_000, signal, async (ending) => {
    // A request that has ended before it began would end the whole app: nobody hears its error.
    ending.throwIfAborted();
    const headers = { host, 'x-trellane-probe': token };
    const options = { host: '127.0.0.1', port, path, headers, agent: false, signal: ending };
    const [answer]: IncomingMessage[] = await once(get(options), 'response', { signal: ending });
    if (!answer) throw new Error('The page has no answer.');
    const chunks: Uint8Array[] = [];
    let length = 0;
    for await (const chunk of answer) {
      length += chunk.length;
      if (length > MOST_PAGE) throw new Error('The page is too large.');
      chunks.push(chunk);
    }
    return {
      status: answer.statusCode ?? 0,
      type: answer.headers['content-type'] ?? '',
      location: answer.headers.location,
      guard: answer.headers['x-trellane-guard'],
      text: Buffer.concat(chunks).toString('utf8'),
    };
  });

export interface PageSource {
  /** The address by which the website knows itself. */
  origin: string;
  port: number;
  token: string;
  signal: AbortSignal;
  admit: Admit;
  /** Hears the status of every page that is no redirect. */
  answered?(status: number): void;
}

/** A page that WordPress shows as it should; fails otherwise, and on a way that leads elsewhere. */
export async function wordPressPage(source: PageSource, path: string): Promise<PageAnswer> {
  const { origin, port, token, signal, admit, answered } = source;
  let address = new URL(path, origin);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    await admit();
    signal.throwIfAborted();
    const target = address.pathname + address.search;
    const page = await localWordPressRequest(port, target, address.host, token, signal);
    if (!REDIRECTS.includes(page.status)) {
      answered?.(page.status);
      if (!isGoodPage(page)) throw new Error('The page does not show what it should.');
      return page;
    }
    if (!page.location) break;
    address = new URL(page.location, address);
    if (address.origin !== origin || address.username || address.password) break;
  }
  throw new Error('The page leads elsewhere.');
}

/** WordPress shows its own failures as pages, some of them with the status of a good one. */
const isGoodPage = ({ status, type, text }: PageAnswer) =>
  status === 200 &&
  /text\/html/i.test(type) &&
  text.length >= 64 &&
  !/Fatal error|Error establishing a database connection|There has been a critical error/i.test(
    text,
  );

/** Fails unless the website shows its form for signing in, and has loaded its guard for that. */
export async function checkLoginPage(source: PageSource): Promise<void> {
  const { text, guard } = await wordPressPage(source, '/wp-login.php');
  const hasInput = (name: string) =>
    new RegExp(`<input\\b[^<>]*\\sname=(["'])${name}\\1`, 'i').test(text);
  if (!hasInput('log') || !hasInput('pwd')) throw new Error('The page has no form to sign in.');
  if (guard !== source.token) throw new UnguardedWebsite();
}
