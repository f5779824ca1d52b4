import { WebSocket } from 'ws';

const BEAT = 15_000;
/** A computer that wakes up needs a while to find its network again. */
const MOST_SILENT_BEATS = 2;

/**
 * Ends a connection from which nothing comes any more. No system says so by itself when a network changes or
 * a computer has slept, and whoever waits for the next output would wait for ever.
 */
export function endWhenSilent(connection: WebSocket) {
  let silent = 0;
  const heard = () => {
    silent = 0;
  };
  const beat = setInterval(() => {
    // Nothing is read while the client is slow, but the cloud has to hear that it is there.
    if (connection.isPaused) heard();
    if (silent++ >= MOST_SILENT_BEATS) connection.terminate();
    else if (connection.readyState === WebSocket.OPEN) connection.ping();
  }, BEAT).unref();
  connection
    .on('message', heard)
    .on('pong', heard)
    .on('close', () => clearInterval(beat));
}
