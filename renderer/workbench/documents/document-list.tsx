import { FileText } from 'lucide-react';
import type { CloudDocument } from '../../../shared/cloud/index.ts';
import { Button } from '../../kit/index.ts';
import { errorText, useT } from '../../language/index.ts';
import { RowButton } from '../row-button.tsx';
import { useDocuments } from './use-documents.ts';

type DocumentListProps = {
  orgId: string;
  /** None for the workspace as a whole. */
  siteId: string | undefined;
  onOpen: (document: CloudDocument) => void;
};

export function DocumentList({ orgId, siteId, onOpen }: DocumentListProps) {
  const t = useT();
  if (!siteId)
    return <p className="p-4 text-muted">{t('common.InspectorChooseAWebsiteToExploreIts')}</p>;
  return <Documents key={siteId} orgId={orgId} siteId={siteId} onOpen={onOpen} />;
}

function Documents({ orgId, siteId, onOpen }: DocumentListProps & { siteId: string }) {
  const t = useT();
  const { value, error, reload } = useDocuments(orgId, siteId);
  return (
    <>
      {error && (
        <div role="alert" className="flex flex-col items-start gap-2 p-4 text-muted">
          {errorText(error)}
          <Button variant="outline" size="sm" onClick={reload}>
            {t('common.AppTryAgain')}
          </Button>
        </div>
      )}
      {!value && !error && (
        <p role="status" className="p-4 text-muted">
          {t('common.InspectorLoadingDocuments')}
        </p>
      )}
      {value?.length === 0 && <p className="p-4 text-muted">{t('common.InspectorNoneYet')}</p>}
      {value?.map((document) => (
        <RowButton
          key={document.id}
          icon={<FileText />}
          // Several documents can have the same title.
          title={`${document.title}\n${document.path}`}
          onClick={() => onOpen(document)}
        >
          {document.title}
        </RowButton>
      ))}
    </>
  );
}
