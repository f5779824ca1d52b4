import { once } from 'node:events';
import { type IncomingMessage, request as plain } from 'node:http';
import { request as secure } from 'node:https';
import type { Reach } from './reach.ts';

/** Reads one page of a website as anybody could; a redirection is an answer like any other. */
export async function visit(
  reach: Reach,
  { protocol, hostname, port, pathname, search }: URL,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const isSecure = protocol === 'https:';
  const asked = (isSecure ? secure : plain)({
    ...reach.to(hostname, Number(port) || (isSecure ? 443 : 80)),
    path: pathname + search,
    headers: { 'user-agent': 'Trellane', accept: '*/*', 'accept-encoding': 'identity' },
    agent: false,
    signal,
  });
  asked.end();
  const [answer] = await once(asked, 'response');
  return answer;
}
