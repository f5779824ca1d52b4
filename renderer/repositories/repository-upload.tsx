/*
 * Lets the user choose a file, adjust the path it will have in the repository, and save it there
 * as a new or an updated file. Whether it is an update follows from the snapshot handed in: a
 * known path brings along the oid and the executable flag of the file it replaces.
 */
import { useState } from 'react';
import type { RepositorySnapshot } from '../../shared/cloud/index.ts';
import { Button, DialogFooter, Failure, FileField, Modal, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';
import { encodeRepositoryBytes, type RepositoryScope, saveFile } from './access.ts';

/**
 * Counted on the file itself, before encoding. A file of exactly 8,000,000 bytes is still
 * accepted.
 */
const MOST_BYTES = 8_000_000;

type RepositoryUploadProps = {
  scope: RepositoryScope;
  snapshot: RepositorySnapshot;
  onClose: () => void;
  onSaved: () => void;
};

/** Puts a file of this computer into a repository. */
export function RepositoryUpload({ scope, snapshot, onClose, onSaved }: RepositoryUploadProps) {
  const t = useT();
  const [file, setFile] = useState<File>();
  const [path, setPath] = useState('');
  const { isBusy, failure, operate } = useOperation();
  // The match is exact, so Docs/a.md does not find docs/a.md and is saved as a new file.
  const existing = snapshot.files.find((known) => known.path === path);

  const save = () =>
    operate(async () => {
      if (!file) return;
      // Checked before arrayBuffer, so that a file over the limit is never read into memory.
      if (file.size > MOST_BYTES)
        throw new Error(t('websites.OwnedRepositoryChooseAFileSmallerThan8'));
      const data = encodeRepositoryBytes(new Uint8Array(await file.arrayBuffer()));
      // Names the head and oid from the snapshot on which the user was told that this is an
      // update, not from a fresh reading.
      await saveFile(
        scope,
        { head: snapshot.head, ...(existing && { oid: existing.oid }) },
        { message: `Upload ${path}`, path, data, executable: existing?.executable ?? false },
      );
      // Reached after a successful save; a failure leaves the dialog open with the file and path
      // still filled in.
      onSaved();
    }, t('websites.OwnedRepositoryCouldNotUpload'));

  return (
    <Modal
      title={t(scope.kind === 'skills' ? 'websites.addSkillsFile' : 'websites.addContextFile')}
      description={`${t(
        scope.kind === 'skills'
          ? 'websites.OwnedRepositoryUseThePackageIDFollowedBy'
          : 'websites.OwnedRepositoryChooseAFileAndItsLocation',
      )} ${t('websites.OwnedRepositoryFilesCanBeUpTo8')}`}
      busy={isBusy}
      onClose={onClose}
    >
      <form
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          event.preventDefault();
          save();
        }}
      >
        <FileField
          label={t('websites.OwnedRepositoryChooseFile')}
          disabled={isBusy}
          onChange={(event) => {
            const chosen = event.target.files?.[0];
            setFile(chosen);
            // A new choice replaces a path typed before. Clearing the choice leaves the path, but
            // the save button stays disabled without a file.
            if (chosen) setPath(chosen.name);
          }}
        />
        {file && <p className="text-muted text-small">{file.name}</p>}
        <TextField
          label={t('websites.OwnedRepositoryRepositoryPath')}
          placeholder="docs/filename.md"
          disabled={isBusy}
          value={path}
          onChange={(event) => setPath(event.target.value)}
        />
        {existing && (
          <p className="text-muted">{t('websites.OwnedRepositoryThisUpdatesAnExistingFileIts')}</p>
        )}
        <Failure text={failure} />
        <DialogFooter>
          <Button type="submit" disabled={isBusy || !file || !path}>
            {t(isBusy ? 'websites.OwnedRepositorySavingFile' : 'websites.OwnedRepositorySaveFile')}
          </Button>
        </DialogFooter>
      </form>
    </Modal>
  );
}
