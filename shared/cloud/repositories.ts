import { z } from 'zod';
import { filled, id, type PathPartsOf, request, time } from './request.ts';

/** Id of a Git object. */
export const objectId = z.string().regex(/^[0-9a-f]{40}$/);

const repositoryFile = z.object({
  path: z.string(),
  oid: objectId,
  executable: z.boolean(),
  bytes: z.int().nonnegative(),
});
export type RepositoryFile = z.infer<typeof repositoryFile>;

export const MOST_FILES = 10_000;
/** In a repository's whole history: a longer one reaches no computer. */
export const MOST_OBJECTS = 100_000;

/** What a cloud-held repository holds at one commit, by default its newest. */
export const repositorySnapshot = z.object({
  repositoryId: z.uuid().nullable(),
  head: objectId.nullable(),
  tree: objectId.nullable(),
  files: z.array(repositoryFile).max(MOST_FILES),
});
export type RepositorySnapshot = z.infer<typeof repositorySnapshot>;

const repositoryFileContent = repositoryFile.extend({
  /** The commit that it was read at. */
  commit: objectId,
  data: z.string(),
});

const repositoryCommit = z.object({
  oid: objectId,
  parent: objectId.nullable(),
  message: z.string(),
  actor_id: z.string(),
  created_at: time,
});

export const MAX_OBJECTS_PER_REQUEST = 50;
export const objectsRequest = z.strictObject({
  oids: z.array(objectId).min(1).max(MAX_OBJECTS_PER_REQUEST),
});

/** Objects in their stored, uncompressed form, as Base64. */
export const transferredObjects = z.array(
  z.object({ oid: objectId, data: z.string().max(11_000_000) }),
);

/** The code of a refusal of everything that is new. */
export const REPOSITORY_FULL = 'repository_full';
export const MAX_FILES_PER_SAVE = 100;
export const MAX_FILE_BYTES = 8_000_000;
const MAX_SAVE_BYTES = 16 * 1024 * 1024;

/** What the app says of each save of an agent's edits. */
export const SAVED_FROM_CONVERSATION = 'Save context from conversation';

const contextSaveRequest = z.strictObject({
  expectedHead: objectId.nullable(),
  operationId: id,
  message: z.string().max(500),
  studyReceipt: z.strictObject({ receipt: id, runId: id }).optional(),
  files: z
    .array(
      z.strictObject({
        path: z.string().min(1).max(1024),
        executable: z.boolean(),
        /** The context document that the file is, with the revision that was read. */
        id: id.optional(),
        revision: z.int32().nonnegative().optional(),
        title: z.string().optional(),
        data: z.base64().max(Math.ceil(MAX_FILE_BYTES / 3) * 4),
      }),
    )
    .min(1)
    .max(MAX_FILES_PER_SAVE),
});
export type ContextSaveRequest = z.infer<typeof contextSaveRequest>;

export const savedHead = z.object({ head: objectId });

const commit = objectId.optional();
const path = z.string().min(1).max(1024);

export const workspaceRepositoryRequests = {
  snapshot: request('GET', '/api/workspaces/{org}/repositories/{kind}', {
    query: z.object({ commit }),
    answer: repositorySnapshot,
  }),
  file: request('GET', '/api/workspaces/{org}/repositories/{kind}/file', {
    query: z.object({ path, commit }),
    answer: repositoryFileContent,
  }),
  history: request('GET', '/api/workspaces/{org}/repositories/{kind}/history', {
    query: z.object({ before: objectId.optional() }),
    answer: z.array(repositoryCommit),
  }),
  objects: request('POST', '/api/workspaces/{org}/repositories/{kind}/objects', {
    body: objectsRequest,
    answer: transferredObjects,
  }),
  save: request('POST', '/api/workspaces/{org}/repositories/{kind}/files', {
    body: contextSaveRequest,
    answer: savedHead,
    maxBytes: MAX_SAVE_BYTES,
  }),
};

const { snapshot, file, history, objects, save } = workspaceRepositoryRequests;

/** The same for the repository at an address, which may still have variable parts. */
export const repositoryRequestsAt = <const Address extends string>(address: Address) => ({
  snapshot: { ...snapshot, path: address },
  file: { ...file, path: `${address}/file` as const },
  history: { ...history, path: `${address}/history` as const },
  objects: { ...objects, path: `${address}/objects` as const },
  save: { ...save, path: `${address}/files` as const },
});

/** A website's own repositories. */
export const websiteRepositoryRequests = repositoryRequestsAt(
  '/api/workspaces/{org}/sites/{site}/repositories/{kind}',
);

export type RepositoryParts = PathPartsOf<typeof snapshot> & { site?: string };

/** Where a website's repository is reached, or the workspace's own. */
export const repositoryAddress = ({ site, ...parts }: RepositoryParts): string =>
  site
    ? filled(websiteRepositoryRequests.snapshot, { ...parts, site, query: {} }).path
    : filled(snapshot, { ...parts, query: {} }).path;
