import { z } from 'zod';
import { MAX_FILE_BYTES } from './repositories.ts';
import { id, request, time } from './request.ts';

/** A document of a website's context, as people and agents read it. */
export const contextDocument = z.object({
  id,
  path: z.string(),
  title: z.string(),
  content: z.string(),
  /** SHA-256 of the content's UTF-8 bytes. */
  content_hash: z.string().regex(/^[0-9a-f]{64}$/),
  revision: z.int32().positive(),
  /** The path that the document was made from. */
  source_path: z.string().nullable(),
  /** Other names under which an open tab or a link may still ask for it. */
  aliases: z.array(z.string()),
  customized: z.boolean(),
  generated_at: time,
});
export type CloudDocument = z.infer<typeof contextDocument>;

const SEGMENT = /^[a-zA-Z0-9][a-zA-Z0-9._ -]*$/;

export const safeContextSegments = (path: string) =>
  path.split('/').every((segment) => SEGMENT.test(segment) && segment !== '.' && segment !== '..');

/** Whether a document may lie in its repository under its own path. */
export const safeContextPath = (path: string) => path.endsWith('.md') && safeContextSegments(path);

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The text of a document; nothing where its bytes are none. */
export function readableText(data: Uint8Array): string | undefined {
  try {
    const content = utf8.decode(data);
    return content.includes('\0') ? undefined : content;
  } catch {
    return undefined;
  }
}

export const localDocumentPath = ({ id, path }: { id: string; path: string }) =>
  safeContextPath(path) ? path : `${id}.md`;

const bytesOf = (text: string) => new TextEncoder().encode(text).length;

export const documentRequests = {
  list: request('GET', '/api/workspaces/{org}/sites/{site}/documents', {
    answer: z.array(contextDocument),
  }),
  save: request('POST', '/api/workspaces/{org}/sites/{site}/documents', {
    body: z.strictObject({
      path: z.string().max(1024),
      title: z.string().max(300, 'A title takes at most 300 characters.'),
      /** As long as any file that an agent can write. */
      content: z
        .string()
        .refine((text) => bytesOf(text) <= MAX_FILE_BYTES, 'A document takes at most 8 MB.'),
      id: id.optional(),
      revision: z.int32().positive().optional(),
      /** Of a new one, which gets this id: the same request makes no other. */
      requestId: id.optional(),
    }),
    maxBytes: 2 * MAX_FILE_BYTES,
    answer: contextDocument,
  }),
};

const templateFile = z.object({ path: z.string(), content: z.string() });
const sources = z.array(z.string().min(1).max(1024)).min(1).max(100);

/** Bringing an older website's context up to the newest template, reviewed by an agent. */
export const contextTemplateRequests = {
  status: request('GET', '/api/workspaces/{org}/sites/{site}/context-template', {
    answer: z.object({
      appliedVersion: z.string().optional(),
      available: z.boolean(),
      availableVersion: z.string(),
      canUpgrade: z.boolean(),
    }),
  }),
  plan: request('POST', '/api/workspaces/{org}/sites/{site}/context-template/plan', {
    answer: z.object({
      website: z.object({ id, name: z.string(), url: z.string() }),
      expectedHead: z.string().nullable(),
      previous: z.unknown(),
      target: z.object({
        version: z.string(),
        sha256: z.string(),
        documents: z.array(templateFile).max(80),
        skills: z.array(templateFile),
      }),
      documents: z.array(
        z.object({
          path: z.string(),
          title: z.string(),
          content: z.string(),
          content_hash: z.string(),
        }),
      ),
      procedure: z.object({
        id: z.literal('brightfen-upgrade'),
        sha256: z.string(),
        instructions: z.string(),
      }),
    }),
  }),
  apply: request('POST', '/api/workspaces/{org}/sites/{site}/context-template/apply', {
    body: z.strictObject({
      summary: z.string().min(1).max(1000),
      reviews: z
        .array(
          z.strictObject({
            path: z.string(),
            decision: z.enum(['keep', 'update']),
            reason: z.string().min(1).max(2000),
            sources,
          }),
        )
        .max(80),
      changes: z
        .array(
          z.strictObject({ path: z.string(), content: z.string().min(1).max(100_000), sources }),
        )
        .max(80),
      expectedHead: z.string().nullable(),
      operationId: id,
      targetSha256: z.string(),
    }),
    answer: z.object({ head: z.string(), version: z.string() }),
  }),
};
