import { sql } from 'kysely';
import { stagingRoute } from '../../shared/cloud/index.ts';
import { inTurn } from '../base/one-at-a-time.ts';
import { type Database, transaction } from '../database/index.ts';
import { branchesOf, type Store, sourceOfWebsite } from '../github/index.ts';
import { isStillAllowed } from '../rights/index.ts';
import { type Artifact, artifactAt, pathsOf } from './artifact.ts';
import { standsOn } from './branches/index.ts';
import { changedWebsite } from './claimable.ts';
import { madeIn } from './steps.ts';
import { CONVERSATION_SOURCE, recordEvent, settingOf, type Task } from './tasks.ts';
import { commitsOf } from './website-files.ts';

type Delivery = NonNullable<Task['delivery']>;

/** A website of the Action's route, and the branch from which it gets its files. */
interface Place extends Pick<Delivery, 'mode' | 'stage' | 'targetSiteId'> {
  siteId: string;
  branch: string;
}

const ORDER = {
  details:
    'People have declined work that this website still shows in its files. The repository has nothing of it any more. Bring the files of this delivery to the website exactly as they are, and remove those that it names as removed. Change nothing else.',
  acceptance: 'These files stand on the website as the repository holds them.',
};

/**
 * Has a delivery take off its websites what was declined and still stands there. Answers false while another one brings the
 * same files: nobody knows yet what that leaves there.
 */
export async function removeDeclined(store: Store, task: Task, userId: string): Promise<boolean> {
  const { database } = store;
  const source = await sourceOfWebsite(store, task.site_id);
  if (!source || source.name !== task.delivery?.artifact?.repository) return true;
  const changes = commitsOf(task).map((change) => ({ ...change, at: '', on: [], task }));
  let isDone = true;
  for (const place of await placesOf(database, task)) {
    const { siteId, stage } = place;
    // Others have built on it, or nobody could take it off the branch: each delivery would bring it again.
    if (task.open_changes?.some(({ on }) => on.includes(stage))) continue;
    const isRemoved = await inTurn(database, `declined work on website ${siteId}`, async () => {
      if (!(await standsOn(database, source.repository, { task, changes, siteId }))) return true;
      const waiting = await waitingRemoval(database, place, task);
      if (!waiting && (await isOnItsWay(database, place, task))) return false;
      await order({ store, task, userId, place, source, waiting });
      return true;
    });
    isDone &&= isRemoved;
  }
  return isDone;
}

async function placesOf(database: Database, { site_id }: Task): Promise<Place[]> {
  const { mode, stagingSiteId } = (await settingOf(database, site_id)).delivery;
  const { staging, production } = await branchesOf(database, site_id);
  const live = { mode, stage: 'production', siteId: site_id, branch: production } as const;
  if (!stagingRoute(mode) || !stagingSiteId) return [live];
  const target = { siteId: stagingSiteId, targetSiteId: stagingSiteId };
  return [{ mode, stage: 'staging', ...target, branch: staging }, live];
}

/** What others of the website are about to bring there, or are bringing now. */
const comingTo = (database: Database, { siteId }: Place, { id, site_id }: Task) =>
  database
    .selectFrom('tasks')
    .select(['id', 'delivery'])
    .where('site_id', '=', site_id)
    .where('id', '!=', id)
    .where('phase', '=', 'execute')
    .where('status', 'in', ['queued', 'in_progress'])
    .where('error', 'is', null)
    .where(changedWebsite, '=', siteId)
    .where(sql<boolean>`delivery -> 'artifact' is not null`);

const waitingRemoval = (...about: Parameters<typeof comingTo>) =>
  comingTo(...about)
    .where('waiting', '=', true)
    .where(sql<boolean>`delivery -> 'isRemoval' is not null`)
    .executeTakeFirst();

async function isOnItsWay(...about: Parameters<typeof comingTo>): Promise<boolean> {
  const [, , { delivery }] = about;
  const paths = pathsOf(delivery);
  const coming = await comingTo(...about).execute();
  return coming.some((other) => pathsOf(other.delivery).some((path) => paths.includes(path)));
}

interface Order {
  store: Store;
  task: Task;
  userId: string;
  place: Place;
  source: NonNullable<Awaited<ReturnType<typeof sourceOfWebsite>>>;
  /** One that no computer has begun takes this along. */
  waiting: Pick<Task, 'id' | 'delivery'> | undefined;
}

async function order({ store, task, userId, place, source, waiting }: Order) {
  const { workspace_id, site_id, selection, title } = task;
  const { siteId, branch, ...route } = place;
  const head = await source.repository.headOf(branch, 'now');
  if (!head) return;
  const paths = new Set([...pathsOf(task.delivery), ...pathsOf(waiting?.delivery)]);
  const artifact: Artifact = await artifactAt(source, head, paths);
  const delivery = JSON.stringify({ ...route, isRemoval: true, artifact } satisfies Delivery);
  // Not everybody who reads this sees the staging website.
  const website = place.stage === 'staging' ? 'staging website' : 'website';
  const note = `“${title}” was declined, and the ${website} still shows it.`;
  await transaction(store.database, async (open) => {
    const work = { site_id, other_site_id: siteId, user_id: userId };
    // Its page says what still stands there.
    if (!(await isStillAllowed(open, workspace_id, work))) return;
    const joined =
      waiting &&
      (await open
        .updateTable('tasks')
        .set({ delivery })
        .where('id', '=', waiting.id)
        .where('waiting', '=', true)
        .returningAll()
        .executeTakeFirst());
    if (joined) return recordEvent(open, joined, 'queued', { note });
    const removal = await open
      .insertInto('tasks')
      .values({
        workspace_id,
        site_id,
        title: `Take declined work off the ${website}`,
        ...ORDER,
        ...madeIn('queued'),
        phase: 'execute',
        origin: 'human',
        source: JSON.stringify(CONVERSATION_SOURCE),
        selection: JSON.stringify(selection),
        delivery,
        open_changes: '[]',
        user_id: userId,
        queued_at: new Date(),
      })
      .returningAll()
      .executeTakeFirstOrThrow();
    await recordEvent(open, removal, 'queued', { note });
  });
}
