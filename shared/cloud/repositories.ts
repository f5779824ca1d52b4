import { z } from 'zod';

/** Id of a Git object, in hexadecimal digits. */
export const gitId = z.string().regex(/^[0-9a-f]{40}$/);

/** What a cloud-held repository holds at its newest commit. */
export const repositorySnapshot = z.object({
  repositoryId: z.uuid().nullable(),
  head: gitId.nullable(),
  tree: gitId.nullable(),
  files: z
    .array(
      z.object({
        path: z.string(),
        oid: gitId,
        executable: z.boolean(),
        bytes: z.int().nonnegative(),
      }),
    )
    .max(10_000),
});
export type RepositorySnapshot = z.infer<typeof repositorySnapshot>;

export const MAX_OBJECTS_PER_REQUEST = 50;
export const objectsRequest = z.strictObject({
  oids: z.array(gitId).min(1).max(MAX_OBJECTS_PER_REQUEST),
});

/** Objects in their stored, uncompressed form, as Base64. */
export const transferredObjects = z.array(
  z.object({ oid: gitId, data: z.string().max(11_000_000) }),
);

export const MAX_FILES_PER_SAVE = 100;
export const contextSaveRequest = z.strictObject({
  expectedHead: gitId.nullable(),
  operationId: z.uuid(),
  message: z.string().max(500),
  studyReceipt: z.strictObject({ receipt: z.uuid(), runId: z.uuid() }).optional(),
  files: z
    .array(
      z.strictObject({
        path: z.string(),
        executable: z.boolean(),
        id: z.uuid().optional(),
        revision: z.int().nonnegative().optional(),
        title: z.string().optional(),
        data: z.base64(),
      }),
    )
    .min(1)
    .max(MAX_FILES_PER_SAVE),
});
export type ContextSaveRequest = z.infer<typeof contextSaveRequest>;

export const savedHead = z.object({ head: gitId });
