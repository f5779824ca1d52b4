/*
 * Starts three instances of the cloud service, fills a small and a large workspace and reads their
 * snapshots over HTTP. `measure` first compares how many reads the callers finish on one port and
 * on three, then times small reads alone and beside constant reads of the large workspace. The
 * reads share one keep-alive agent and one session cookie, so the agent is destroyed and the
 * instances are closed after the last read has ended.
 */
import { Agent, get } from 'node:http';
import { signInCookie } from '../../cloud/test-cloud.ts';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { startCloudInstances } from '../../tests/support/cloud-instances.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { median, timed } from '../measuring.ts';

const CALLERS = 32;
const SECONDS = 4;
const ROUNDS = 5;
const READS = 60;

/** What more machines bring, and what a large workspace takes from the others on one. */
export async function measure() {
  const paths = { small: '', large: '' };
  const cloud = await startCloudInstances(process.env.DATABASE_URL ?? '', 3, async (filling) => {
    const person = await filling.person('ana@example.com');
    for (const [name, websites] of [
      ['small', 5],
      ['large', 500],
    ] as const) {
      const { id } = await person.ask(workspaceRequests.create, { body: { name } });
      await fillWorkspace(filling, id, person.user.id, { websites, chats: 4 * websites });
      paths[name] = `/api/workspaces/${id}/snapshot`;
    }
  });
  const cookie = await signInCookie(cloud.origin, 'ana@example.com');
  const agent = new Agent({ keepAlive: true });
  const ports = cloud.running.map(({ port }) => port);

  const read = (path: string, port = ports[0]) =>
    new Promise<void>((resolve, reject) => {
      get({ host: '127.0.0.1', port, path, headers: { cookie }, agent }, (answer) => {
        if (answer.statusCode !== 200)
          reject(new Error(`The service answered ${answer.statusCode}.`));
        // The body must be drained though nobody looks at it: otherwise `end` never comes and the
        // socket does not return to the agent. After a rejection the later `resolve` changes
        // nothing.
        answer.resume().once('end', resolve);
      }).once('error', reject);
    });

  /** How many snapshots all callers read together. */
  async function readBy(instances: number) {
    const end = performance.now() + SECONDS * 1000;
    let count = 0;
    const callers = Array.from({ length: CALLERS }, async (_, caller) => {
      // The clock is looked at before a read, so one begun just in time still counts. With three
      // instances the 32 callers spread as 11, 11 and 10.
      for (; performance.now() < end; count++) await read(paths.small, ports[caller % instances]);
    });
    await Promise.all(callers);
    return count;
  }

  async function smallOnes() {
    const times: number[] = [];
    for (let run = 0; run < READS; run++) times.push(await timed(() => read(paths.small)));
    return median(times);
  }

  // These reads and the round after them open connections and warm the instances up; their results
  // are dropped.
  for (const port of ports) await read(paths.small, port);
  await readBy(3);
  const ratios: number[] = [];
  // In turn, so that whatever else the computer does slows both.
  for (let round = 0; round < ROUNDS; round++) ratios.push((await readBy(1)) / (await readBy(3)));

  const alone = await smallOnes();
  let isOver = false;
  const others = Array.from({ length: 4 }, async () => {
    while (!isOver) await read(paths.large);
  });
  const beside = await smallOnes();
  // The four readers look at this between two reads, so each finishes its last one before the
  // agent goes.
  isOver = true;
  await Promise.all(others);

  agent.destroy();
  await cloud.close();
  return [
    {
      name: `snapshots that one instance answers to ${CALLERS} callers, to those of three`,
      ratio: median(ratios),
      limit: 0.5,
    },
    {
      name: 'time of a small snapshot beside four readers of one with 500 websites, to alone',
      ratio: beside / alone,
      limit: 5,
    },
  ];
}
