import { safeName } from '../../shared/git/index.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import {
  fullName,
  gitHubLogin,
  type Repository,
  repositoryNamed,
  type Store,
  type StoredFile,
} from '../github/index.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import type { RepositoryStore } from '../repositories/index.ts';
import { readAccess } from '../rights/index.ts';
import { folderFiles, readFolder, sameFiles } from './folder.ts';
import { changeSkills } from './packages.ts';
import { type CurrentSkill, skillOf } from './records.ts';
import { siteSkill } from './uses.ts';
import { authorOf, newVersion, replaceUse } from './versions.ts';

type Source = Row<'skill_sources'>;
type Stores = RepositoryStore & Store;

export interface SourceVisit {
  workspaceId: string;
  skillId: string;
  user: { id: string; name: string; email: string };
}

const CONFLICT =
  'This skill was changed here and on GitHub. Choose which text goes on. The other one stays among the earlier versions.';

/** Both sides were changed, and a person has to choose one. */
export const isInConflict = ({ error }: Pick<Source, 'error'>) => error === CONFLICT;

export const sourceOf = (database: Database, skillId: string): Promise<Source | undefined> =>
  database
    .selectFrom('skill_sources')
    .selectAll()
    .where('skill_id', '=', skillId)
    .executeTakeFirst();

export interface Connection {
  revision: number;
  repository: string;
  branch: string;
  path: string;
  mode: 'publish' | 'import';
}

/**
 * Ties a website's own skill to a folder, which receives it or says what it is from now on. It takes the place of a
 * former one, which may have moved or gone.
 */
export async function connectSource(
  store: Stores,
  visit: SourceVisit,
  { revision, repository, branch, path, mode }: Connection,
): Promise<void> {
  const skill = await skillOf(store.database, visit.workspaceId, visit.skillId);
  if (!skill.site_id || skill.catalog_key)
    throw new Refusal(400, 'Only a website’s own skill can be edited in a GitHub folder.');
  const former = await sourceOf(store.database, skill.id);
  if (revision !== (former?.revision ?? 0)) throw changedElsewhere('skill');
  if (!path.split('/').every(isFolderName))
    throw new Refusal(
      400,
      'Choose a folder inside the repository, such as .claude/skills/my-skill.',
    );
  if (!/^\w[\w./-]*$/.test(branch) || /\.\.|\/\/|\/$|\.$|\.lock$/.test(branch))
    throw new Refusal(400, 'Use a Git branch name, such as staging or main.');
  const named = repositoryNamed(repository);
  if (!named) throw new Refusal(400, 'Choose a repository.');
  await gitHubLogin(store, visit.user.id);
  const found = await store.github.find(visit.user.id, named);
  if (!found) throw notReached(named);
  const source: Source = {
    skill_id: skill.id,
    owner: found.owner,
    name: found.name,
    github_id: found.github_id,
    branch,
    path,
    revision,
    error: null,
    synced_version: null,
    checked_at: null,
    head: null,
    auto_sync: true,
    user_id: visit.user.id,
    connected_by: visit.user.id,
  };
  const place = await folderOf(store, source, visit, mode === 'publish');
  if (mode === 'import') return importFolder(store, visit, place, skill);
  const present = place.head ? await place.repository.entriesAt(place.head) : [];
  if (place.entries.length || present.some((file) => `${path}/`.startsWith(`${file.path}/`)))
    throw new Refusal(409, 'This folder already holds files. Choose an empty one, or import it.');
  await publishFolder(store, visit, place, skill);
}

/** One that starts with a dot is an ordinary place for skills. */
const isFolderName = (name: string) =>
  safeName(name.replace(/^\./, '')) && name.toLowerCase() !== '.git';

type Kept = 'trellane' | 'github';

/** Compares both sides as the person asks for it, and keeps the one that they chose where both were changed. */
export async function syncSource(
  store: Stores,
  visit: SourceVisit,
  {
    revision,
    autoSync,
    keep,
  }: { revision: number; autoSync?: boolean | undefined; keep?: Kept | undefined },
): Promise<void> {
  const source = await sourceOf(store.database, visit.skillId);
  if (source?.revision !== revision) throw changedElsewhere('skill');
  // Refused as such, so that the window can offer to connect GitHub again.
  await gitHubLogin(store, visit.user.id);
  if (autoSync === undefined || autoSync === source.auto_sync)
    return syncBothSides(store, visit, source, keep);
  const switched = {
    ...source,
    auto_sync: autoSync,
    user_id: autoSync ? visit.user.id : source.user_id,
  };
  await transaction(store.database, (open) => saveSource(open, switched));
  await syncBothSides(store, visit, { ...switched, revision: revision + 1 }, keep);
}

/** Brings the skills up to date that the person has connected, in one workspace or for one website. */
export async function syncOwnSources(
  store: Stores,
  { user, workspaceId, siteIds }: Omit<SourceVisit, 'skillId'> & { siteIds: readonly string[] },
): Promise<void> {
  if (!siteIds.length) return;
  const sources = await store.database
    .selectFrom('skill_sources')
    .innerJoin('skills', 'skills.id', 'skill_id')
    .selectAll('skill_sources')
    .where('user_id', '=', user.id)
    .where('auto_sync', '=', true)
    .where('site_id', 'in', siteIds)
    .execute();
  for (const source of sources)
    await syncBothSides(store, { workspaceId, skillId: source.skill_id, user }, source);
}

/** What stands in the way is kept with the source, where people read it. */
async function syncBothSides(
  store: Stores,
  visit: SourceVisit,
  source: Source,
  keep?: Kept,
): Promise<void> {
  const error = await compare(store, visit, source, keep).catch((reason) => {
    if (!(reason instanceof Refusal)) throw reason;
    return reason;
  });
  // Somebody else syncs it in this moment; the next look finds what is left to do.
  if (error instanceof Refusal && error.status === 409) return;
  await store.database
    .updateTable('skill_sources')
    .set({ checked_at: new Date(), error: error instanceof Refusal ? error.message : error })
    .where('skill_id', '=', source.skill_id)
    .execute();
}

/** Answers what keeps both sides apart, if anything does. */
async function compare(
  store: Stores,
  visit: SourceVisit,
  source: Source,
  keep?: Kept,
): Promise<string | null> {
  const skill = await skillOf(store.database, visit.workspaceId, visit.skillId);
  const isNewer = skill.version !== source.synced_version;
  const place = await folderOf(store, source, visit, isNewer);
  const earlier = source.head ? await place.repository.entriesAt(source.head, source.path) : [];
  const differs = fingerprint(place.entries) !== fingerprint(earlier);
  if (differs && !place.entries.length)
    return `The folder ${source.path} is gone from the repository. Trellane has kept the skill.`;
  if (!differs && !isNewer) return null;
  const changed = differs && isNewer ? await changedSide(place, skill, earlier) : undefined;
  switch (changed === 'both' ? keep : (changed ?? (isNewer ? 'trellane' : 'github'))) {
    case 'trellane':
      await publishFolder(
        store,
        visit,
        place,
        changed === 'both' ? await withTheirsEarlier(store, visit, place, skill) : skill,
      );
      return null;
    case 'github':
      await importFolder(store, visit, place, skill);
      return null;
    case 'neither':
      await follow(store, visit, skill, { ...source, head: place.head ?? null });
      return null;
    case undefined:
      return CONFLICT;
  }
}

/** Where the texts are others than when both sides were the same; how their lines end does not count. */
async function changedSide(
  { source, repository, entries }: Folder,
  skill: CurrentSkill,
  earlier: readonly StoredFile[],
): Promise<Kept | 'neither' | 'both'> {
  const textsOf = async (present: readonly StoredFile[]) => {
    const { instructions, files } = await readFolder(repository, source.path, present);
    return { ...files, 'SKILL.md': instructions };
  };
  const ours = folderFiles(skill, source.path);
  const theirs = await textsOf(entries);
  if (sameFiles(ours, theirs)) return 'neither';
  if (!earlier.length) return 'both';
  const before = await textsOf(earlier);
  if (sameFiles(theirs, before)) return 'trellane';
  return sameFiles(ours, before) ? 'github' : 'both';
}

interface Folder {
  source: Source;
  repository: Repository;
  head: string | undefined;
  entries: StoredFile[];
}

async function folderOf(
  store: Stores,
  source: Source,
  { workspaceId, user }: SourceVisit,
  writes: boolean,
): Promise<Folder> {
  const reached = await store.github.reach(user.id, source);
  if (!reached) {
    await gitHubLogin(store, user.id);
    throw notReached(source);
  }
  if (writes && reached.access !== 'write')
    throw new Refusal(403, 'Ask the repository administrator for write access.');
  if (writes && !(await mayHaveWritten(store, source, { workspaceId, user }))) throw notTheirs();
  const repository = store.github.open(source);
  const head = await repository.headOf(source.branch);
  if (!head && source.branch !== reached.branch)
    throw new Refusal(400, `This repository has no branch ${source.branch}.`);
  return {
    source,
    repository,
    head,
    entries: head ? await repository.entriesAt(head, source.path) : [],
  };
}

/**
 * The folder may lie in another client’s code. Somebody who works on single websites has colleagues write only where they
 * could do that themselves; what people chose who have left since stays.
 */
async function mayHaveWritten(
  store: Stores,
  source: Source,
  { workspaceId, user }: Omit<SourceVisit, 'skillId'>,
): Promise<boolean> {
  const { connected_by: chooser } = source;
  const access = chooser !== user.id && (await readAccess(store.database, workspaceId, chooser));
  if (!access || access.isTrusted) return true;
  return (await store.github.reach(chooser, source))?.access === 'write';
}

const notTheirs = () =>
  new Refusal(
    403,
    'Whoever has chosen this folder may not write there themselves. Nothing was written. Choose the folder anew, if the skill belongs there.',
  );

const notReached = (repository: { owner: string; name: string }) =>
  new Refusal(403, `Your GitHub account does not reach ${fullName(repository)}.`);

const fingerprint = (entries: Folder['entries']) =>
  entries.map(({ path, sha, mode }) => `${mode} ${sha} ${path}`).join('\n');

async function publishFolder(
  store: Stores,
  visit: SourceVisit,
  { source, repository, head, entries }: Folder,
  skill: CurrentSkill,
) {
  const files = folderFiles(skill, source.path);
  const kept = new Set(Object.keys(files).map((path) => `${source.path}/${path}`));
  const commit = await repository.commit({
    branch: source.branch,
    parent: head,
    message: `Update the skill ${skill.name} to version ${skill.version}`,
    author: visit.user,
    files: Object.entries(files).map(([path, content]) => ({
      path: `${source.path}/${path}`,
      content,
    })),
    removed: entries.map(({ path }) => path).filter((path) => !kept.has(path)),
  });
  await follow(store, visit, skill, { ...source, head: commit });
}

async function importFolder(
  store: Stores,
  visit: SourceVisit,
  { source, repository, head, entries }: Folder,
  skill: CurrentSkill,
) {
  const content = { ...skill, ...(await readFolder(repository, source.path, entries)) };
  const use = await siteSkill(store.database, { siteId: skill.site_id ?? '', skillId: skill.id });
  const change = newVersion({
    skill,
    content,
    changeNote: `GitHub commit ${head?.slice(0, 12)}`,
    userId: null,
    following: use ? [use] : [],
  });
  const synced = { ...source, head: head ?? null, synced_version: skill.version + 1 };
  await changeSkills(store, authorOf(authorIn(visit), `Take ${skill.name} from GitHub`), {
    packages: change.packages,
    async write(open) {
      await change.write(open);
      await saveSource(open, synced);
    },
  });
}

/** Keeps the folder's text among the versions, behind the one that goes on. */
async function withTheirsEarlier(
  store: Stores,
  visit: SourceVisit,
  { source, repository, head, entries }: Folder,
  skill: CurrentSkill,
): Promise<CurrentSkill> {
  const commit = `GitHub commit ${head?.slice(0, 12)}`;
  const theirs = newVersion({
    skill,
    content: { ...skill, ...(await readFolder(repository, source.path, entries)) },
    changeNote: commit,
    userId: null,
  });
  const next = { ...skill, version: skill.version + 1 };
  const ours = newVersion({
    skill: next,
    content: skill,
    changeNote: `Kept in place of ${commit}`,
    userId: null,
  });
  await changeSkills(store, authorOf(authorIn(visit), `Keep ${skill.name} as in Trellane`), {
    packages: [...theirs.packages, ...ours.packages],
    async write(open) {
      await theirs.write(open);
      await ours.write(open);
    },
  });
  return { ...next, version: next.version + 1 };
}

/** The website uses what was last synced. */
async function follow(store: Stores, visit: SourceVisit, skill: CurrentSkill, source: Source) {
  const { id: skillId, version } = skill;
  const known = await siteSkill(store.database, { siteId: skill.site_id ?? '', skillId });
  const use = known &&
    known.skill_version !== version && {
      ...known,
      skill_version: version,
      revision: known.revision + 1,
      last_save: null,
    };
  await changeSkills(store, authorOf(authorIn(visit), `Use ${skill.name} as on GitHub`), {
    packages: use ? [{ skillId, version, content: skill, use }] : [],
    async write(open) {
      if (use) await replaceUse(open, use);
      await saveSource(open, { ...source, synced_version: version });
    },
  });
}

const authorIn = ({ workspaceId, user }: SourceVisit) => ({ workspaceId, userId: user.id });

/** Takes the place of the source with that revision; 0 is one that was not there. */
async function saveSource(open: Database, source: Source) {
  const { skill_id, revision, ...row } = source;
  const next = { ...row, revision: revision + 1, error: null, checked_at: new Date() };
  const saved = revision
    ? await open
        .updateTable('skill_sources')
        .set(next)
        .where('skill_id', '=', skill_id)
        .where('revision', '=', revision)
        .returning('revision')
        .executeTakeFirst()
    : await open
        .insertInto('skill_sources')
        .values({ skill_id, ...next })
        .onConflict((conflict) => conflict.doNothing())
        .returning('revision')
        .executeTakeFirst();
  if (!saved) throw changedElsewhere('skill');
}
