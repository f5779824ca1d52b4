import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { spawnBound } from '../bound-process.ts';
import { freePort } from '../free-port.ts';

/** WordPress calls itself while it answers, and one PHP answers one request at a time. */
const WORKERS = 4;

/** Runs PHP for one website. Each worker is a server of its own, so that none is left behind by a killed one. */
export async function startPhp(options: {
  php: string;
  website: string;
  /** The folder of the PHP files beside this one. */
  scripts: string;
  environment: Record<string, string>;
}) {
  const { php, website, scripts, environment } = options;
  const workers: { port: number; process: ChildProcess }[] = [];
  for (let count = 0; count < WORKERS; count++) {
    const port = await freePort();
    const process = spawnBound(
      [php, '-S', `127.0.0.1:${port}`, '-t', website, join(scripts, 'router.php')],
      { stdio: 'ignore', env: { PATH: '/usr/bin:/bin', ...environment } },
    );
    workers.push({ port, process });
  }
  let turn = 0;
  return {
    /** The next one's port, in turn. */
    port: () => workers[turn++ % workers.length]?.port,
    close() {
      for (const { process } of workers) process.kill();
    },
  };
}
