import { z } from 'zod';
import { objectId, type RepositorySnapshot } from '../cloud/index.ts';

export const repositoryScope = z.strictObject({
  orgId: z.uuid(),
  /** Null for the repository of the whole workspace. */
  siteId: z.uuid().nullable(),
  kind: z.enum(['context', 'skills']),
});
export type RepositoryScope = z.infer<typeof repositoryScope>;

/** What the window asks of the local copy of a context or skills repository. */
export const localRepositoryRequest = z.strictObject({
  scope: repositoryScope,
  action: z.enum([
    'status',
    'sync',
    'refresh',
    'snapshot',
    'file',
    'history',
    'documents',
    'open-folder',
  ]),
  commit: objectId.optional(),
  before: objectId.optional(),
  path: z.string().min(1).max(1024).optional(),
});
export type LocalRepositoryRequest = z.infer<typeof localRepositoryRequest>;

export interface LocalRepositoryStatus {
  state: 'syncing' | 'ready' | 'offline' | 'attention' | 'blocked';
  /** One sentence for the person. */
  detail: string;
  folder: string;
  lastSynced: string | null;
  snapshot: RepositorySnapshot | null;
}
