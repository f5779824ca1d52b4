/*
 * Reads the snapshots of a workspace with 5 websites and of one with 500 over HTTP and compares
 * their queries and their time per byte. `onQuery` counts for the whole cloud into one variable,
 * so the two calls of `read` must not overlap.
 */
import { startTestCloud } from '../../cloud/test-cloud.ts';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { median } from '../measuring.ts';

const RUNS = 15;

/** A workspace's snapshot is read several times a minute: a large one may only cost what it weighs. */
export async function measure() {
  let queries = 0;
  const cloud = await startTestCloud({ onQuery: () => queries++ });
  const person = await cloud.person('ana@example.com');

  const read = async (websites: number, chats: number) => {
    const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
    await fillWorkspace(cloud, org, person.user.id, { websites, chats });
    const times: number[] = [];
    let bytes = 0;
    for (let run = 0; run < RUNS; run++) {
      // Starting again at zero leaves out the queries that filled the workspace and those of
      // earlier runs; the number returned is that of the last run.
      queries = 0;
      const start = performance.now();
      const answer = await fetch(`${cloud.origin}/api/workspaces/${org}/snapshot`, {
        headers: { cookie: person.cookie },
      });
      bytes = (await answer.arrayBuffer()).byteLength;
      times.push(performance.now() - start);
    }
    return { queries, bytes, time: median(times) };
  };

  const small = await read(5, 20);
  const large = await read(500, 2000);
  await cloud.close();
  // If the large answer had 100 times the bytes and took 50 times as long, the second ratio would
  // be 0.5.
  return [
    {
      name: 'queries of a snapshot with 500 websites, to one with 5',
      ratio: large.queries / small.queries,
      limit: 1,
    },
    {
      name: 'time of the same for each byte of the answer',
      ratio: large.time / large.bytes / (small.time / small.bytes),
      limit: 1,
    },
  ];
}
