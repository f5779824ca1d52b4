import { createHash } from 'node:crypto';
import { localDocumentPath, type SetupDocument } from '../../shared/cloud/index.ts';
import {
  openRepository,
  type RepositoryPlace,
  type RepositoryStore,
} from '../repositories/index.ts';
import type { Setup } from './setups.ts';

export const contextPlace = (workspaceId: string, siteId: string): RepositoryPlace => ({
  workspaceId,
  siteId,
  kind: 'context',
});

/** What a website's agents work by, or the drafts that are to take its place. */
export async function publishingDocuments(
  services: RepositoryStore,
  workspaceId: string,
  setup: Pick<Setup, 'site_id' | 'documents'>,
): Promise<SetupDocument[]> {
  if (setup.documents) return setup.documents;
  await openRepository(services, contextPlace(workspaceId, setup.site_id));
  const documents = await services.database
    .selectFrom('documents')
    .selectAll()
    .where('site_id', '=', setup.site_id)
    .orderBy('position')
    .execute();
  return documents
    .map((document) => ({ path: localDocumentPath(document), content: document.content }))
    .filter(({ path }) => /^ci-cd(?:\/[^/]+)?\.md$/.test(path));
}

export const signatureOf = (documents: readonly SetupDocument[]) =>
  createHash('sha256').update(JSON.stringify(documents)).digest('hex').slice(0, 32);
