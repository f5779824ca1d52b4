import { structuredPatch } from 'diff';
import { type OthersWords, readableText } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';
import { steering, type WorkOfPerson } from '../rights/index.ts';
import type { GitFolder } from './git-folder.ts';
import { gitFolderOf, type Repository, type RepositoryStore } from './save.ts';

/** Comparing longer texts would hold up others. They are shown whole. */
const LONGEST_COMPARISON = 500;

/**
 * What the documents and skills of a website tell agents that nobody has read yet whom the person's computer may follow.
 * Its writers may work on this website alone, and an AI on that computer reaches more.
 */
export async function othersWords(
  store: RepositoryStore,
  work: WorkOfPerson,
): Promise<OthersWords | null> {
  const { database } = store;
  const saves = await unreadSaves(database, work);
  if (!saves.length) return null;
  const repositories = await database
    .selectFrom('repositories')
    .selectAll()
    .where(
      'id',
      'in',
      saves.map(({ repository_id }) => repository_id),
    )
    .orderBy('kind')
    .execute();
  const texts = [];
  for (const repository of repositories) {
    const heads = saves.filter(({ repository_id }) => repository_id === repository.id);
    texts.push(...(await written(store, repository, heads)));
  }
  const until = repositories.flatMap(({ id, head }) => (head ? [{ id, head }] : []));
  return {
    id: hashOf(JSON.stringify(until)),
    writers: [...new Set(saves.map(({ writer }) => writer ?? ''))].filter(Boolean).sort(),
    text: texts.join('\n\n'),
    until,
  };
}

/** Whether there are any. */
export const hasOthersWords = async (database: Database, work: WorkOfPerson) =>
  (await unreadSaves(database, work)).length > 0;

/** The saves since the last one that counts as read, whose writers the person's computer may not follow. */
async function unreadSaves(database: Database, work: WorkOfPerson) {
  const ofWebsite = database
    .selectFrom('repositories')
    .select('id')
    .where('workspace_id', '=', work.workspaceId)
    .where('site_id', '=', work.siteId);
  const writers = await database
    .selectFrom('repository_saves')
    .select('writer_id')
    .distinct()
    .where('repository_id', 'in', ofWebsite)
    .where('writer_id', 'is not', null)
    .execute();
  const readings = await database
    .selectFrom('read_repositories')
    .selectAll()
    .where('repository_id', 'in', ofWebsite)
    .execute();
  const may = await steering(database, work, [
    ...writers.map(({ writer_id }) => writer_id),
    ...readings.map(({ user_id }) => user_id),
  ]);
  const others = writers.flatMap(({ writer_id }) =>
    writer_id && !may.has(writer_id) ? [writer_id] : [],
  );
  if (!others.length) return [];
  const saves = await database
    .selectFrom('repository_saves')
    .leftJoin('users', 'users.id', 'writer_id')
    .select(['repository_id', 'head', 'position', 'users.name as writer'])
    .where('repository_id', 'in', ofWebsite)
    .where('writer_id', 'in', others)
    .orderBy('position')
    .execute();
  const counting = readings.filter(({ user_id }) => may.has(user_id));
  return saves.filter(({ repository_id, position }) =>
    counting.every((read) => read.repository_id !== repository_id || read.position < position),
  );
}

/** What these saves say of themselves, and all that has changed since the first one. */
async function written(
  store: RepositoryStore,
  repository: Repository,
  saves: readonly { head: string }[],
): Promise<string[]> {
  const git = gitFolderOf(store, repository);
  const commits = await Promise.all(saves.map(({ head }) => git.commit(head)));
  const [first] = commits;
  const before = first?.parent ? await git.commit(first.parent) : undefined;
  const earlier = new Map(
    (before ? await git.files(before.tree) : []).map(({ path, oid }) => [path, oid]),
  );
  const now = new Map(repository.files.map(({ path, oid }) => [path, oid]));
  const changed = [...new Set([...earlier.keys(), ...now.keys()])]
    .filter((path) => earlier.get(path) !== now.get(path))
    .sort();
  const texts = [...new Set(commits.map((commit) => commit?.message ?? ''))].filter(Boolean);
  for (const path of changed)
    texts.push(`${path}\n${await difference(git, earlier.get(path), now.get(path))}`);
  return texts;
}

async function difference(git: GitFolder, from?: string, to?: string): Promise<string> {
  const textOf = async (oid?: string) => {
    const data = oid ? await git.body(oid) : Buffer.alloc(0);
    return data && readableText(data);
  };
  const [before, after] = [await textOf(from), await textOf(to)];
  if (after === undefined) return '[…]';
  const timeout = LONGEST_COMPARISON;
  const patch = structuredPatch('', '', before ?? '', after, '', '', { context: 1, timeout });
  return patch?.hunks.map(({ lines }) => lines.join('\n')).join('\n\n') ?? after;
}

/** The person has read what stood in the website's repositories at these commits. */
export async function rememberReading(
  database: Database,
  { workspaceId, siteId, workerId }: WorkOfPerson,
  until: OthersWords['until'],
) {
  for (const { id, head } of until)
    await database
      .insertInto('read_repositories')
      .columns(['repository_id', 'user_id', 'position'])
      .expression(({ selectFrom, val }) =>
        selectFrom('repository_saves')
          .innerJoin('repositories', 'repositories.id', 'repository_id')
          .select(['repository_id', val(workerId).as('user_id'), 'position'])
          .where('repository_id', '=', id)
          .where('workspace_id', '=', workspaceId)
          .where('site_id', '=', siteId)
          .where('repository_saves.head', '=', head),
      )
      .onConflict((conflict) =>
        conflict.columns(['repository_id', 'user_id']).doUpdateSet(({ fn, ref }) => ({
          position: fn<number>('greatest', [
            ref('read_repositories.position'),
            ref('excluded.position'),
          ]),
        })),
      )
      .execute();
}
