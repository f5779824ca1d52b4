import { randomUUID } from 'node:crypto';
import {
  type documentRequests,
  localDocumentPath,
  safeContextPath,
} from '../../shared/cloud/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import { openRepository, savedByHand, saveFiles, saveOnTop } from '../repositories/index.ts';
import { inWorkspace } from '../rights/index.ts';

const FIELDS = [
  'id',
  'path',
  'title',
  'content',
  'content_hash',
  'revision',
  'source_path',
  'aliases',
  'customized',
  'generated_at',
] as const;

export const documentRoutes: Routes<typeof documentRequests> = {
  list: inWorkspace('see', async ({ parts, ...store }) => {
    await openRepository(store, { workspaceId: parts.org, siteId: parts.site, kind: 'context' });
    return store.database
      .selectFrom('documents')
      .select(FIELDS)
      .where('site_id', '=', parts.site)
      .orderBy('position')
      .execute();
  }),

  save: inWorkspace('write', async ({ parts, body, user, ...store }) => {
    const { path, title, content, requestId } = body;
    if (!safeContextPath(path))
      throw new Refusal(
        400,
        'Use letters from a to z, digits, spaces, “.”, “_” and “-” in the document’s path, and end it in “.md”.',
      );
    const place = { workspaceId: parts.org, siteId: parts.site, kind: 'context' } as const;
    const documents = () =>
      store.database.selectFrom('documents').select(FIELDS).where('site_id', '=', parts.site);
    const made = requestId && (await documents().where('id', '=', requestId).executeTakeFirst());
    // The answer to its first save was lost. What was typed since goes on top of that.
    const { id, revision } = made ? { id: made.id, revision: 1 } : body;
    if (
      made &&
      localDocumentPath(made) === path &&
      made.title === title &&
      made.content === content
    )
      return made;
    await saveOnTop(store, place, async (repository) => {
      const taken = (await documents().execute()).find((one) => localDocumentPath(one) === path);
      if (taken && taken.id !== id)
        throw new Refusal(409, 'Another document already has this path.');
      await saveFiles(store, repository, {
        actorId: user.id,
        expectedHead: repository.head,
        operationId: randomUUID(),
        message: savedByHand(path, !id),
        files: [
          {
            path,
            title,
            data: Buffer.from(content),
            executable: false,
            id,
            revision,
            newId: requestId,
          },
        ],
      });
    });
    const saved = (await documents().execute()).find((one) => localDocumentPath(one) === path);
    if (!saved) throw notFound('document');
    return saved;
  }),
};
