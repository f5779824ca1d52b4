import {
  type gitHubRequests,
  type handOverRequests,
  readableText,
  type websiteSourceRequests,
} from '../../shared/cloud/index.ts';
import {
  beginGitHubConnection,
  bindRepository,
  boundRepository,
  branchesOf,
  commitFiles,
  contentsOf,
  createGitHubRepository,
  filesAt,
  gitHubConnection,
  gitHubLogin,
  headOf,
  reachableRepositories,
  repositoryNamed,
  saveBranches,
  searchSource,
  suggestedRepository,
  websiteSource,
} from '../github/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace, signedIn } from '../rights/index.ts';
import {
  requestRepositoryAccess,
  verifyRepositoryAccess,
  waitingRequests,
} from '../team/handed-over.ts';

const MOST_FILES = 10_000;
const MOST_TEXT = 1024 * 1024;
/** What GitHub puts into a new repository by itself. */
const STARTERS = /^(readme(\.\w+)?|license(\.\w+)?|\.gitignore)$/i;

export const websiteSourceRoutes: Routes<typeof websiteSourceRequests> = {
  binding: inWorkspace('see', async ({ database, parts }) => {
    const bound = await boundRepository(database, parts.site);
    return {
      repository: bound ? `${bound.owner}/${bound.name}` : null,
      branch: bound?.branch ?? null,
    };
  }),

  bind: inWorkspace('edit', async ({ parts, user, body, ...store }) => {
    const { repository, match } = body;
    if (match) {
      const { suggestion } = await suggestedRepository(store.database, parts.site, user.id);
      if (suggestion?.repository.toLowerCase() !== repository.toLowerCase())
        throw new Refusal(
          409,
          `${repository} is not suggested for this website. Let the person choose.`,
        );
    }
    return { repository: await bindRepository(store, parts.site, user.id, repository) };
  }),

  tree: inWorkspace('see', async ({ parts, user, ...store }) => {
    const { repository, branch, folder } = await websiteSource(store, parts.site, user.id);
    const revision = await headOf(folder, branch);
    if (!revision) throw new Refusal(409, 'This repository holds no files yet.');
    const files = await filesAt(folder, revision);
    return {
      revision,
      repository,
      branch,
      files: files.slice(0, MOST_FILES).map(({ path, sha, size }) => ({ path, sha, size })),
      truncated: files.length > MOST_FILES,
    };
  }),

  file: inWorkspace('see', async ({ parts, user, body, ...store }) => {
    const { folder } = await websiteSource(store, parts.site, user.id);
    const found = (await filesAt(folder, body.revision).catch(() => [])).find(
      ({ path }) => path === body.path,
    );
    if (!found) throw notFound('file');
    if (found.size > MOST_TEXT) throw new Refusal(413, 'This file is too large to be shown here.');
    const [content] = await contentsOf(folder, [found.sha]);
    const text = content && readableText(content);
    if (text === undefined) throw new Refusal(400, 'This file is not a text.');
    return { path: found.path, revision: body.revision, content: text };
  }),

  search: inWorkspace('see', async ({ parts, user, body, ...store }) => {
    const { folder, branch } = await websiteSource(store, parts.site, user.id);
    return searchSource(folder, branch, body.query);
  }),

  suggestion: inWorkspace('see', async ({ database, parts, user }) =>
    suggestedRepository(database, parts.site, user.id),
  ),

  branches: inWorkspace('see', ({ database, parts }) => branchesOf(database, parts.site)),

  saveBranches: inWorkspace('edit', async ({ database, parts, body }) => {
    await saveBranches(database, parts.site, body);
    return {};
  }),

  create: inWorkspace('edit', async ({ parts, user, body, ...store }) => {
    const login = await gitHubLogin(store.database, user.id);
    const wanted = repositoryNamed(body.repository);
    if (wanted?.owner !== login.toLowerCase())
      throw new Refusal(400, `Name the new repository below your own account: ${login}/name.`);
    await createGitHubRepository(store, wanted);
    const repository = await bindRepository(store, parts.site, user.id, body.repository);
    return { bound: true, repository };
  }),

  seedState: inWorkspace('see', async ({ parts, user, ...store }) => {
    const { folder, branch } = await websiteSource(store, parts.site, user.id);
    return { revision: (await headOf(folder, branch)) ?? null };
  }),

  seed: inWorkspace('work', async ({ parts, user, body, ...store }) => {
    const source = await websiteSource(store, parts.site, user.id, 'write');
    const { folder, branch, repository } = source;
    const head = (await headOf(folder, branch)) ?? null;
    if (head !== body.revision)
      throw new Refusal(409, 'This repository has changed since it was looked at. Look again.');
    const present = head ? (await filesAt(folder, head)).map(({ path }) => path) : [];
    if (!present.every((path) => STARTERS.test(path)))
      throw new Refusal(409, 'This repository already holds source, which is never replaced.');
    const files = body.files.map(({ content, ...file }) => ({
      ...file,
      content: Buffer.from(content, 'base64'),
    }));
    const revision = await commitFiles(folder, {
      branch,
      parent: head ?? undefined,
      message: 'Start from the website’s theme',
      author: user,
      files,
    });
    const brought = new Set(files.map(({ path }) => path));
    return {
      repository,
      revision,
      files: files.length,
      replacedExisting: present.filter((path) => brought.has(path)),
    };
  }),
};

export const handOverRoutes: Routes<typeof handOverRequests> = {
  verify: inWorkspace('see', async ({ parts, user, ...store }) => {
    await verifyRepositoryAccess(store, parts.site, user.id);
    return {};
  }),

  request: inWorkspace('see', async ({ database, parts, user }) => {
    await requestRepositoryAccess(database, parts.site, user.id);
    return {};
  }),

  waiting: signedIn(async ({ database, origin, user }) => ({
    requests: await waitingRequests(database, origin, user.id),
  })),
};

export const gitHubRoutes: Routes<typeof gitHubRequests> = {
  repositories: inWorkspace('see', async ({ database, user }) => {
    const login = await gitHubLogin(database, user.id);
    const reachable = await reachableRepositories(database, login);
    return {
      repositories: reachable.map(({ owner, name }) => ({
        id: `${owner}/${name}`,
        name: `${owner}/${name}`,
        branch: 'main',
      })),
      login,
      installations: [],
    };
  }),

  connect: inWorkspace('see', async ({ database, origin, user }) => ({
    url: await beginGitHubConnection(database, origin, user.id),
  })),

  connection: inWorkspace('see', ({ database, user }) => gitHubConnection(database, user.id)),
};
