/*
 * Times a claim that finds no work in two test clouds, one with 10 Actions and one with 10,000,
 * and gives the ratio. Each cloud has a database of its own, so the small one stays small. A claim
 * without a result takes nothing away, so it can be repeated on the same rows.
 */
import { randomUUID } from 'node:crypto';
import { claim } from '../../cloud/actions/index.ts';
import { desktop, startTestCloud } from '../../cloud/test-cloud.ts';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { ratioOf, timed } from '../measuring.ts';

const RUNS = 200;

/** Every computer asks for work each 15 seconds, mostly in vain. */
export async function measure() {
  const few = await claimAmong(10);
  const many = await claimAmong(10_000);
  const ratio = await ratioOf(many.claim, few.claim, RUNS);
  await few.cloud.close();
  await many.cloud.close();
  return [
    {
      name: 'a claim that finds nothing among 10,000 Actions, to one among 10',
      ratio,
      limit: 1.5,
    },
  ];
}

async function claimAmong(actions: number) {
  const cloud = await startTestCloud();
  const person = await cloud.person('ana@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const workable = await fillWorkspace(cloud, org, person.user.id, { websites: 10, chats: 1 });
  const [laptop, desk] = [randomUUID(), randomUUID()];
  const rows = Array.from({ length: actions }, (_, index) => ({
    workspace_id: org,
    site_id: workable[index % workable.length] ?? '',
    title: `Action ${index}`,
    status: 'complete' as const,
    origin: 'human',
    source: JSON.stringify({ kind: 'conversation' }),
    user_id: person.user.id,
    // A tenth waits, for another computer.
    ...(index % 10 === 0 && { status: 'queued' as const, waiting: true, device_id: desk }),
  }));
  // Rows go in by the thousand to keep each statement moderate: 10,000 take ten inserts, 10 take
  // one.
  for (let start = 0; start < actions; start += 1000)
    await cloud.database
      .insertInto('tasks')
      .values(rows.slice(start, start + 1000))
      .execute();
  // The laptop asks, while the queued rows name the other computer: 1 of 10, or 1,000 of 10,000.
  // Asking as `desk` would find work and measure something else.
  const asked = desktop({ deviceId: laptop });
  const place = {
    workspaceId: org,
    userId: person.user.id,
    workable,
    closed: [],
    withoutLogin: [],
    claim: asked,
  };
  const { database, secrets } = cloud;
  const parts = { database, secrets, servers: { endLapsed() {}, visit: () => Promise.reject() } };
  return { cloud, claim: () => timed(() => claim(parts, place)) };
}
