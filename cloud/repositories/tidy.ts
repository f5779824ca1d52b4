import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { gitFolderOf, type RepositoryStore } from './save.ts';

const DAY = 24 * 60 * 60_000;

/**
 * Brings the Git folders in line with the database, which a service that was killed may not have done any more:
 * removes those of repositories that are gone with their website or workspace, and names the newest commit in the others.
 * Says which ones are missing, as after the restore of an incomplete copy. Without any of them the storage is not there.
 */
export async function tidyGitFolders(store: RepositoryStore) {
  const { database, gitFolder } = store;
  const names = await readdir(gitFolder).catch(() => []);
  const rows = await database
    .selectFrom('repositories')
    .innerJoin('workspaces', 'workspaces.id', 'workspace_id')
    .leftJoin('websites', 'websites.id', 'site_id')
    .select(['repositories.id', 'head', 'repositories.kind'])
    .select(['workspaces.name as workspace', 'websites.name as website'])
    .execute();
  const known = new Set(rows.map(({ id }) => `${id}.git`));
  for (const name of names) {
    if (!name.endsWith('.git') || known.has(name)) continue;
    const folder = join(gitFolder, name);
    // Another instance may just be making it, and its row comes last.
    const state = await stat(folder).catch(() => undefined);
    if (state && Date.now() - state.mtimeMs > DAY)
      await rm(folder, { recursive: true, force: true });
  }
  const missing: string[] = [];
  for (const { id, head, kind, workspace, website } of rows) {
    const git = gitFolderOf(store, { id });
    if (!head) continue;
    if (await git.stored(head)) await git.pointTo(head);
    else missing.push(`the ${kind} of ${website ?? `the workspace ${workspace}`} (${id}.git)`);
  }
  if (!missing.length) return;
  if (missing.length === rows.filter(({ head }) => head).length)
    throw new Error(
      `None of the repositories that the database names lies in ${gitFolder}. Restore this folder or connect its storage, then start the service again.`,
    );
  console.error(`Missing in ${gitFolder}, restore it from a backup: ${missing.join(', ')}`);
}
