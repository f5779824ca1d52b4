import { useContext } from 'react';
import type { ToolStep } from '../../../shared/cloud/index.ts';
import { Button } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { ConversationActions } from '../conversation-context.ts';

/** Names what a reply has written that agents of later conversations are told, so that nothing comes to stand there unseen. */
export function WrittenDocuments({ steps }: { steps: readonly ToolStep[] }) {
  const t = useT();
  const { openDocument } = useContext(ConversationActions);
  const documents = steps.flatMap(({ written }) =>
    written ? written.paths.map((path) => ({ siteId: written.siteId, path })) : [],
  );
  if (!documents.length) return null;
  return (
    <section aria-label={t('chat.writtenDocuments')} className="text-muted text-small">
      <p>{t('chat.writtenDocuments')}</p>
      {/* Half a line at its end shows that there are more. */}
      <ul className="max-h-39 overflow-y-auto">
        {documents.map(({ siteId, path }) => (
          <li key={`${siteId} ${path}`}>
            {!openDocument || /^(?:skills\/|\/|[A-Z]:)/i.test(path) ? (
              path
            ) : (
              <Button
                variant="link"
                size="sm"
                className="wrap-anywhere"
                onClick={() => openDocument(siteId, path)}
              >
                {path}
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
