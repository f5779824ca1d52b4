import type { IncomingMessage, ServerResponse } from 'node:http';

export interface Health {
  state: 'starting' | 'ready' | 'ending' | 'without database';
}

/**
 * Tells a proxy whether it may send new requests here, and answers whether that was the question. Proxies ask as simply
 * as they can: in HTTP/1.0, and without a host.
 */
export function answerHealth(
  { state }: Health,
  { url }: IncomingMessage,
  response: ServerResponse,
): boolean {
  if (url?.replace(/\?.*/s, '') !== '/health') return false;
  response
    .writeHead(state === 'ready' ? 200 : 503, {
      'Content-Type': 'application/json',
      'Cache-Control': 'no-store',
    })
    .end(JSON.stringify({ status: state }));
  return true;
}
