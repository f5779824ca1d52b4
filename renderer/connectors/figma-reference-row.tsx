/*
 * Shows one Figma reference and, where editing is allowed, a notes field that saves itself. Typed
 * text goes from `useTypedNotes` into `useSaveQueue`, which sends one request at a time and hands
 * each answer back, so that the kept draft is measured against what the server holds now. A
 * refusal listed in `STALE` ends the queue and goes to the parent through `onStale`. Removal waits
 * until the queue has finished its tries.
 */
import {
  connectorRequests,
  type FigmaReference,
  type FigmaReferenceNotes,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Badge, Button, formatDate, TextareaField } from '../kit/index.ts';
import { t, useT } from '../language/index.ts';
import { useSaveQueue, useTypedNotes } from './save-queue.ts';
import { SaveStatus } from './save-status.tsx';

type FigmaReferenceRowProps = {
  place: { org: string; site: string };
  reference: FigmaReference;
  editable: boolean;
  onRemove: () => void;
  /** What is shown here no longer counts. */
  onStale: (text: string) => void;
};

/**
 * Refusals after which another try from this row is pointless. Other failures stay in the row as a
 * failed state with a retry.
 */
const STALE = ['revision_conflict', 'reference_not_found', 'site_edit_required', 'site_disabled'];

/**
 * The first that is present wins: the title, then the frame's node id, then the words for a whole
 * file. The parent uses the same name when it tells what was removed.
 */
export const figmaReferenceName = ({ title, nodeId }: FigmaReference): string =>
  title ||
  (nodeId
    ? t('connections.siteConnectorsFigmaFrame', { node: nodeId })
    : t('connections.siteConnectorsFigmaWholeFile'));

/** One remembered design, with what the website's people note about it. */
export function FigmaReferenceRow(props: FigmaReferenceRowProps) {
  const { place, reference, editable, onRemove, onStale } = props;
  const t = useT();
  const { id, url, fileKey, nodeId, title, source, firstSeenAt } = reference;
  const name = figmaReferenceName(reference);
  const { state, save, settled } = useSaveQueue<FigmaReference, FigmaReferenceNotes>({
    initial: reference,
    // The queue calls this later, after the render has finished, which is why it may use `notes`
    // although that is declared further down.
    async send(body) {
      const answer = await ask(connectorRequests.saveReferenceNotes, {
        ...place,
        reference: id,
        body,
      });
      // Moves the draft's baseline to the saved notes. If the person has typed on meanwhile, the
      // difference stays kept as unsaved words.
      notes.isSaved(answer.notes);
      return answer;
    },
    // A failure without a code becomes an empty string, which is not in the list, so it counts as
    // an ordinary failure.
    isStale: (code) => STALE.includes(code ?? ''),
    onStale,
  });
  // The body is built when its turn comes, not when the text was typed. If two changes wait at
  // revision 3 and the first answer brings 4, the second is sent with 4. The request id is made
  // together with the body, so a body sent again after a lost answer carries the same id.
  const notes = useTypedNotes(id, reference.notes, (text) =>
    save(({ revision }) => ({ revision, requestId: crypto.randomUUID(), notes: text })),
  );
  const date = formatDate(firstSeenAt);

  return (
    <li className="flex flex-col gap-2">
      <p className="flex flex-wrap items-center gap-2">
        <strong className="text-strong">{name}</strong>
        <Badge variant={reference.verification === 'unavailable' ? 'destructive' : 'outline'}>
          {verificationOf(reference)}
        </Badge>
      </p>
      <p className="text-muted text-small">
        {t('connections.siteConnectorsFigmaFile', { key: fileKey })}
        {title && nodeId && ` · ${t('connections.siteConnectorsFigmaFrame', { node: nodeId })}`}
      </p>
      <a href={url} target="_blank" rel="noreferrer" className="wrap-anywhere underline">
        {url}
      </a>
      <p className="text-muted text-small">
        {source === 'chat' && t('connections.siteConnectorsFigmaFromChat', { date })}
        {source === 'added' && t('connections.siteConnectorsFigmaFromAdd', { date })}
        {source === 'document' && t('connections.siteConnectorsFigmaFromDocuments')}
      </p>
      {reference.notesInDocument && (
        <p className="text-muted text-small">
          {t('connections.siteConnectorsFigmaNotesInDocument')}
        </p>
      )}
      {!editable && reference.notes && <p className="whitespace-pre-wrap">{reference.notes}</p>}
      {editable && (
        <>
          <TextareaField
            label={t('connections.siteConnectorsFigmaNotes')}
            maxLength={4000}
            value={notes.text}
            onChange={(event) => notes.type(event.target.value)}
            onBlur={notes.saveNow}
          />
          <footer className="flex items-center gap-3">
            <SaveStatus state={state} />
            <Button
              variant="ghost"
              className="ms-auto"
              aria-label={t('connections.siteConnectorsFigmaRemoveNamed', { name })}
              // It comes back with its notes, so these go first.
              onClick={() => settled().then(onRemove)}
            >
              {t('connections.siteConnectorsFigmaRemove')}
            </Button>
          </footer>
        </>
      )}
    </li>
  );
}

function verificationOf({ verification, verifiedAt }: FigmaReference): string {
  if (verification === 'verified')
    return t('connections.siteConnectorsFigmaVerified', { date: formatDate(verifiedAt) });
  // Whatever is neither verified nor unavailable reads as unverified.
  return t(
    verification === 'unavailable'
      ? 'connections.siteConnectorsFigmaUnavailable'
      : 'connections.siteConnectorsFigmaUnverified',
  );
}
