import { z } from 'zod';
import { assertImages, objectId } from '../../../shared/cloud/index.ts';
import { imageName, relativeFile } from '../../../shared/file-names.ts';
import { cloudPath, REPOSITORY_TRANSFER_PATHS } from '../path/index.ts';
import type { WindowRequest } from './admission.ts';

const MiB = 1024 * 1024;

const chatMessageUpload = z.strictObject({
  id: z.uuid(),
  role: z.literal('user'),
  content: z.string().max(4 * MiB),
  images: z
    .array(
      z.strictObject({
        id: z.uuid(),
        name: imageName,
        // 4 MiB in Base64, and what stands before it
        dataUrl: z.string().max(5_592_438),
        svgSource: z.string().max(MiB).optional(),
      }),
    )
    .max(20),
  provider: z.null(),
  status: z.literal('complete'),
  model: z.null().optional(),
});

const repositoryFileWrite = z.strictObject({
  expectedHead: objectId.nullable(),
  operationId: z.uuid(),
  message: z.string().max(500),
  files: z
    .array(
      z.strictObject({
        path: relativeFile,
        data: z
          .string()
          .max(10_666_668)
          .regex(/^[A-Za-z0-9+/]*={0,2}$/),
        executable: z.boolean(),
      }),
    )
    .min(1)
    .max(100),
});

const chatMessages = cloudPath('/api/workspaces/{id}/chats/{id}/messages');
const repositoryFiles = cloudPath(
  ...REPOSITORY_TRANSFER_PATHS.map((repository) => `${repository}/files`),
);

const longTexts = cloudPath(
  '/api/workspaces/{id}/sites/{id}/documents',
  '/api/workspaces/{id}/workflow/skills',
  '/api/workspaces/{id}/workflow/skills/{id}',
);

export const isChatMessageUpload = (path: string, method: string) =>
  method === 'POST' && chatMessages(path) !== undefined;

/** Whether a request is small enough. Only messages with images, documents, skills and repository files may be large. */
export function cloudRequestFits({ path, method, body }: WindowRequest): boolean {
  if (path === '/api/support') return method === 'POST' && bytes(body) <= 9 * MiB;
  const characters = JSON.stringify({ path, method, body }).length;
  if (characters <= 130_000) return true;
  if (isChatMessageUpload(path, method)) return isUpload(body);
  if (characters > 14_000_000) return false;
  if (longTexts(path)) return true;
  return (
    method === 'POST' &&
    repositoryFiles(path) !== undefined &&
    repositoryFileWrite.safeParse(body).success
  );
}

function isUpload(body: unknown): boolean {
  const upload = chatMessageUpload.safeParse(body);
  if (!upload.success || bytes(body) > 20 * MiB) return false;
  try {
    assertImages(upload.data.images);
    return true;
  } catch {
    return false;
  }
}

const bytes = (body: unknown) => Buffer.byteLength(JSON.stringify(body) ?? '');
