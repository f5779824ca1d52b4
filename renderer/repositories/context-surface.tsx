/*
 * Shows one context document, or the facts of a website when no document is asked for. A document
 * of the workspace is shown as a plain repository file, while one of a website is looked up in the
 * website's list of documents, which adds its title, editor and history. A path that the list does
 * not know falls back to the plain file. Changes told for the repository raise a counter in the
 * load key, so that the list is read again while the page is open.
 */
import { useState } from 'react';
import type { CloudDocument, Website } from '../../shared/cloud/index.ts';
import { Button, Loading, Modal, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useLoad, useWorkspace } from '../window/index.ts';
import { localDocuments, type RepositoryScope, useRepositoryChange } from './access.ts';
import { ContextMarkdown } from './context-markdown.tsx';
import { DocumentEditor } from './document-editor.tsx';
import { OwnedRepositoryFile } from './repository-file.tsx';
import { RepositoryHistory } from './repository-history.tsx';
import { websiteFacts } from './website-facts.tsx';

type ContextSurfaceProps = {
  /** None for the workspace as a whole. */
  site: Website | undefined;
  /** A document's id, path or former path. */
  documentPath?: string | undefined;
  onTitle?: (title: string) => void;
  onOpen: (path: string) => void;
  /** Part of another page, which has a heading of its own. */
  embedded?: boolean;
};

/** One document of a context, or what is known of the website. */
export function ContextSurface(props: ContextSurfaceProps) {
  const { site, documentPath, onTitle, onOpen, embedded } = props;
  const { orgId } = useWorkspace();
  // An empty path counts as none, too.
  if (!documentPath) return <Facts site={site} embedded={embedded} />;
  // A null siteId stands for the context of the workspace itself.
  const scope: RepositoryScope = { orgId, siteId: site?.id ?? null, kind: 'context' };
  if (!site) return <OwnedRepositoryFile scope={scope} path={documentPath} onOpen={onOpen} />;
  // The key gives another website or document a fresh state, so that neither the former text nor
  // an open dialog carries over.
  return (
    <WebsiteDocument
      key={`${site.id} ${documentPath}`}
      {...{ scope, documentPath, onTitle, onOpen }}
      siteId={site.id}
      studyRevision={site.study_revision}
    />
  );
}

type WebsiteDocumentProps = Pick<ContextSurfaceProps, 'onTitle' | 'onOpen'> & {
  scope: RepositoryScope;
  siteId: string;
  documentPath: string;
  /**
   * Used only in the load key: a new study revision makes the documents be read again.
   */
  studyRevision: string | null;
};

function WebsiteDocument(props: WebsiteDocumentProps) {
  const { scope, siteId, documentPath, studyRevision, onTitle, onOpen } = props;
  const t = useT();
  /** Null once it is known that there is no such document. */
  const [document, setDocument] = useState<CloudDocument | null>();
  const [refresh, setRefresh] = useState(0);
  const [dialog, setDialog] = useState<'editor' | 'history'>();
  useRepositoryChange(scope, () => setRefresh((count) => count + 1));
  useLoad(async (isWanted) => {
    // A failed read counts as an empty list, so that the page goes on to the repository file
    // instead of showing that it loads for ever.
    const documents = await localDocuments(scope.orgId, siteId).catch(() => []);
    // A document now at b.md with the alias a.md is found for a.md as well, so links to its former
    // place still lead to it. The first match in the list is taken.
    const found = documents.find(({ id, path, aliases = [] }) =>
      [id, path, ...aliases].includes(documentPath),
    );
    // No match gives undefined, which would mean that the first read is still under way; null ends
    // that state.
    if (isWanted()) setDocument(found ?? null);
  }, [scope.orgId, siteId, documentPath, studyRevision, refresh].join(':'));

  if (document === null)
    return <OwnedRepositoryFile scope={scope} path={documentPath} onOpen={onOpen} />;
  return (
    <article className="flex max-w-240 flex-col gap-3 p-6">
      <PageTop
        title={document?.title ?? t('common.InspectorWebsiteDocument')}
        text={`${t('common.InspectorProjectContext')} ${document?.path ?? documentPath}`}
      >
        {document && (
          <>
            <Button variant="outline" size="sm" onClick={() => setDialog('editor')}>
              {t('common.InspectorEditOrMove')}
            </Button>
            <Button variant="outline" size="sm" onClick={() => setDialog('history')}>
              {t('common.InspectorHistory')}
            </Button>
          </>
        )}
      </PageTop>
      {document ? (
        <ContextMarkdown content={document.content} path={document.path} onOpen={onOpen} />
      ) : (
        <Loading>{t('common.InspectorLoadingDocument')}</Loading>
      )}
      {document && (
        <DocumentEditor
          key={document.id}
          open={dialog === 'editor'}
          orgId={scope.orgId}
          siteId={siteId}
          document={document}
          onClose={() => setDialog(undefined)}
          onSaved={(saved) => {
            setDialog(undefined);
            // The answer of the save shows at once, without waiting for the list to be read again.
            setDocument(saved);
            // The title may have been edited, so whoever shows it outside this page has to hear of
            // it.
            onTitle?.(saved.title);
          }}
        />
      )}
      {document && dialog === 'history' && (
        <Modal title={t('common.InspectorDocumentHistory')} onClose={() => setDialog(undefined)}>
          <RepositoryHistory scope={scope} path={document.path} formerPaths={document.aliases} />
        </Modal>
      )}
    </article>
  );
}

/**
 * Without a website there is only a hint to choose one. An embedded section leaves out heading and
 * padding, and carries an aria-label in place of the heading.
 */
function Facts({ site, embedded = false }: Pick<ContextSurfaceProps, 'site' | 'embedded'>) {
  const t = useT();
  const { data } = useWorkspace();
  const hosting = data.hosting.find(({ id }) => id === site?.hosting_id);
  return (
    <section
      className={embedded ? undefined : 'flex max-w-240 flex-col gap-3 p-6'}
      aria-label={embedded ? t('common.InspectorWebsiteFacts') : undefined}
    >
      {!embedded && (
        <PageTop
          title={site?.name ?? t('common.InspectorGeneralWorkspace')}
          text={t('common.InspectorWebsiteContext')}
        />
      )}
      {site ? (
        <dl className="website-facts">
          {websiteFacts(site, data, hosting).map(([label, value]) => (
            <div key={label} className="contents">
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      ) : (
        <p className="text-muted">{t('common.InspectorChooseAWebsiteInTheSidebar')}</p>
      )}
    </section>
  );
}
