import type { z } from 'zod';
import {
  asSent,
  contextDocument as documentRecord,
  documentRequests,
} from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { optionalContext } from '../../base/optional-context/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { RepositoryApi } from '../../repositories/context/index.ts';

/** A document of the website's context, as far as the working folders read it. */
export const contextDocument = documentRecord
  .omit({ generated_at: true })
  .partial({ customized: true, revision: true, source_path: true, aliases: true });
export type ContextDocument = z.infer<typeof contextDocument>;

/** A request to the cloud, bound by the caller to its person and its cancellation. */
export type WorkspaceApi = RepositoryApi;

/** The website's central authored document. */
export const isTrellaneEntry = ({ path, source_path, aliases = [] }: ContextDocument) =>
  [path, source_path, ...aliases].includes('trellane.md');

/** Still the template's own, which says nothing of the website. */
export const isUnfilled = ({ customized }: ContextDocument) => customized === false;

/** The document whose text is what its digest says, or nothing. */
export function intactDocument(value: unknown): ContextDocument | undefined {
  const { data } = contextDocument.safeParse(value);
  return data && hashOf(data.content) === data.content_hash ? data : undefined;
}

const incompleteDocuments = new WeakSet<object>();

/** Whether a list was read with gaps. The mark belongs to the list itself: a copy of it has none. */
export const isIncomplete = (documents: readonly unknown[]) => incompleteDocuments.has(documents);

/** Never fails: what did not come in time or did not fit is left out, and the list marked. */
export async function loadWebsiteDocuments(
  api: WorkspaceApi,
  orgId: string,
  siteId: string,
  signal?: AbortSignal,
): Promise<ContextDocument[]> {
  const answer = await optionalContext(
    () => ask(api, asSent(documentRequests.list), { org: orgId, site: siteId }),
    signal,
  );
  const rows = Array.isArray(answer) ? answer : [];
  const documents = rows.flatMap((row) => intactDocument(row) ?? []);
  if (!Array.isArray(answer) || documents.length < rows.length) incompleteDocuments.add(documents);
  return documents;
}
