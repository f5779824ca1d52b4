import { createHash } from 'node:crypto';
import { sourceOfWebsite } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { quoted, serverOf } from '../website-server/index.ts';
import type { Attempt } from './attempts.ts';
import type { Task } from './tasks.ts';

/** The callers of the service wait for twenty seconds. */
const LIMIT = 12_000;
/** Of one command; Linux takes 128 KiB. */
const MOST_CHARACTERS = 100_000;

type Source = NonNullable<Attempt['source']>;

/**
 * Remembers how the files of the website's repository stand on the server, before an Action that was found to need no
 * change of them begins its work.
 */
export async function rememberHeldFiles(services: Services, attempt: Attempt, task: Task) {
  const { sourcePlace: place, artifact } = task.delivery ?? {};
  if (attempt.phase !== 'execute' || attempt.source || place === undefined || artifact) return;
  const bound = await sourceOfWebsite(services, task.site_id);
  const revision = await bound?.repository.headOf(bound.branch);
  if (!bound || !revision) return;
  const known = { repository: bound.name, revision };
  const mark = await markOf(services, attempt.site_id, { ...known, place });
  if (!mark) return;
  const source: Source = { ...known, held: { place, mark } };
  await services.database
    .updateTable('task_attempts')
    .set({ source: JSON.stringify(source) })
    .where('id', '=', attempt.id)
    .execute();
}

/** Refuses the report of work that has changed such a file all the same: the next delivery would undo it. */
export async function demandHeldFilesKept(services: Services, { source, site_id }: Attempt) {
  if (!source?.held) return;
  const mark = await markOf(services, site_id, { ...source, place: source.held.place });
  if (mark && mark !== source.held.mark)
    throw new Refusal(
      409,
      'Files that the website’s repository holds have changed on the website during this work. The next delivery would undo that: make the change in the repository.',
    );
}

/** One mark for all of them. Nothing where the server does not tell in time. */
async function markOf(
  services: Services,
  siteId: string,
  { repository, revision, place }: Omit<Source, 'held'> & { place: string },
): Promise<string | undefined> {
  const server = await serverOf(services, siteId);
  const bound = await sourceOfWebsite(services, siteId);
  if (!server || bound?.name !== repository) return;
  const files = await bound.repository.filesAt(revision);
  const hash = createHash('sha256');
  const signal = AbortSignal.timeout(LIMIT);
  for (const paths of portions(files.map(({ path }) => quoted(path)))) {
    const command = `cd -- ${quoted(place || '.')} && cksum -- ${paths} 2>/dev/null; true`;
    const found = await services.servers
      .run(server, { command, signal, mostBytes: 4 * MOST_CHARACTERS })
      .catch(() => undefined);
    if (found?.exitCode !== 0) return;
    hash.update(found.stdout);
  }
  return hash.digest('hex');
}

/** Joins words to as few lines as commands can carry. */
function portions(words: readonly string[]): string[] {
  const all: string[] = [];
  for (const word of words) {
    const last = all.at(-1);
    if (last !== undefined && last.length + word.length < MOST_CHARACTERS)
      all[all.length - 1] = `${last} ${word}`;
    else all.push(word);
  }
  return all;
}
