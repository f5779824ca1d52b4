/*
 * Edits a context document, or starts a new one, in a dialog whose fields are held by a draft. A
 * save sends the draft's fields, marks the draft as saved, brings the repository's readers up to
 * date and then hands the saved document to the parent, in that order. If the sending fails, the
 * draft is not marked as saved and the dialog shows the failure.
 */
import type { CloudDocument } from '../../shared/cloud/index.ts';
import {
  Button,
  DialogFooter,
  Failure,
  Form,
  Modal,
  TextareaField,
  TextField,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { LeftDraft, useDraft, useOperation } from '../window/index.ts';
import { tellDocumentsChanged } from './access.ts';
import { type EditedDocument, saveDocument } from './save-document.ts';

type DocumentEditorProps = {
  /** What was typed stays while it is closed. */
  open: boolean;
  orgId: string;
  siteId: string;
  /** None for a new one. */
  document?: CloudDocument | undefined;
  onClose: () => void;
  onSaved: (document: CloudDocument) => void;
  onReturnFocus?: () => HTMLElement | null | undefined;
};

/** A context document with its place and title, new or as it is. */
export function DocumentEditor(props: DocumentEditorProps) {
  const { open, orgId, siteId, document, onSaved, onReturnFocus } = props;
  const t = useT();
  // Each document has a draft of its own, while all new ones of a website share the key that ends
  // in "new".
  const draft = useDraft<EditedDocument>(
    `document:${orgId}:${siteId}:${document?.id ?? 'new'}`,
    () => {
      // The requestId is part of the draft and not made for each attempt, so that a second try can
      // carry the same one.
      if (!document)
        return {
          path: 'notes/new-document.md',
          title: t('common.InspectorNewDocument'),
          content: '',
          requestId: crypto.randomUUID(),
        };
      const { id, revision, path, title, content } = document;
      // The common texts stay as they were read while the fields beside them change, which gives
      // saving a starting point for joining these edits with a newer version.
      return { id, revision, path, title, content, common: { path, title, content } };
    },
  );
  const { path, title, content } = draft.fields;
  const { isBusy, failure, setFailure, operate } = useOperation();

  const save = () =>
    operate(async () => {
      try {
        const saved = await saveDocument({ org: orgId, site: siteId }, draft.fields);
        draft.saved();
        // Awaited, so that the desktop app's local copy has been refreshed before the parent goes
        // on.
        await tellDocumentsChanged({ orgId, siteId });
        onSaved(saved);
      } catch (reason) {
        // Somebody else may have saved it.
        void tellDocumentsChanged({ orgId, siteId });
        // Thrown on, as operate would otherwise take the save as done.
        throw reason;
      }
    }, t('common.InspectorCouldNotSaveDocument'));

  // Comes after the hooks, which React needs in the same order on every render, open or closed.
  if (!open) return null;
  return (
    <Modal
      title={t(
        document ? 'common.InspectorEditContextDocument' : 'common.InspectorNewContextDocument',
      )}
      busy={isBusy}
      onClose={() => {
        // This component can stay mounted while closed, and would open again with the old message.
        setFailure('');
        props.onClose();
      }}
      {...(onReturnFocus && { returnFocus: onReturnFocus })}
    >
      <Form isBusy={isBusy} onSubmit={save}>
        {/* As long as saving may join both, nothing has to be replaced. */}
        <LeftDraft draft={{ ...draft, replaceNewer: failure ? draft.replaceNewer : undefined }} />
        <TextField
          label={t('common.InspectorFolderAndFilename')}
          required
          value={path}
          onChange={(event) => draft.edit({ path: event.target.value })}
        />
        <TextField
          label={t('common.InspectorTitle')}
          required
          maxLength={300}
          value={title}
          onChange={(event) => draft.edit({ title: event.target.value })}
        />
        <TextareaField
          label={t('common.InspectorContent')}
          rows={12}
          value={content}
          onChange={(event) => draft.edit({ content: event.target.value })}
        />
        <Failure text={failure} />
        <DialogFooter>
          <Button type="submit" disabled={!path.trim() || !title.trim()}>
            {t(isBusy ? 'common.InspectorSaving' : 'common.InspectorSaveDocument')}
          </Button>
        </DialogFooter>
      </Form>
    </Modal>
  );
}
