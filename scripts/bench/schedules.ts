/*
 * Times `startDueWork` in a cloud with 10,000 schedules against one with 10. `lookAmong` starts
 * and fills a cloud of its own for each size and hands back a look that is timed without that
 * preparation. Both clouds stay open until `ratioOf` has its result.
 */
import { startDueWork } from '../../cloud/schedules/index.ts';
import { startTestCloud, type TestCloud } from '../../cloud/test-cloud.ts';
import { workspaceRequests } from '../../shared/cloud/index.ts';
import { fillWorkspace } from '../large-workspace.ts';
import { ratioOf, timed } from '../measuring.ts';

const RUNS = 200;

/** The service looks for due work every minute and whenever a computer asks for some, mostly in vain. */
export async function measure() {
  const few = await lookAmong(10);
  const many = await lookAmong(10_000);
  const ratio = await ratioOf(many.look, few.look, RUNS);
  await few.cloud.close();
  await many.cloud.close();
  return [
    {
      name: 'a look for due work among 10,000 schedules, to one among 10',
      ratio,
      limit: 1.5,
    },
  ];
}

async function lookAmong(schedules: number) {
  const cloud = await startTestCloud();
  await schedule(cloud, schedules);
  return { cloud, look: () => timed(() => startDueWork(cloud)) };
}

async function schedule(cloud: TestCloud, count: number) {
  const { database } = cloud;
  const person = await cloud.person('ana@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const sites = await fillWorkspace(cloud, org, person.user.id, { websites: 10, chats: 1 });
  // Nothing may be due during the looks, or they would time the work as well. The dates begin a
  // day ahead and lie a second apart, so the last of 10,000 follows the first by 9,999 seconds.
  const tomorrow = Date.now() + 24 * 3_600_000;
  const rows = Array.from({ length: count }, (_, index) => {
    const due = new Date(tomorrow + index * 1000);
    return {
      workspace_id: org,
      site_id: sites[index % sites.length] ?? '',
      kind: 'saved' as const,
      cadence: 'daily' as const,
      timezone: 'UTC',
      starts_at: due,
      next_due: due,
    };
  });
  // Each row carries seven values. By the thousand, a statement holds 7,000 of them instead of
  // 70,000; ten schedules fit into a single one.
  for (let start = 0; start < count; start += 1000)
    await database
      .insertInto('schedules')
      .values(rows.slice(start, start + 1000))
      .execute();
}
