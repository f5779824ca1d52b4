/*
 * Reads versions, pages of history and single files from the Git folder of a local copy. An
 * earlier version takes the shape of the newest snapshot, so files are read the same way from
 * both. Commits are looked up in the log of the newest head, and paths are tested before they are
 * used.
 */
import fs from 'node:fs';
import type { RepositorySnapshot } from '../../../shared/cloud/index.ts';
import { gitLibrary, listCommit, readBlob } from '../context/index.ts';
import { isRepositoryPath } from './place.ts';

const PAGE = 50;
const LONGEST_HISTORY = 100_000;

const unknownVersion = () => new Error('This version is not in the local repository history.');

async function log(dir: string, head: string) {
  const git = await gitLibrary();
  return git.log({ fs, dir, ref: head, depth: LONGEST_HISTORY, cache: {} });
}

/** The version at an earlier commit, in the form of the newest one. */
export async function versionAt(
  dir: string,
  newest: RepositorySnapshot,
  commit: string | undefined,
): Promise<RepositorySnapshot> {
  if (!commit || commit === newest.head) return newest;
  // Searching the log from the newest head refuses a commit that lies in the folder but is not
  // part of that history.
  const found = newest.head && (await log(dir, newest.head)).find(({ oid }) => oid === commit);
  if (!found) throw unknownVersion();
  const { files } = await listCommit(dir, commit);
  // The same object id means the same content and so the same length. Blobs that the newest
  // version also has need not be read again.
  const sizes = new Map(newest.files.map(({ oid, bytes }) => [oid, bytes]));
  const rows = [];
  for (const [path, file] of files) {
    if (!isRepositoryPath(path)) throw new Error('Unsafe repository path.');
    // An empty file has the known size 0, which ?? keeps.
    const bytes = sizes.get(file.oid) ?? (await readBlob(dir, file.oid)).length;
    rows.push({ path, ...file, bytes });
  }
  return { ...newest, head: commit, tree: found.commit.tree, files: rows };
}

/** A page of commits; `before` is its first one. */
export async function historyOf(
  dir: string,
  { head }: RepositorySnapshot,
  before: string | undefined,
) {
  if (!head) return [];
  const commits = await log(dir, head);
  // With 120 commits, the first page holds 1 to 50. If the id of the 51st is then given, the page
  // starts with that commit and ends with the 100th.
  const start = before ? commits.findIndex(({ oid }) => oid === before) : 0;
  if (start < 0) throw unknownVersion();
  return commits.slice(start, start + PAGE).map(({ oid, commit }) => ({
    oid,
    parent: commit.parent[0] ?? null,
    message: commit.message,
    actor_id: commit.author.name,
    created_at: new Date(commit.author.timestamp * 1000).toISOString(),
  }));
}

export async function fileOf(dir: string, version: RepositorySnapshot, path: string | undefined) {
  if (!path || !isRepositoryPath(path)) throw new Error('Invalid repository file path.');
  const row = version.files.find((file) => file.path === path);
  if (!row) throw new Error('This file is not in the selected local version.');
  // Base64 carries binary files unchanged through an answer made of text.
  const data = Buffer.from(await readBlob(dir, row.oid)).toString('base64');
  return { ...row, commit: version.head, data };
}
