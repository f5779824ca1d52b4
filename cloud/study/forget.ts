import { randomUUID } from 'node:crypto';
import type { Database } from '../database/index.ts';
import {
  prepareSave,
  type RepositoryStore,
  SERVICE,
  saveOnTop,
  templateTexts,
} from '../repositories/index.ts';
import { located } from './manifest.ts';

/**
 * Lets `work` forget, within its own transaction, what a Study knew of a website. Documents that still are as the Study
 * recorded them begin anew; what somebody has edited since stays, and the history keeps all.
 */
export const forgettingStudy = <Result>(
  store: RepositoryStore,
  { workspaceId, siteId }: { workspaceId: string; siteId: string },
  work: (forget: (open: Database) => Promise<void>) => Promise<Result>,
): Promise<Result> =>
  saveOnTop(store, { workspaceId, siteId, kind: 'context' }, async (repository) => {
    const files = await untouchedDocuments(store, siteId);
    const save = files.length
      ? await prepareSave(store, repository, {
          actorId: SERVICE,
          expectedHead: repository.head,
          operationId: randomUUID(),
          message: 'Begin the documentation anew on another server',
          files,
          fromTemplate: true,
        })
      : undefined;
    let isForgotten = false;
    const result = await work(async (open) => {
      await save?.complete(open);
      await open.deleteFrom('studies').where('site_id', '=', siteId).execute();
      isForgotten = true;
    });
    if (isForgotten) await save?.show();
    return result;
  });

async function untouchedDocuments({ database }: RepositoryStore, siteId: string) {
  const study = await database
    .selectFrom('studies')
    .select('documents')
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  if (!study) return [];
  const website = await database
    .selectFrom('websites')
    .select(['name', 'url'])
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  const present = await database
    .selectFrom('documents')
    .selectAll()
    .where('site_id', '=', siteId)
    .execute();
  const template = templateTexts('context', website);
  return located(study.documents, present).flatMap(({ path, hash, document }) => {
    const known = [path, ...(document?.aliases ?? [])];
    const text = template.find((one) => known.includes(one.path))?.content;
    return hash && document?.content_hash === hash && text !== undefined
      ? [{ path, data: Buffer.from(text), executable: false }]
      : [];
  });
}
