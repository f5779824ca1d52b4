import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { freshDatabase, startTestCloud, type TestCloud } from '../../cloud/test-cloud.ts';
import { startTestProxy } from '../../cloud/test-proxy.ts';
import { freePort } from '../../stand-ins/free-port.ts';

export interface CloudInstance {
  port: number;
  child: ChildProcess;
}

/** An instance checks passwords that `fill` has made: tests make cheaper ones, benchmarks ordinary ones. */
const MADE_AS_HERE = process.env.VITEST ? ['--import', './scripts/quick-passwords.mjs'] : [];

/** The built service as several programs behind one address, with what `fill` has put into their database. */
export async function startCloudInstances(
  databaseServer: string,
  count: number,
  fill: (cloud: TestCloud, gitHubFolder: string) => Promise<unknown>,
) {
  const { place, drop } = await freshDatabase(databaseServer);
  if (place.kind !== 'server') throw new Error('Several instances need a database server.');
  const data = mkdtempSync(join(tmpdir(), 'shared-'));
  const gitHubFolder = join(data, 'github');
  const cloud = await startTestCloud({
    database: place,
    gitHubFolder,
    gitFolder: join(data, 'repositories'),
    keyFile: join(data, 'server-access-key'),
  });
  await fill(cloud, gitHubFolder);
  await cloud.close();

  const running: CloudInstance[] = [];
  const proxy = await startTestProxy(0, () => running.map(({ port }) => port));
  const origin = `http://localhost:${proxy.port}`;

  /** Resolves when it answers. */
  async function start(port: number, build = resolve('dist')): Promise<CloudInstance> {
    const program = [...MADE_AS_HERE, join(build, 'cloud/index.js')];
    const child = spawn(process.execPath, program, {
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        PORT: `${port}`,
        DATABASE_URL: place.kind === 'server' ? place.address : '',
        TRELLANE_CLOUD_DATA: data,
        TRELLANE_CLOUD_ORIGIN: origin,
      },
    });
    await Promise.race([once(child.stdout, 'data'), once(child, 'exit')]);
    if (child.exitCode !== null) throw new Error('The cloud service did not start.');
    return { port, child };
  }
  for (let instance = 0; instance < count; instance++) running.push(await start(await freePort()));

  return {
    origin,
    running,
    start,
    async close() {
      proxy.close();
      for (const { child } of running) if (child.kill('SIGKILL')) await once(child, 'exit');
      await drop();
    },
  };
}
