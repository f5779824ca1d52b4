import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { pathsOf } from './artifact.ts';
import type { Attempt } from './attempts.ts';
import { asItStandsThere, bringing } from './delivered-files.ts';
import type { Task } from './tasks.ts';
import { filesOnWebsite, type WebsiteFile } from './website-files.ts';

/** The callers of the service wait for twenty seconds. */
const LIMIT = 12_000;
/** Many repositories are brought to their website by each push, and write their version into it. */
const DEPLOYMENT = 5 * 60_000;

/**
 * The way of an Action to its website, as its worker has to know it now. What a deployment has brought there already stays
 * as it is, and so does declined work in which somebody has changed a file on the website itself. Refuses to replace such a
 * file for the Action's own change, unless the person wants that. A check gets the files as they stand there, where they have
 * what the Action has changed.
 */
export async function deliveryThere(
  services: Services,
  attempt: Attempt,
  task: Task,
): Promise<Task['delivery']> {
  const { delivery: own } = task;
  if (attempt.phase === 'prepare' || !own?.artifact) return own;
  const look = (delivery: Task['delivery']) =>
    filesOnWebsite(services, {
      task: { ...task, delivery },
      siteId: attempt.site_id,
      limit: LIMIT,
    });
  if (attempt.phase === 'qa') {
    const standing = await asItStandsThere(services, attempt, task);
    return withFilesOf(standing, (await look(own))?.filter(({ hasChange }) => hasChange) ?? []);
  }
  const whole = await bringing(services, { attempt, task });
  // A deployment brings all that the branch has got since. Whoever changes a file by hand may keep others' work out of it.
  const [first] = own.changes ?? [];
  const changes = first && whole?.artifact && [{ ...first, to: whole.artifact.revision }];
  const found = await look(whole && { ...whole, ...(changes && { changes }) });
  const foreign = found?.filter(({ isForeign }) => isForeign) ?? [];
  const deployed = foreign.filter(({ hasChange }) => hasChange);
  const others = foreign.filter(({ hasChange }) => !hasChange);
  const kept = others.filter(({ id = '' }) => !own.replaces?.includes(id)).map(({ path }) => path);
  const edited = [...(attempt.source?.edited ?? []), ...kept];
  const delivery = kept.length ? await bringing(services, { attempt, task, edited }) : whole;
  const paths = pathsOf(delivery);
  if (kept.some((path) => paths.includes(path))) {
    if (await mayStillCome(services, task))
      throw new Refusal(
        503,
        'A deployment of the repository may still be on its way to the website. This Action waits for it, five minutes at most.',
      );
    const replaced = others.filter(({ path }) => paths.includes(path));
    await save(services, task, { ...own, foreign: replaced.flatMap(({ id }) => id ?? []) });
    throw new Refusal(
      409,
      `Somebody, or a deployment, has changed ${replaced.map(({ path }) => path).join(', ')} on the website itself. That stays as it is. Bring it to the repository, or let this Action replace it.`,
    );
  }
  if (!deployed.length) return delivery;
  await save(services, task, withFilesOf(own, deployed));
  return withFilesOf(delivery, deployed);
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

const save = ({ database }: Services, { id }: Task, delivery: Task['delivery']) =>
  database
    .updateTable('tasks')
    .set({ delivery: JSON.stringify(delivery) })
    .where('id', '=', id)
    .execute();
