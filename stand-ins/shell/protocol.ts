import type { Protocol } from 'electron';
import { app } from './app.ts';

type Handler = Parameters<Protocol['handle']>[1];

const announced = new Set<string>();
const handlers = new Map<string, Handler>();

export const protocol: Pick<Protocol, 'registerSchemesAsPrivileged' | 'handle'> = {
  registerSchemesAsPrivileged(schemes) {
    if (app.isReady())
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    for (const { scheme } of schemes) announced.add(scheme);
  },
  handle(scheme, handler) {
    if (!app.isReady()) throw new Error('Session can only be received when app is ready');
    if (!announced.has(scheme)) throw new Error(`The page's scheme '${scheme}' was not announced`);
    handlers.set(scheme, handler);
    // Node loads what a request needs at the first one, for which the page would wait. The browser still starts now.
    setImmediate(() => new Response(new Request('about:blank').url).arrayBuffer());
  },
};

// The browser takes no schemes of ours: such an address becomes a name of the web that nobody can have.

export const OWN_ADDRESSES = 'https://*.shell.invalid/*';

export const isOwn = (address: string) => inBrowser(address) !== address;

export const inBrowser = (address: string) =>
  address.replace(/^([a-z][a-z0-9-]*):\/\/([^/]+)/, (whole, scheme, host) =>
    announced.has(scheme) ? `https://${host}.${scheme}.shell.invalid` : whole,
  );

export const inApp = (address: string) =>
  address.replace(/^https:\/\/([^/]+)\.([a-z0-9-]+)\.shell\.invalid/, '$2://$1');

/** What the app answers at an address of its own; nothing for every other address. */
export async function ownAnswer(address: string): Promise<Response | undefined> {
  const url = inApp(address);
  if (url === address) return undefined;
  const handler = handlers.get(url.slice(0, url.indexOf(':')));
  return (await handler?.(new Request(url))) ?? new Response(null, { status: 404 });
}
