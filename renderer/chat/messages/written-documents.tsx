/*
 * Lists the documents that a reply's tool steps have written, in up to two titled groups.
 * WrittenDocuments flattens the steps into one list and splits it by isOfGeneral, so each document
 * lands in exactly one group. Documents renders a group, or nothing when it is empty, and makes a
 * path a button only where it can be opened.
 */
import { useContext } from 'react';
import type { ToolStep } from '../../../shared/cloud/index.ts';
import { Button } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { ConversationActions } from '../conversation-context.ts';

interface Written {
  siteId: string | null;
  path: string;
}

/** Names what a reply has written that agents of later conversations are told, so that nothing comes to stand there unseen. */
export function WrittenDocuments({ steps }: { steps: readonly ToolStep[] }) {
  const t = useT();
  // A step that wrote nothing adds nothing; the others add one entry per path, in the order of the
  // steps.
  const documents = steps.flatMap(({ written }) =>
    written ? written.paths.map((path) => ({ siteId: written.siteId, path })) : [],
  );
  return (
    <>
      <Documents
        title={t('chat.writtenDocuments')}
        documents={documents.filter((one) => !isOfGeneral(one))}
      />
      <Documents title={t('chat.writtenInGeneral')} documents={documents.filter(isOfGeneral)} />
    </>
  );
}

/**
 * An absolute path, by slash or drive letter: "/tmp/a.md" and "c:\a.md" match, "notes/a.md" does
 * not.
 */
const isOnComputer = (path: string) => /^(?:\/|[A-Z]:)/i.test(path);
/** No website's conversation reads it. */
const isOfGeneral = ({ siteId, path }: Written) => siteId === null && !isOnComputer(path);

function Documents({ title, documents }: { title: string; documents: readonly Written[] }) {
  // Where the context offers no openDocument, the paths are plain text.
  const { openDocument } = useContext(ConversationActions);
  if (!documents.length) return null;
  return (
    <section aria-label={title} className="text-muted text-small">
      <p>{title}</p>
      {/* Half a line at its end shows that there are more. */}
      <ul className="max-h-39 overflow-y-auto">
        {documents.map(({ siteId, path }) => (
          <li key={`${siteId} ${path}`}>
            {!openDocument || path.startsWith('skills/') || isOnComputer(path) ? (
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
