/*
 * Runs limitRequest against a real server on the loopback address that is silent, stalls, floods
 * or behaves, and compares how the request ends.
 */
import { once } from 'node:events';
import { createServer, get, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { limitRequest } from './request-limits.ts';

const MOST_BYTES = 100_000;

/**
 * write answers false once its buffer is full, so sending pauses until 'drain' and stops when the
 * aborted connection destroys the answer.
 */
const endless = (answer: ServerResponse) => {
  const send = () => {
    while (!answer.destroyed && answer.write(Buffer.alloc(10_000)));
  };
  answer.on('drain', send);
  send();
};

test.each<[string, (answer: ServerResponse) => void, string]>([
  ['never answers', () => {}, 'timed out'],
  ['falls silent', (answer) => answer.write('begun'), 'timed out'],
  ['never ends', endless, 'checksum'],
  ['sends what it has stated', (answer) => answer.end(Buffer.alloc(MOST_BYTES)), 'whole'],
])('a server that %s', async (_, respond, outcome) => {
  const server = createServer((_request, answer) => respond(answer)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const request = get({ host: '127.0.0.1', port: (server.address() as AddressInfo).port });
  const closed = new Promise((resolve) => request.on('close', resolve));
  // An abort can make the response fail as well; without a listener that error would be thrown.
  const ended = new Promise<string>((resolve) => {
    request.on('error', ({ message }) => resolve(message));
    request.on('response', (response) =>
      response.on('error', () => {}).on('end', () => resolve('whole')),
    );
  });
  // Exactly MOST_BYTES still passes, since only more than the limit ends the request.
  limitRequest(request, MOST_BYTES, outcome === 'timed out' ? 100 : undefined);
  expect(await ended).toContain(outcome);
  await closed;
  server.close();
});
