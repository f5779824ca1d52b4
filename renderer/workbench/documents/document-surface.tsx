import { errorText, useT } from '../../language/index.ts';
import { MarkdownText } from '../../markdown/index.tsx';
import { useDocuments } from './use-documents.ts';

type DocumentSurfaceProps = { orgId: string; siteId: string; documentPath: string };

/** One document of a website's context, to be read. */
export function DocumentSurface({ orgId, siteId, documentPath }: DocumentSurfaceProps) {
  const t = useT();
  const { value, error } = useDocuments(orgId, siteId);
  const document = value?.find(({ id, path, aliases }) =>
    [id, path, ...aliases].includes(documentPath),
  );
  if (!document)
    return (
      <p role="status" className="p-6 text-muted">
        {error && errorText(error)}
        {!error &&
          t(
            value ? 'common.InspectorThisDocumentIsUnavailable' : 'common.InspectorLoadingDocument',
          )}
      </p>
    );
  return (
    <article className="max-w-180 p-6">
      <MarkdownText text={document.content} />
    </article>
  );
}
