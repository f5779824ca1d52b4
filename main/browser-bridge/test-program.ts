import { connect } from 'node:net';
import { expect } from 'vitest';
import type { JsonObject } from '../../shared/parsed.ts';
import { framing } from './framing.ts';

/** A program on the app's socket: it plays what no extension does, and answers nothing by itself. */
export function startProgram(path: string, ...greeting: object[]) {
  const socket = connect(path);
  const seen: JsonObject[] = [];
  socket.on(
    'data',
    framing.decoder(
      (message) => seen.push(message as JsonObject),
      () => {},
    ),
  );
  socket.on('error', () => {});
  const closed = new Promise((resolve) => socket.once('close', resolve));
  const send = (message: unknown) => socket.write(framing.encode(message));
  for (const message of greeting) send(message);
  return {
    socket,
    seen,
    closed,
    send,
    /** Answers the request of this number, as soon as it is there; "ready" came before the first. */
    async answer(number: number, fields: object) {
      await expect.poll(() => seen.length).toBeGreaterThan(number);
      const { id, scope } = seen[number] as JsonObject;
      send({ version: 1, id, scope, ...fields });
    },
  };
}
