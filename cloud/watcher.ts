import { Worker } from 'node:worker_threads';

/** So long the service may keep everybody waiting with a single piece of work. */
const PATIENCE_SECONDS = 60;

/**
 * Ends this process once its one thread hangs, which then can't even end itself. Whoever has started the service starts
 * it again. Both sides count seconds, which pass for neither while the computer sleeps.
 */
export function endWhenHanging() {
  const beats = new Int32Array(new SharedArrayBuffer(4));
  setInterval(() => Atomics.add(beats, 0, 1), 1000).unref();
  const watcher = new Worker(WATCHER, { eval: true, workerData: beats });
  watcher.unref();
}

/** Stands in text, as the service is built as a single file. Words by the usual way would wait for the thread that hangs. */
const WATCHER = `
  const { workerData: beats } = require('node:worker_threads');
  let last = 0;
  let silence = 0;
  setInterval(() => {
    const now = Atomics.load(beats, 0);
    silence = now === last ? silence + 1 : 0;
    last = now;
    if (silence < ${PATIENCE_SECONDS}) return;
    require('node:fs').writeSync(2, 'The cloud service has hung for a minute, and is ended.\\n');
    process.kill(process.pid, 'SIGKILL');
  }, 1000);
`;
