// The browser starts this program for its extension and ends it with the connection. It hands everything
// on between the two: the browser's messages have the same form as those on the app's socket.
import { once } from 'node:events';
import { connect } from 'node:net';
import { PassThrough } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';

const [socketPath, extensionIds, caller] = process.argv.slice(2);
if (!extensionIds.split(',').some((id) => caller === `chrome-extension://${id}/`)) process.exit(1);

// Read at once, so that the browser's end is noticed also while the app is not there.
const browser = process.stdin.pipe(new PassThrough());
process.stdin.on('end', () => process.exit());
process.stdout.on('error', () => process.exit());

const app = await connected();
app.on('error', () => {});
app.on('close', () => process.exit());
browser.pipe(app);
app.pipe(process.stdout);

/** Waits for the app, which may be opened long after the browser. */
async function connected() {
  for (;;) {
    const socket = connect(socketPath);
    try {
      await once(socket, 'connect');
      return socket;
    } catch {
      await pause(1000);
    }
  }
}
