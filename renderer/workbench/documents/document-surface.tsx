import { type ComponentProps, createContext, useContext } from 'react';
import { errorText, useT } from '../../language/index.ts';
import { defaultComponents, MarkdownText } from '../../markdown/index.tsx';
import { linkedDocument } from './document-link.ts';
import { useDocuments } from './use-documents.ts';

type DocumentSurfaceProps = {
  orgId: string;
  siteId: string;
  documentPath: string;
  /** Opens another document of the website. */
  onOpen: (path: string) => void;
};

/** One document of a website's context, to be read. */
export function DocumentSurface({ orgId, siteId, documentPath, onOpen }: DocumentSurfaceProps) {
  const t = useT();
  const { value, error, isCurrent } = useDocuments(orgId, siteId);
  const document = value?.find(({ id, path, aliases }) =>
    [id, path, ...aliases].includes(documentPath),
  );
  if (!document)
    return (
      <p role="status" className="p-6 text-muted">
        {error && errorText(error)}
        {!error &&
          t(
            isCurrent
              ? 'common.InspectorThisDocumentIsUnavailable'
              : 'common.InspectorLoadingDocument',
          )}
      </p>
    );
  return (
    <article className="max-w-180 p-6">
      <Shown value={{ path: document.path, onOpen }}>
        <MarkdownText text={document.content} components={components} />
      </Shown>
    </article>
  );
}

const Shown = createContext({ path: '', onOpen: (_path: string) => {} });

/** Leads to another document, or into the browser; what leads nowhere is text. */
function Link({ href = '', children }: ComponentProps<'a'>) {
  const { path, onOpen } = useContext(Shown);
  const document = linkedDocument(path, href);
  if (document)
    return (
      <button type="button" className="document-link" onClick={() => onOpen(document)}>
        {children}
      </button>
    );
  if (!/^https?:/i.test(href)) return children;
  return (
    <a href={href} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  );
}

const components = { ...defaultComponents, a: Link };
