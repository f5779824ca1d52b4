import { type CloudDocument, documentRequests } from '../../shared/cloud/index.ts';
import { ask, isOutdated } from '../cloud/index.ts';

type Texts = Pick<CloudDocument, 'path' | 'title' | 'content'>;

export type EditedDocument = Texts &
  Partial<Pick<CloudDocument, 'id' | 'revision'>> & {
    /** What it said when its editing began; none for a new one. */
    common?: Texts;
    /** Of a new one: however often it is sent, it is made once. */
    requestId?: string;
  };

type WebsitePath = { org: string; site: string };

/** Saves a document with all that others have saved in it meanwhile, unless they have changed the same lines. */
export async function saveDocument(
  place: WebsitePath,
  edited: EditedDocument,
): Promise<CloudDocument> {
  const { common, ...body } = edited;
  try {
    return await ask(documentRequests.save, { ...place, body });
  } catch (failure) {
    const joined = common && isOutdated(failure) && (await withNewest(place, body, common));
    if (!joined) throw failure;
    return saveDocument(place, joined);
  }
}

async function withNewest(
  place: WebsitePath,
  own: EditedDocument,
  common: Texts,
): Promise<EditedDocument | undefined> {
  const documents = await ask(documentRequests.list, place);
  const newest = documents.find(({ id }) => id === own.id);
  if (!newest || newest.revision === own.revision) return;
  const { joinTexts } = await import('../../shared/join-texts.ts');
  const path = changed(common.path, newest.path, own.path);
  const title = changed(common.title, newest.title, own.title);
  const content = joinTexts(common.content, {
    first: newest.content,
    second: own.content,
    prose: true,
  });
  if (path === undefined || title === undefined || content === undefined) return;
  const { id, revision } = newest;
  return { path, title, content, id, revision, common: newest };
}

/** The one that was changed, if not both were. */
function changed(common: string, first: string, second: string) {
  if (second === common) return first;
  return first === common || first === second ? second : undefined;
}
