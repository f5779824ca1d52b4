import { branchesOf, sourceOfWebsite } from '../../../cloud/github/index.ts';
import { Broken } from '../broken.ts';
import { type Action, lookAround, type Now, type Website } from '../now.ts';
import type { World } from '../world.ts';
import { codeOn, readSource, SOURCE_FILES, staysByHand } from './code.ts';

const AT_REST = ['needs_approval', 'backlog', 'declined', 'waiting_for_user', 'impossible'];
const rests = ({ status, error, waiting }: Action) =>
  !waiting && (AT_REST.includes(status) || error !== null);

const shows = (world: World, { url }: Website, { id }: Action) =>
  codeOn(world, url).content.includes(id);

/** What is live of an Action while it is to go on may stay there when it rests. */
export function rememberLive(world: World, { actions }: Now) {
  for (const action of actions)
    if (action.hasSource && !rests(action)) {
      const isLive = [action.site, action.target].some((site) => shows(world, site, action));
      world.live[isLive ? 'add' : 'delete'](action.id);
    }
}

/** Its files have changed while a computer brought them: that is the same work still. */
export async function isBroughtAgain({ cloud }: World, id: string): Promise<boolean> {
  const last = await cloud.database
    .selectFrom('task_events')
    .select('kind')
    .where('task_id', '=', id)
    .orderBy('position', 'desc')
    .limit(1)
    .executeTakeFirst();
  return last?.kind === 'overtaken';
}

/** Looks at a website once a computer has brought an Action's files there, and nobody wants them brought again. */
export async function demandDelivered(world: World, id: string) {
  // Others would decide while this looks, or nobody could tell.
  if (world.isBusy || world.isAnyAway()) return;
  const now = await lookAround(world);
  const delivered = now.actions.find((action) => action.id === id);
  if (!delivered?.hasSource || delivered.phase !== 'qa' || !delivered.waiting) return;
  const { site, target, stage } = delivered;
  const { staging, production } = await branchesOf(world.cloud.database, site.id);
  const branch = stage === 'staging' ? staging : production;
  const { head, files } = await readSource(world, site.id, branch);
  if (!head) return;
  const live = codeOn(world, target.url);
  const there = now.actions.filter(
    (one) => one.site === site && shows(world, target, one) && !staysByHand(live, one),
  );
  for (const action of there) {
    const other = SOURCE_FILES.find(
      (path) => live.files.get(path)?.includes(action.id) && !files.get(path)?.includes(action.id),
    );
    if (other)
      throw new Broken(
        'What a website gets is what its branch holds when the delivery ends.',
        `${action.name} is in ${other} on ${target.name}, and not on ${branch}`,
      );
    // What was published comes to the staging website, too.
    const wasLive = world.live.has(action.id) || action.hasLive;
    if (rests(action) && !wasLive && (await canLeave(world, action, head)))
      throw new Broken(
        'Stopped work goes live only when somebody says so.',
        `${action.name} came to ${target.name} with ${delivered.name}`,
      );
  }
}

/** It is not the repository’s own by now, as what was verified on the live website is, and nobody has built on its lines. */
async function canLeave({ cloud }: World, { id, site }: Action, head: string): Promise<boolean> {
  const source = await sourceOfWebsite(cloud, site.id);
  const { open_changes } = await cloud.database
    .selectFrom('tasks')
    .select('open_changes')
    .where('id', '=', id)
    .executeTakeFirstOrThrow();
  if (!open_changes?.length) return false;
  for (const { from, to } of open_changes) {
    const taken = await source?.repository.join({ ours: head, theirs: from, base: to });
    if (taken?.conflicts.length) return false;
  }
  return true;
}
