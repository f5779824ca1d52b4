import { randomUUID } from 'node:crypto';
import { bundle, type RuntimeFile, type WebsiteTemplate } from '../../content/index.ts';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import {
  type FileWrite,
  gitFolderOf,
  type Repository,
  type RepositoryStore,
  SERVICE,
  saveFiles,
} from './save.ts';

export interface RepositoryPlace {
  workspaceId: string;
  siteId: string | null;
  kind: 'context' | 'skills';
}

const at = ({ database }: RepositoryStore, { workspaceId, siteId, kind }: RepositoryPlace) =>
  database
    .selectFrom('repositories')
    .where('workspace_id', '=', workspaceId)
    .where('site_id', 'is not distinct from', siteId)
    .where('kind', '=', kind);

const find = (store: RepositoryStore, place: RepositoryPlace) =>
  at(store, place).selectAll().executeTakeFirst();

/** The objects of a repository that somebody has opened before. A download asks for them hundreds of times. */
export async function openedGitFolder(store: RepositoryStore, place: RepositoryPlace) {
  const repository = await at(store, place).select('id').executeTakeFirst();
  if (!repository) throw notFound('repository');
  return gitFolderOf(store, repository);
}

/** The repository of a website or workspace. It is made when it is first asked for, a website's with its template. */
export async function openRepository(
  store: RepositoryStore,
  place: RepositoryPlace,
): Promise<Repository> {
  const known = await find(store, place);
  if (known && (known.head || !place.siteId)) return known;
  return beginRepository(store, place, known).catch(async (error) => {
    // Somebody has removed it meanwhile.
    if (!(await isThere(store, place))) throw notFound(place.siteId ? 'website' : 'workspace');
    throw error;
  });
}

const isThere = ({ database }: RepositoryStore, { workspaceId, siteId }: RepositoryPlace) =>
  database
    .selectFrom(siteId ? 'websites' : 'workspaces')
    .select('id')
    .where('id', '=', siteId ?? workspaceId)
    .executeTakeFirst();

async function beginRepository(
  store: RepositoryStore,
  place: RepositoryPlace,
  known: Repository | undefined,
): Promise<Repository> {
  const repository = known ?? (await makeRepository(store, place));
  if (!place.siteId) return repository;
  // Two first readers both save the template; the slower one is told that somebody was first.
  const files = await templateFiles(store, place.siteId, place.kind);
  await saveFiles(store, repository, {
    actorId: SERVICE,
    expectedHead: null,
    operationId: randomUUID(),
    message: 'Start from the website template',
    files,
    templateVersion: bundle.template.version,
    fromTemplate: true,
  }).catch(async (error) => {
    if (!(await find(store, place))?.head) throw error;
  });
  return (await find(store, place)) ?? repository;
}

async function makeRepository(store: RepositoryStore, place: RepositoryPlace): Promise<Repository> {
  const id = randomUUID();
  await gitFolderOf(store, { id }).prepare();
  await store.database
    .insertInto('repositories')
    .values({ id, workspace_id: place.workspaceId, site_id: place.siteId, kind: place.kind })
    .onConflict((conflict) => conflict.doNothing())
    .execute();
  const repository = await find(store, place);
  if (!repository) throw notFound('repository');
  return repository;
}

/** Keeps what websites begin with by this version, for the day on which a later one is compared with it. */
export const rememberTemplate = (
  database: Database,
  { version, files }: Pick<WebsiteTemplate, 'version' | 'files'> = bundle.template,
) =>
  database
    .insertInto('website_templates')
    .values({ version, files: JSON.stringify(files.map(({ path, text }) => ({ path, text }))) })
    .onConflict((conflict) => conflict.doNothing())
    .execute();

/** The template's files for one repository, by the paths that they have there. */
export function templateTexts(
  kind: RepositoryPlace['kind'],
  website: { name: string; url: string },
  files: readonly Pick<RuntimeFile, 'path' | 'text'>[] = bundle.template.files,
): { path: string; content: string }[] {
  const prefix = `.trellane/${kind}/`;
  const values: Record<string, string> = { '{{name}}': website.name, '{{url}}': website.url };
  return files
    .filter(({ path }) => path.startsWith(prefix))
    .map(({ path, text }) => ({
      path: path.slice(prefix.length),
      content: text.replace(/\{\{(?:name|url)\}\}/g, (placeholder) => values[placeholder] ?? ''),
    }));
}

async function templateFiles(
  { database }: RepositoryStore,
  siteId: string,
  kind: RepositoryPlace['kind'],
): Promise<FileWrite[]> {
  const website = await database
    .selectFrom('websites')
    .select(['name', 'url'])
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  return templateTexts(kind, website).map(({ path, content }) => ({
    path,
    data: Buffer.from(content),
    executable: false,
    title: headingOf(content),
  }));
}

const headingOf = (content: string) => /^# (.+)$/m.exec(content)?.[1];
