import { readableText } from '../../../shared/cloud/index.ts';
import { isOrdinary, type Repository, type StoredFile } from '../../github/index.ts';
import type { Task } from '../task/tasks.ts';

export type Artifact = NonNullable<NonNullable<Task['delivery']>['artifact']>;

/** Some files of a commit, as they go to the website. What the commit lacks is to be removed there. */
export async function artifactAt(
  { name, repository }: { name: string; repository: Repository },
  revision: string,
  paths: ReadonlySet<string>,
): Promise<Artifact> {
  const entries = (await repository.entriesAt(revision)).filter(({ path }) => paths.has(path));
  const files = await textsOf(repository, entries.filter(isOrdinary));
  const held = new Set(entries.map(({ path }) => path));
  const removed = [...paths].filter((path) => !held.has(path));
  return { repository: name, revision, files, ...(removed.length > 0 && { removed }) };
}

export async function textsOf(repository: Repository, files: readonly StoredFile[]) {
  const contents = await repository.contentsOf(files);
  return files.flatMap(({ path }, index) => {
    const content = readableText(contents[index] ?? Buffer.alloc(0));
    return content === undefined ? [] : [{ path, content }];
  });
}

/** All files that an Action brings to its website, or takes from there. */
export const pathsOf = (
  delivery: { artifact?: Artifact | undefined } | null | undefined,
): string[] => {
  const { files = [], removed = [] } = delivery?.artifact ?? {};
  return [...files.map(({ path }) => path), ...removed];
};

/** The artifact with newer files in the place of its own, and besides them. */
export function withFiles(artifact: Artifact, newer: Artifact): Artifact {
  const others = pathsOf({ artifact: newer });
  const files = artifact.files.filter(({ path }) => !others.includes(path));
  const removed = artifact.removed?.filter((path) => !others.includes(path)) ?? [];
  const gone = [...removed, ...(newer.removed ?? [])];
  const { removed: _, ...same } = artifact;
  return { ...same, files: [...files, ...newer.files], ...(gone.length > 0 && { removed: gone }) };
}
