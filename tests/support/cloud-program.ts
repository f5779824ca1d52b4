import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { PASSWORD } from '../../cloud/test-cloud.ts';

/**
 * A service that ends within seconds would optimize its embedded database for longer than it uses it. Benchmarks
 * measure it as people have it.
 */
export const BRIEF = process.env.VITEST ? ['--liftoff-only'] : [];

/** The built cloud service as a program of its own, so that it and its caller do not wait for each other. */
export async function startCloudProgram(data: string, settings: NodeJS.ProcessEnv = {}) {
  const { DATABASE_URL: _, ...environment } = process.env;
  const names = settings.TRELLANE_EXAMPLE_NAMES
    ? ['--import', './dist/stand-ins/example-names.js']
    : [];
  const child = spawn(
    process.execPath,
    [...BRIEF, ...names, 'dist/cloud/index.js', '--with-parent'],
    {
      stdio: ['pipe', 'pipe', 'inherit'],
      env: {
        ...environment,
        PORT: '0',
        TRELLANE_CLOUD_DATA: data,
        TRELLANE_SEED_PASSWORD: PASSWORD,
        ...settings,
      },
    },
  );
  const ended = once(child, 'exit');
  let origin: string | undefined;
  for await (const line of createInterface(child.stdout)) {
    origin = /answers at (\S+)/.exec(line)?.[1];
    if (origin) break;
  }
  if (!origin) throw new Error('The cloud service did not start.');
  child.stdout.resume();
  return {
    origin,
    async stop(signal: NodeJS.Signals = 'SIGTERM') {
      child.kill(signal);
      await ended;
    },
  };
}
