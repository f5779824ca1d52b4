import type {
  CloudRequest,
  ContextSaveRequest,
  RepositoryParts,
  websiteRepositoryRequests,
  workspaceRepositoryRequests,
} from '../../shared/cloud/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Answering, Route, Routes } from '../http/route.ts';
import {
  gitFolderOf,
  openedGitFolder,
  openRepository,
  type RepositoryPlace,
  type RepositoryStore,
  saveFiles,
} from '../repositories/index.ts';
import { type Access, inWorkspace, type Right } from '../rights/index.ts';
import { saveSkillFiles } from '../skills/index.ts';

const PAGE = 50;
/** Objects together larger than this are asked for in smaller groups. */
const MOST_ANSWER_CHARACTERS = 14_000_000;

type Admit = <Row extends CloudRequest>(
  right: Right,
  answer: Answering<Row, { user: { id: string }; access: Access }>,
) => Route<Row>;

/** A person who sees only some websites of a workspace has no part in its shared notes and library. */
const ofWorkspace: Admit = (right, answer) =>
  inWorkspace(right, async (request) => {
    if (request.access.shared) throw notFound('repository');
    return answer(request);
  });

const placeOf = ({ org, site, kind }: RepositoryParts): RepositoryPlace => ({
  workspaceId: org,
  siteId: site ?? null,
  kind: kind as RepositoryPlace['kind'],
});

export const workspaceRepositoryRoutes: Routes<typeof workspaceRepositoryRequests> = {
  snapshot: ofWorkspace('see', (request) => snapshot(request, request.parts, request.query)),
  file: ofWorkspace('see', (request) => file(request, request.parts, request.query)),
  history: ofWorkspace('see', (request) => history(request, request.parts, request.query)),
  objects: ofWorkspace('see', (request) => objects(request, request.parts, request.body)),
  save: ofWorkspace('edit', async (request) => {
    const { parts, body, user } = request;
    return saveContextFiles(request, parts, body, user);
  }),
};

export const websiteRepositoryRoutes: Routes<typeof websiteRepositoryRequests> = {
  snapshot: inWorkspace('see', (request) => snapshot(request, request.parts, request.query)),
  file: inWorkspace('see', (request) => file(request, request.parts, request.query)),
  history: inWorkspace('see', (request) => history(request, request.parts, request.query)),
  objects: inWorkspace('see', (request) => objects(request, request.parts, request.body)),
  save: inWorkspace('write', async (request) => {
    const { parts, access } = request;
    if (parts.kind === 'skills' && !access.edits)
      throw new Refusal(403, 'Your role in this workspace does not allow changes to skills.');
    return saveContextFiles(request, parts, request.body, request.user);
  }),
};

async function snapshot(
  store: RepositoryStore,
  parts: RepositoryParts,
  { commit }: { commit?: string },
) {
  const repository = await openRepository(store, placeOf(parts));
  const { id: repositoryId, head, tree, files } = repository;
  if (!commit || commit === head) return { repositoryId, head, tree, files };
  const git = gitFolderOf(store, repository);
  const older = await git.commit(commit);
  if (!older) throw notFound('version');
  return { repositoryId, head: commit, tree: older.tree, files: await git.files(older.tree) };
}

async function file(
  store: RepositoryStore,
  parts: RepositoryParts,
  { path, commit }: { path: string; commit?: string },
) {
  const repository = await openRepository(store, placeOf(parts));
  const git = gitFolderOf(store, repository);
  const version = commit ?? repository.head;
  const tree = version && (await git.commit(version))?.tree;
  const found = tree && (await git.file(tree, path));
  const data = found && (await git.body(found.oid));
  if (!data) throw notFound('file');
  return { ...found, commit: version, data: data.toString('base64') };
}

async function history(
  store: RepositoryStore,
  parts: RepositoryParts,
  { before }: { before?: string },
) {
  const repository = await openRepository(store, placeOf(parts));
  const git = gitFolderOf(store, repository);
  const commits = [];
  for (let oid = before ?? repository.head; oid && commits.length < PAGE; ) {
    const commit = await git.commit(oid);
    if (!commit) throw notFound('version');
    const { parent, message, actorId, createdAt } = commit;
    commits.push({ oid, parent, message, actor_id: actorId, created_at: createdAt });
    oid = parent;
  }
  return commits;
}

async function objects(store: RepositoryStore, parts: RepositoryParts, body: { oids: string[] }) {
  const git = await openedGitFolder(store, placeOf(parts));
  const answer = [];
  let characters = 0;
  for (const oid of new Set(body.oids)) {
    const stored = await git.stored(oid);
    if (!stored) throw notFound('version');
    const data = stored.toString('base64');
    characters += data.length;
    if (answer.length && characters > MOST_ANSWER_CHARACTERS)
      throw new Refusal(413, 'Ask for fewer repository objects at a time.');
    answer.push({ oid, data });
  }
  return answer;
}

export async function saveContextFiles(
  store: RepositoryStore,
  parts: RepositoryParts,
  body: ContextSaveRequest,
  user: { id: string },
) {
  if (parts.kind === 'skills') {
    const place = { workspaceId: parts.org, siteId: parts.site ?? null, userId: user.id };
    return { head: await saveSkillFiles(store, place, body) };
  }
  const repository = await openRepository(store, placeOf(parts));
  const { expectedHead, operationId, message } = body;
  const files = body.files.map(({ data, ...rest }) => ({
    ...rest,
    data: Buffer.from(data, 'base64'),
  }));
  const head = await saveFiles(store, repository, {
    actorId: user.id,
    expectedHead,
    operationId,
    message,
    files,
  });
  return { head };
}
