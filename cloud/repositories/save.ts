import { join } from 'node:path';
import {
  MOST_FILES,
  MOST_OBJECTS,
  REPOSITORY_FULL,
  type RepositoryFile,
} from '../../shared/cloud/index.ts';
import { createTakenNames, fitsDisks, safeName } from '../../shared/git/index.ts';
import { forgetDropped, rememberDocument } from '../connectors/index.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import { requestTaken } from '../http/answered-once.ts';
import { Refusal } from '../http/refusal.ts';
import { type Document, type DocumentPlan, planDocuments } from './documents.ts';
import { GitFolder } from './git-folder.ts';

export interface FileWrite {
  path: string;
  data: Uint8Array;
  executable: boolean;
  id?: string;
  revision?: number;
  title?: string;
  /** Which id a document gets that is new. */
  newId?: string;
}

export interface Save {
  actorId: string;
  expectedHead: string | null;
  /** The same save sent twice is made once. */
  operationId: string;
  message: string;
  files: readonly FileWrite[];
  /** Paths that go away with it. */
  removed?: readonly string[];
  templateVersion?: string;
  /** The files are the website template's, which nobody has filled yet. */
  fromTemplate?: boolean;
}

/** A save whose files are written, where they harm nobody. It counts once it was made part of a transaction. */
export interface PreparedSave {
  head: string;
  complete(open: Database): Promise<void>;
  /** For people who look at the folder with Git; after the transaction. */
  show(): Promise<void>;
}

export type Repository = Row<'repositories'>;
export interface RepositoryStore {
  database: Database;
  gitFolder: string;
}

/** What is said of it where a person has saved a document. */
export const savedByHand = (path: string, isNew: boolean) => `${isNew ? 'Add' : 'Edit'} ${path}`;

/** Who has made what the service does by itself. */
export const SERVICE = 'trellane';

const TOO_LONG =
  'This name is too long. Files and folders take at most 200 characters each, and 500 together.';

/** Its folder was not restored with the rest of the service. */
const LOST =
  'The history of this repository is missing in Trellane’s storage. Ask whoever runs the service to restore it.';

export const gitFolderOf = ({ gitFolder }: RepositoryStore, { id }: Pick<Repository, 'id'>) =>
  new GitFolder(join(gitFolder, `${id}.git`));

export class SavedElsewhere extends Refusal {
  constructor() {
    const sentence = 'Somebody saved to this repository first. Reload it and try again.';
    super(409, sentence, 'revision_conflict');
  }
}

/** Makes one commit of all files, or none, whatever ends the service meanwhile. */
export async function saveFiles(
  store: RepositoryStore,
  repository: Repository,
  save: Save,
): Promise<string> {
  const earlier = await earlierSave(store, repository, save.operationId);
  if (earlier) return earlier;
  const prepared = await prepareSave(store, repository, save);
  await transaction(store.database, prepared.complete);
  await prepared.show();
  return prepared.head;
}

/** The commit that the same save has made before. */
export const earlierSave = async (
  { database }: RepositoryStore,
  { id }: Repository,
  operationId: string,
): Promise<string | undefined> =>
  (
    await database
      .selectFrom('repository_saves')
      .select('head')
      .where('repository_id', '=', id)
      .where('operation_id', '=', operationId)
      .executeTakeFirst()
  )?.head;

/**
 * Brings the objects of a save to the disk, where they harm nobody. The newest commit and the documents change together
 * in the database, by `complete`.
 */
export async function prepareSave(
  store: RepositoryStore,
  repository: Repository,
  save: Save,
): Promise<PreparedSave> {
  if (repository.head !== save.expectedHead) throw new SavedElsewhere();
  const git = gitFolderOf(store, repository);
  if (!git.isThere) throw new Refusal(409, LOST);
  const plan = await documentPlan(store.database, repository, save);
  const left = [...plan.left, ...(save.removed ?? [])];
  const files = await writtenFiles(git, repository.files, left, save.files);
  const changed = foldersOf([...left, ...save.files.map(({ path }) => path)]);
  const tree = await git.addTree(files, changed);
  const objects = await objectsWith(git, repository, save.files.length + changed.size + 1);
  const commit = await git.addCommit({
    tree,
    parent: repository.head,
    message: [save.message, ...plan.titles].join('\n'),
    actorId: save.actorId,
    createdAt: new Date(),
  });
  await git.settle();

  async function complete(open: Database) {
    const moved = await open
      .updateTable('repositories')
      .set({
        head: commit,
        tree,
        files: JSON.stringify(files),
        objects,
        ...(save.templateVersion && { template_version: save.templateVersion }),
      })
      .where('id', '=', repository.id)
      .where('head', 'is not distinct from', save.expectedHead)
      .returning('id')
      .executeTakeFirst();
    if (!moved) throw new SavedElsewhere();
    await open
      .insertInto('repository_saves')
      .values({
        repository_id: repository.id,
        operation_id: save.operationId,
        head: commit,
      })
      .execute();
    await saveDocuments(open, plan.changed);
    if (repository.site_id && repository.kind === 'context')
      await open
        .updateTable('websites')
        .set({ study_revision: commit })
        .where('id', '=', repository.site_id)
        .where('study_revision', 'is not', null)
        .execute();
  }
  return { head: commit, complete, show: () => git.pointTo(commit) };
}

/** The folders that lead to files, each with a slash at its end; the root has no name. */
function foldersOf(paths: readonly string[]): Set<string> {
  const folders = new Set(['']);
  for (const path of paths)
    for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', end + 1))
      folders.add(path.slice(0, end + 1));
  return folders;
}

/**
 * How many objects a history has at most after a save that brings so many. Listing all of them takes the longer the
 * more there are, so that is left to those that may be full.
 */
async function objectsWith(git: GitFolder, { objects }: Repository, added: number) {
  if (objects !== null && objects + added <= MOST_OBJECTS) return objects + added;
  // The commit is still to come.
  const counted = (await git.objectCount()) + 1;
  if (counted > MOST_OBJECTS)
    throw new Refusal(413, 'The history of this repository is full.', REPOSITORY_FULL);
  return counted;
}

async function documentPlan(
  database: Database,
  { site_id, kind }: Repository,
  { files, fromTemplate = false }: Save,
): Promise<DocumentPlan> {
  if (!site_id || kind !== 'context') return { changed: [], left: [], titles: [] };
  const rows = await database
    .selectFrom('documents')
    .selectAll()
    .where('site_id', '=', site_id)
    .execute();
  const documents = rows.map(({ position: _, ...document }) => document);
  return planDocuments(site_id, documents, files, fromTemplate);
}

async function saveDocuments(open: Database, documents: readonly Document[]) {
  for (const { aliases, ...document } of documents) {
    const { id, site_id: _site, ...changes } = { ...document, aliases: JSON.stringify(aliases) };
    const saved = await open
      .insertInto('documents')
      .values({ id, site_id: document.site_id, ...changes })
      .onConflict((conflict) =>
        conflict
          .column('id')
          .doUpdateSet(changes)
          .where('documents.site_id', '=', document.site_id),
      )
      .returning('id')
      .executeTakeFirst();
    if (!saved) throw requestTaken();
  }
  for (const { site_id, content } of documents) await rememberDocument(open, site_id, content);
  const [first] = documents;
  if (first) await forgetDropped(open, first.site_id);
}

async function writtenFiles(
  git: GitFolder,
  present: readonly RepositoryFile[],
  left: readonly string[],
  writes: readonly FileWrite[],
): Promise<RepositoryFile[]> {
  const files = new Map(present.map((file) => [file.path, file]));
  for (const path of left) files.delete(path);
  for (const { path } of writes) {
    if (!path.split('/').every(safeName))
      throw new Refusal(
        400,
        `The file name ${path} can’t be used in a repository. Use letters from a to z, digits, spaces, “.”, “_” and “-”.`,
      );
    if (!files.has(path) && !fitsDisks(path)) throw new Refusal(400, TOO_LONG);
  }
  const oids = await Promise.all(writes.map(({ data }) => git.add('blob', data)));
  for (const [index, { path, data, executable }] of writes.entries())
    files.set(path, { path, oid: oids[index] ?? '', executable, bytes: data.length });
  if (files.size > MOST_FILES)
    throw new Refusal(413, 'This repository has too many files.', REPOSITORY_FULL);
  const take = createTakenNames();
  for (const path of files.keys())
    if (!take(path))
      throw new Refusal(409, `The file name ${path} is taken by another file or folder.`);
  return [...files.values()].sort((one, other) => (one.path < other.path ? -1 : 1));
}
