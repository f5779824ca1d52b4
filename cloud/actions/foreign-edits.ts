import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import type { Attempt } from './attempts.ts';
import { asItStandsThere } from './delivered-files.ts';
import type { Task } from './tasks.ts';
import { filesOnWebsite, type WebsiteFile } from './website-files.ts';

/** The callers of the service wait for twenty seconds. */
const LIMIT = 12_000;
/** Many repositories are brought to their website by each push, and write their version into it. */
const DEPLOYMENT = 5 * 60_000;

/**
 * The way of an Action to its website, as its worker has to know it now. What a deployment has brought there already stays
 * as it is. Refuses to replace a file of which no version of the repository is like it, unless the person wants that. A check
 * gets the files as they stand there, where they have what the Action has changed.
 */
export async function deliveryThere(
  services: Services,
  attempt: Attempt,
  task: Task,
): Promise<Task['delivery']> {
  const { delivery } = task;
  if (attempt.phase === 'prepare' || !delivery?.artifact) return delivery;
  const files = await filesOnWebsite(services, { task, siteId: attempt.site_id, limit: LIMIT });
  if (attempt.phase === 'qa') {
    const standing = await asItStandsThere(services, attempt, task);
    return withFilesOf(standing, files?.filter(({ hasChange }) => hasChange) ?? []);
  }
  const foreign = files?.filter(({ isForeign }) => isForeign) ?? [];
  if (!foreign.length) return delivery;
  const deployed = foreign.filter(({ hasChange }) => hasChange);
  const others = foreign.filter(({ hasChange }) => !hasChange);
  const ids = others.flatMap(({ id }) => id ?? []);
  const isWanted = ids.every((id) => delivery.replaces?.includes(id));
  if (!isWanted) {
    if (await mayStillCome(services, task))
      throw new Refusal(
        503,
        'A deployment of the repository may still be on its way to the website. This Action waits for it, five minutes at most.',
      );
    await save(services, task, { ...delivery, foreign: ids });
    throw new Refusal(
      409,
      `Somebody, or a deployment, has changed ${others.map(({ path }) => path).join(', ')} on the website itself. That stays as it is. Bring it to the repository, or let this Action replace it.`,
    );
  }
  return deployed.length ? save(services, task, withFilesOf(delivery, deployed)) : delivery;
}

function withFilesOf<Way extends Task['delivery']>(delivery: Way, there: readonly WebsiteFile[]) {
  if (!delivery?.artifact) return delivery;
  const { artifact } = delivery;
  const contentOf = (path: string) => there.find((file) => file.path === path)?.content;
  const files = artifact.files.map(({ path, content }) => ({
    path,
    content: contentOf(path) ?? content,
  }));
  return { ...delivery, artifact: { ...artifact, files } };
}

/** Its branch has got the change a moment ago. */
const mayStillCome = async ({ database }: Services, { id }: Task) =>
  (await database
    .selectFrom('task_events')
    .select('id')
    .where('task_id', '=', id)
    .where('kind', 'in', ['prepared', 'publish'])
    .where('created_at', '>', new Date(Date.now() - DEPLOYMENT))
    .limit(1)
    .executeTakeFirst()) !== undefined;

async function save({ database }: Services, { id }: Task, delivery: NonNullable<Task['delivery']>) {
  await database
    .updateTable('tasks')
    .set({ delivery: JSON.stringify(delivery) })
    .where('id', '=', id)
    .execute();
  return delivery;
}
