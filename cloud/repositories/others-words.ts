import { structuredPatch } from 'diff';
import { sql } from 'kysely';
import {
  type OthersWords,
  type RepositoryFile,
  readableText,
  SAVED_FROM_CONVERSATION,
} from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';
import { steering, steersColleagues, type WorkOfPerson } from '../rights/index.ts';
import type { GitFolder } from './git-folder.ts';
import { gitFolderOf, type Repository, type RepositoryStore, savedByHand } from './save.ts';

/**
 * What one question takes at most. Files are read from the disk and compared while others wait, and a window shows so many
 * characters without a halt. Of what is longer people read the name and the size.
 */
const ROOM = { bytes: 30_000_000, milliseconds: 500, characters: 1_000_000 };
type Room = typeof ROOM;
/** Pictures and the like are only named. In any other file a single sign that is no text would hide all its words. */
const NO_TEXT =
  /\.(?:avif|eot|gif|gz|ico|jpe?g|mov|mp3|mp4|ogg|otf|pdf|png|ttf|webm|webp|woff2?|zip)$/i;

/**
 * What the documents and skills of a website tell agents that nobody has read yet whom the person's computer may follow.
 * Its writers may work on this website alone, and an AI on that computer reaches more.
 */
export async function othersWords(
  store: RepositoryStore,
  work: WorkOfPerson,
  /** The commits that its AI already has before it. */
  laidOut: readonly (string | undefined)[] = [],
): Promise<OthersWords | null> {
  const { database } = store;
  // What is saved from now on is told the next time.
  const until = await headsOf(database, work);
  const older = laidOut.flatMap((head) =>
    !head || until.some((newest) => newest.head === head) ? [] : [head],
  );
  const unread = await unreadSaves(database, work);
  const behind = older.length ? await savesBehind(database, work, older) : [];
  const saves = [...unread, ...behind];
  const text = saves.length ? await textOf(store, unread, behind) : '';
  if (!text) {
    // Its AI follows all of it now, so that it needs no reading once somebody has lost their rights.
    await rememberReading(database, work, until);
    return null;
  }
  return {
    id: hashOf(JSON.stringify([...until, ...new Set(behind.map(({ laid_out }) => laid_out))])),
    writers: [...new Set(saves.map(({ writer }) => writer ?? ''))].filter(Boolean).sort(),
    text,
    until,
  };
}

/** All that people have to read of these saves. An empty file, or other spaces at the end of a line, say nothing. */
async function textOf(
  store: RepositoryStore,
  unread: Awaited<ReturnType<typeof unreadSaves>>,
  behind: Awaited<ReturnType<typeof savesBehind>>,
): Promise<string> {
  const repositories = await store.database
    .selectFrom('repositories')
    .selectAll()
    .where(
      'id',
      'in',
      [...unread, ...behind].map(({ repository_id }) => repository_id),
    )
    .orderBy('kind')
    .execute();
  const messages: string[] = [];
  const changes: Change[] = [];
  for (const repository of repositories) {
    const isHere = (save: { repository_id: string }) => save.repository_id === repository.id;
    const written = await writtenBy(store, repository, unread.filter(isHere));
    messages.push(...written.messages);
    const known = new Set(written.changes.map(({ to }) => to?.oid));
    const replaced = await replacedSince(store, repository, behind.filter(isHere));
    changes.push(...written.changes, ...replaced.filter(({ to }) => !known.has(to?.oid)));
  }
  const room = { ...ROOM };
  const texts = messages.map((message) => fitting(message, room));
  // What is long takes no room from what is short, whatever either is called.
  for (const change of changes.sort((one, other) => bytesOf(one) - bytesOf(other))) {
    const difference = await differenceOf(change, room);
    if (difference && (!change.wasTakenBack || /^(?:\+|\[…)/m.test(difference)))
      texts.push(`${change.path}\n${difference}`);
  }
  return texts.join('\n\n');
}

async function headsOf(
  database: Database,
  { workspaceId, siteId }: WorkOfPerson,
): Promise<OthersWords['until']> {
  const repositories = await database
    .selectFrom('repositories')
    .select(['id', 'head'])
    .where('workspace_id', '=', workspaceId)
    .where('site_id', '=', siteId)
    .orderBy('kind')
    .execute();
  return repositories.flatMap(({ id, head }) => (head ? [{ id, head }] : []));
}

/** Whether there are any. */
export const hasOthersWords = async (database: Database, work: WorkOfPerson) =>
  (await unreadSaves(database, work)).length > 0;

const LAST_READ = sql<number>`greatest(own.position, read_position, 0)`;

/** Those since the last one that counts as read. */
const unreadSaves = async (database: Database, work: WorkOfPerson) =>
  (await savesOfOthers(database, work))
    ?.where('repository_saves.position', '>', LAST_READ)
    .execute() ?? [];

/** Those that had led to these commits. Whoever has read a later one has not read what was replaced before it. */
const savesBehind = async (database: Database, work: WorkOfPerson, commits: readonly string[]) =>
  (await savesOfOthers(database, work))
    ?.innerJoin('repository_saves as end', 'end.repository_id', 'repositories.id')
    .select('end.head as laid_out')
    .where('end.head', 'in', commits)
    .whereRef('repository_saves.position', '<=', 'end.position')
    .where(({ eb, or }) =>
      or([eb('repository_saves.position', '>', LAST_READ), eb('end.position', '<', LAST_READ)]),
    )
    .execute() ?? [];

/** The saves in a website's repositories whose writers the person's computer may not follow. */
async function savesOfOthers(database: Database, work: WorkOfPerson) {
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
  const may = await steering(
    database,
    work,
    writers.map(({ writer_id }) => writer_id),
  );
  const others = writers.flatMap(({ writer_id }) =>
    writer_id && !may.has(writer_id) ? [writer_id] : [],
  );
  if (!others.length) return undefined;
  return database
    .selectFrom('repository_saves')
    .innerJoin('repositories', 'repositories.id', 'repository_id')
    .leftJoin('read_repositories as own', (join) =>
      join.onRef('own.repository_id', '=', 'repositories.id').on('own.user_id', '=', work.workerId),
    )
    .leftJoin('users', 'users.id', 'writer_id')
    .select(['repositories.id as repository_id', 'repository_saves.head'])
    .select('users.name as writer')
    .where('repositories.id', 'in', ofWebsite)
    .where('repository_saves.writer_id', 'in', others)
    .orderBy('repository_saves.position');
}

interface Change {
  git: GitFolder;
  path: string;
  from: RepositoryFile | undefined;
  to: RepositoryFile | undefined;
  wasTakenBack?: boolean;
}

const bytesOf = ({ from, to }: Change) => (from?.bytes ?? 0) + (to?.bytes ?? 0);

/**
 * What these saves say of themselves, and how the files that they have changed differ since the first one. What their writers
 * have taken back an AI finds all the same, in the history that lies in its folder. What a colleague has put right instead,
 * nobody is asked to follow.
 */
async function writtenBy(
  store: RepositoryStore,
  repository: Repository,
  saves: readonly { head: string }[],
): Promise<{ messages: string[]; changes: Change[] }> {
  const git = gitFolderOf(store, repository);
  const commits = await Promise.all(saves.map(({ head }) => git.commit(head)));
  const [first] = commits;
  const before = first?.parent ? await git.commit(first.parent) : undefined;
  const earlier = new Map(
    (before ? await git.files(before.tree) : []).map((file) => [file.path, file]),
  );
  const now = new Map(repository.files.map((file) => [file.path, file]));
  const { last, moved, replaced } = await changedBy(git, commits);
  // A document that left its place lies at another one. A skill's file may be gone.
  const moves = repository.kind === 'context';
  const changes: Change[] = [
    ...[...last].map(([path, file]) => ({ path, to: now.get(path) ?? (moves ? file : undefined) })),
    ...(moves ? moved : []).map((to) => ({ path: to.path, to })),
  ]
    .map((change) => ({ git, from: earlier.get(change.path), ...change }))
    .filter(({ from, to }) => from?.oid !== to?.oid);
  const known = new Set([...earlier.values(), ...now.values()].map(({ oid }) => oid));
  for (const { from, to } of replaced)
    if (!known.has(to.oid)) changes.push({ git, path: to.path, from, to, wasTakenBack: true });
  const ofItself = new Set([
    ...['', SAVED_FROM_CONVERSATION],
    ...[...last.keys()].flatMap((path) => [true, false].map((isNew) => savedByHand(path, isNew))),
  ]);
  const lines = commits.flatMap((commit) => commit?.message.split('\n') ?? []);
  return { messages: [...new Set(lines)].filter((line) => !ofItself.has(line)), changes };
}

/** What these saves have brought before an AI, and no longer stands in the repository, whoever has replaced it. */
async function replacedSince(
  store: RepositoryStore,
  repository: Repository,
  saves: Awaited<ReturnType<typeof savesBehind>>,
): Promise<Change[]> {
  const git = gitFolderOf(store, repository);
  const [first] = saves;
  const laidOut = first && (await git.commit(first.laid_out));
  if (!laidOut) return [];
  const now = new Map(repository.files.map((file) => [file.path, file]));
  const standing = new Set(repository.files.map(({ oid }) => oid));
  const replaced = (await git.files(laidOut.tree)).filter(({ oid }) => !standing.has(oid));
  if (!replaced.length) return [];
  const commits = await Promise.all(saves.map(({ head }) => git.commit(head)));
  const { last, written } = await changedBy(git, commits);
  const theirs = new Set(written.map(({ oid }) => oid));
  return replaced
    .filter(({ path, oid }) => last.has(path) || theirs.has(oid))
    .map((to) => ({ git, path: to.path, from: now.get(to.path), to, wasTakenBack: true }));
}

/**
 * By their paths, the files that these saves have changed, as the last of them has left each; those that others had moved
 * away before somebody wrote at the same path again; all that they wrote; and what they themselves have replaced of it.
 */
async function changedBy(
  git: GitFolder,
  commits: readonly Awaited<ReturnType<GitFolder['commit']>>[],
) {
  const last = new Map<string, RepositoryFile | undefined>();
  const moved: RepositoryFile[] = [];
  const written: RepositoryFile[] = [];
  const replaced = new Map<string, { from: RepositoryFile | undefined; to: RepositoryFile }>();
  for (const commit of commits) {
    if (!commit) continue;
    const parent = commit.parent ? await git.commit(commit.parent) : undefined;
    for (const path of await git.differing(parent?.tree, commit.tree)) {
      const before = last.get(path);
      const former = parent && (await git.file(parent.tree, path));
      const to = await git.file(commit.tree, path);
      if (before && !former) moved.push(before);
      if (former && last.has(path)) {
        // Others may have added to their words meanwhile.
        written.push(former);
        // Once, however often they went back and forth.
        replaced.set(`${to?.oid} ${former.oid}`, { from: to, to: former });
      }
      if (to) written.push(to);
      last.set(path, to);
    }
  }
  return { last, moved, written, replaced: [...replaced.values()] };
}

async function differenceOf(change: Change, room: Room): Promise<string> {
  const { git, from, to } = change;
  const size = to?.bytes ?? 0;
  room.bytes -= bytesOf(change);
  if (room.bytes < 0) return unseen(size);
  const [before = '', after] = [await contentOf(git, from), await contentOf(git, to)];
  if (after === undefined) return unseen(size);
  const begun = Date.now();
  const timeout = Math.max(room.milliseconds, 0);
  const texts = [withoutEnds(before), withoutEnds(after)] as const;
  const patch = structuredPatch('', '', ...texts, '', '', { context: 1, timeout });
  room.milliseconds -= Date.now() - begun;
  const changes = patch?.hunks.map(({ lines }) => lines.filter((line) => !line.startsWith('\\')));
  const difference = changes?.map((lines) => lines.join('\n')).join('\n\n');
  // What takes too long to compare is shown whole.
  return fitting(difference ?? texts[1].replace(/^(?=.)/gm, '+'), room);
}

/**
 * A last line with nothing behind it would be another one than the same line with an end, and behind hundreds of empty ones
 * nobody would look for more.
 */
function withoutEnds(text: string): string {
  const lines = text.trimEnd().split('\n');
  const written = lines.map((line) => `${line.trimEnd()}\n`).join('');
  return text.trim() && written.replace(/\n{3,}/g, '\n\n');
}

async function contentOf(git: GitFolder, file?: RepositoryFile): Promise<string | undefined> {
  const data = file ? await git.body(file.oid) : Buffer.alloc(0);
  if (!file || !data) return data?.toString();
  const text = readableText(data);
  return text ?? (NO_TEXT.test(file.path) ? undefined : data.toString().replaceAll('\0', '\uFFFD'));
}

function fitting(text: string, room: Room): string {
  if (text.length > room.characters) return unseen(text.length);
  room.characters -= text.length;
  return text;
}

const unseen = (bytes: number) => `[… ${Math.ceil(bytes / 1000)} kB]`;

/**
 * The person has read what stood in the website's repositories at these commits. All colleagues' agents may follow that from
 * then on if they follow this person.
 */
export async function rememberReading(
  database: Database,
  { workspaceId, siteId, workerId }: WorkOfPerson,
  until: OthersWords['until'],
) {
  for (const { id, head } of until) {
    const read = await database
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
      // Most replies bring nothing new, and write nothing.
      .onConflict((conflict) =>
        conflict
          .columns(['repository_id', 'user_id'])
          .doUpdateSet(({ ref }) => ({ position: ref('excluded.position') }))
          .whereRef('read_repositories.position', '<', 'excluded.position'),
      )
      .returning('position')
      .executeTakeFirst();
    const reader = { workspaceId, userId: workerId, siteIds: [siteId] };
    if (read && (await steersColleagues(database, reader)))
      await database
        .updateTable('repositories')
        .set(({ fn, val }) => ({
          read_position: fn<number>('greatest', ['read_position', val(read.position)]),
        }))
        .where('id', '=', id)
        .execute();
  }
}
