import { localDocumentPath } from '../../shared/cloud/index.ts';
import type { Row } from '../database/index.ts';

/** What the website template's document map gives to a Study. */
const DOCUMENTS = [
  'trellane.md',
  'architecture.md',
  'components.md',
  'design.md',
  'design-anti-patterns.md',
  'docs/01-infrastructure.md',
  'docs/02-application.md',
  'docs/04-content-structure.md',
  'docs/05-issues.md',
];
const WORDPRESS = 'docs/03-theme-architecture.md';
const OTHER_PLATFORMS = 'docs/03-source-architecture.md';

type Document = Row<'documents'>;

/** One of a Study's fixed documents. It is known by its id, since people move documents. */
export interface StudyDocument {
  id: string;
  /** Where it lay when the Study last saw it. */
  path: string;
  level: 0 | 20 | 100;
  /** Of its content when the level was recorded. */
  hash?: string;
  /** It was gone through by the update that is under way. */
  updated?: boolean;
}

/** The ten documents that a Study of a website fills, by the website's platform. */
export const newManifest = (kind: string, present: readonly Document[]): StudyDocument[] =>
  [...DOCUMENTS, !kind || kind === 'wordpress' ? WORDPRESS : OTHER_PLATFORMS].sort().map((path) => {
    const document = at(present, path) ?? present.find(({ aliases }) => aliases.includes(path));
    return {
      id: document?.id ?? path,
      path: document ? localDocumentPath(document) : path,
      level: 0,
    };
  });

const at = (documents: readonly Document[], path: string) =>
  documents.find((document) => localDocumentPath(document) === path);

/** The same documents where they lie now. One that was removed is expected at its last place. */
export const located = (
  manifest: readonly StudyDocument[],
  present: readonly Document[],
): (StudyDocument & { document: Document | undefined })[] =>
  manifest.map((one) => {
    const document = present.find(({ id }) => id === one.id) ?? at(present, one.path);
    return document
      ? { ...one, id: document.id, path: localDocumentPath(document), document }
      : { ...one, document };
  });
