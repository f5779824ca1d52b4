import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { spawnBound } from '../bound-process.ts';
import { freePort } from '../free-port.ts';
import { answers } from './ssh-server.ts';

const MOST_WORKERS = 16;

interface Worker {
  port: number;
  process: ChildProcess;
  /** How many requests it has: PHP answers one after the other. */
  requests: number;
}

export type Php = Awaited<ReturnType<typeof startPhp>>;

/** Runs PHP for one website. Each worker is a server of its own, so that none is left behind by a killed one. */
export async function startPhp(options: {
  php: string;
  website: string;
  /** The folder of the PHP files beside this one. */
  scripts: string;
  /** Keeps what is compiled, so that a further worker answers sooner. */
  cache: string | undefined;
  /** A folder of what the host has set for PHP. */
  host: string;
  environment: Record<string, string>;
}) {
  const { php, website, scripts, cache, host, environment } = options;
  const settings = cache ? ['-d', `opcache.file_cache='${cache}'`] : [];
  const workers = new Set<Worker>();
  async function start(): Promise<Worker> {
    const port = await freePort();
    const process = spawnBound(
      [php, ...settings, '-S', `127.0.0.1:${port}`, '-t', website, join(scripts, 'router.php')],
      {
        stdio: 'ignore',
        env: { PATH: '/usr/bin:/bin', PHP_INI_SCAN_DIR: `:${host}`, ...environment },
      },
    );
    // The request that it is started for.
    const worker = { port, process, requests: 1 };
    workers.add(worker);
    process.once('exit', () => workers.delete(worker));
    while (workers.has(worker) && !(await answers(port))) await pause(20);
    return worker;
  }
  (await start()).requests--;
  return {
    /** Hands a request to a worker that has no other. WordPress calls itself while it answers, so one more may start. */
    async serve(request: (port: number) => Promise<void>) {
      const [calmest] = [...workers].sort((one, other) => one.requests - other.requests);
      const isFree = calmest && (!calmest.requests || workers.size >= MOST_WORKERS);
      if (isFree) calmest.requests++;
      const worker = isFree ? calmest : await start();
      await request(worker.port).finally(() => worker.requests--);
    },
    /** A further request starts it anew. */
    close() {
      for (const worker of workers) worker.process.kill();
      workers.clear();
    },
  };
}
