import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright-core';

/** One conversation with the browser itself or with one of its pages. */
export type Session = Pick<CDPSession, 'send' | 'on' | 'once'>;

export interface Connection {
  browser: Session;
  page(sessionId: string): Session;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** Speaks the browser's own protocol over a pair of pipes: JSON texts, each ended by a NUL byte. */
export function connect(input: Writable, output: Readable): Connection {
  const waiting = new Map<number, (message: Message) => void>();
  const sessions = new Map<string | undefined, EventEmitter>();
  let lastId = 0;

  function session(sessionId?: string): Session {
    const events = new EventEmitter();
    sessions.set(sessionId, events);
    const send = (method: string, params?: unknown) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        waiting.set(id, ({ error, result }) => {
          if (error) reject(new Error(`${method}: ${error.message}`));
          else resolve(result);
        });
        input.write(`${JSON.stringify({ id, sessionId, method, params })}\0`);
      });
    return Object.assign(events, { send }) as unknown as Session;
  }

  function receive(message: Message) {
    if (message.id !== undefined) {
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
    } else if (message.method) {
      sessions.get(message.sessionId)?.emit(message.method, message.params);
    }
  }

  let pieces: Buffer[] = [];
  output.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      pieces.push(chunk.subarray(start, end));
      const text = Buffer.concat(pieces).toString();
      pieces = [];
      start = end + 1;
      receive(JSON.parse(text));
    }
    pieces.push(chunk.subarray(start));
  });
  output.on('close', () => {
    for (const answer of waiting.values()) answer({ error: { message: 'The browser has ended' } });
    waiting.clear();
  });
  // Writing to a browser that is just ending is no fault; its end is reported by the process.
  input.on('error', () => {});

  return { browser: session(), page: session };
}
