import type { EventEmitter } from 'node:events';

const LONGEST_SILENCE = 60_000;

/** A request as both Electron and Node have it. */
interface Request extends EventEmitter {
  abort(): void;
}

/**
 * Ends a request whose server falls silent or sends more than it may. The updater itself counts nothing, and its own
 * time limit waits for an event that Electron's requests don't have.
 */
export function limitRequest(
  request: Request,
  mostBytes: number,
  longestSilence = LONGEST_SILENCE,
) {
  const end = (reason: string) => {
    clearTimeout(silence);
    request.emit('error', new Error(reason));
    request.abort();
  };
  const silence = setTimeout(() => end('The request timed out'), longestSilence).unref();
  const done = () => clearTimeout(silence);
  request.on('error', done).on('abort', done).on('close', done);
  request.on('response', (response: EventEmitter) => {
    let received = 0;
    silence.refresh();
    response.on('data', (chunk: Buffer | string) => {
      silence.refresh();
      received += chunk.length;
      if (received > mostBytes) end('More came than stated: the checksum cannot match');
    });
    response.on('end', done).on('error', done);
  });
}
