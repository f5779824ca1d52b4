/*
 * Shows the files of a repository with the actions around them: history, upload, opening the local
 * folder, and trying a stalled sync again. useRepository delivers the snapshot, the state of the
 * local copy and any error, and the snapshot's files are merged with the known documents before
 * ProjectTree draws them. Retrying, uploading, a new refreshKey and a new revision all lead to
 * another reading through the one key given to that hook. Two layouts share these pieces, a
 * compact one for context with a create button and a fuller one for the rest.
 */
import { History, Plus } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import type { CloudDocument } from '../../shared/cloud/index.ts';
import { onReturn, service } from '../cloud/index.ts';
import { Button, classes, Failure, IconButton, Modal } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { SetAsideTexts } from '../set-aside/index.tsx';
import { MembersOnly } from '../websites/index.ts';
import { useOperation, useStore, useWorkspace } from '../window/index.ts';
import {
  isLocal,
  openFolder,
  type RepositoryScope,
  refreshRepository,
  repositoryBase,
  useRepository,
  useRepositoryRevision,
} from './access.ts';
import { ProjectTree, type TreeFile } from './project-tree.tsx';
import { RepositoryHistory } from './repository-history.tsx';
import { RepositoryUpload } from './repository-upload.tsx';

type OwnedRepositoryTreeProps = {
  scope: RepositoryScope;
  query: string;
  refreshKey: string;
  documents?: readonly CloudDocument[];
  /** Begins a new document; told of the button that was pressed. */
  onCreate?: (trigger: HTMLElement) => void;
  /**
   * entry is the document's id where a document lies at that path, and otherwise the path itself.
   */
  onOpen: (entry: string, title: string) => void;
};

const nothing: readonly CloudDocument[] = [];

/** The files of a repository with its history, and how the copy on this computer stands. */
export function OwnedRepositoryTree(props: OwnedRepositoryTreeProps) {
  const { data } = useWorkspace();
  // Decided out here because hooks may not be skipped within a component: RepositoryTree is not
  // mounted in this case, so its reading and its retries never begin.
  if (data.shared && !props.scope.siteId) return <MembersOnly className="px-4" />;
  return <RepositoryTree {...props} />;
}

function RepositoryTree(props: OwnedRepositoryTreeProps) {
  const { scope, query, refreshKey, documents = nothing, onCreate, onOpen } = props;
  const t = useT();
  const [refresh, setRefresh] = useState(0);
  const [dialog, setDialog] = useState<'history' | 'upload'>();
  // Carries the repository it belongs to. When the scope changes while this component stays
  // mounted, the message of the former repository no longer matches place and is not shown.
  const [folderError, setFolderError] = useState({ key: '', message: '' });
  const revision = useRepositoryRevision(scope);
  const state = useRepository(scope, [refreshKey, refresh, revision].join(':'));
  const { value: snapshot, local, error } = state ?? {};
  const { isBusy: isRetrying, operate } = useOperation();
  const reload = () => setRefresh((count) => count + 1);
  // Reads again whether the refresh succeeded or failed, so that the state shown is the one it
  // left behind.
  const retry = () => operate(() => refreshRepository(scope).finally(reload));
  // A missing local copy gives the empty string, which is not in the list, and so does not count
  // as behind.
  const isBehind = ['offline', 'attention', 'blocked'].includes(local?.state ?? '');
  // As an effect event this sees the isBehind and retry of the latest render, although the effect
  // below subscribes just once. A plain closure would stay with the values of the first render.
  const catchUp = useEffectEvent(() => void (isBehind && retry()));
  useEffect(() => onReturn(() => catchUp()), []);
  useEffect(() => {
    // Depends on isBehind alone, so moving from one of the three states to another does not call
    // this again.
    if (isBehind) service.doubt();
  }, [isBehind]);
  const { isAway } = useStore(service);
  // While isAway is true the retry button is left out, and so is the detail of a local copy that
  // is not ready. catchUp does not look at isAway and still retries on return.
  const needsAttention = isBehind && !isAway;
  const isCompact = scope.kind === 'context' && onCreate !== undefined;
  const place = repositoryBase(scope);

  const byPath = new Map(documents.map((document) => [document.path, document]));
  // The document is spread last, so its fields win over those of the file at the same path, and
  // its id and title reach the tree. A file without a document keeps its own fields. Documents
  // with no file in the snapshot are not listed.
  const entries: TreeFile[] = (snapshot?.files ?? []).map((file) => ({
    ...file,
    ...byPath.get(file.path),
  }));
  // Without a title the last part of the path is used, so docs/plan.md opens as plan.md.
  const open = (file: TreeFile) =>
    onOpen(file.id ?? file.path, file.title ?? file.path.split('/').at(-1) ?? '');

  // Shown just until there is a first state. An error is also a state, so a failed reading
  // replaces this line with the problem and its retry.
  const loading = !state && (
    <Line className="after-a-moment">
      {t(
        isLocal()
          ? 'websites.OwnedRepositoryOpeningLocalFiles'
          : 'websites.OwnedRepositoryLoadingFromTrellane',
      )}
    </Line>
  );
  const problem = error && (
    <Failure
      className="mx-4 my-2"
      text={error}
      retry={retry}
      retryText={t('websites.OwnedRepositoryRetry')}
    />
  );
  // Depends on the snapshot and not on the error, so a snapshot that comes with an error is still
  // drawn beneath it.
  const tree = snapshot && <ProjectTree files={entries} query={query} onOpen={open} />;
  const retrySync = needsAttention && (
    <Button variant="link" size="sm" disabled={isRetrying} onClick={retry}>
      {t('websites.OwnedRepositoryRetrySync')}
    </Button>
  );

  return (
    <div className="repository-tree">
      {isCompact ? (
        <>
          <header className="flex items-center px-4">
            <h3 className="flex-1 text-muted text-small">
              {t('websites.OwnedRepositoryProjectContext')}
            </h3>
            <IconButton
              label={t('websites.OwnedRepositoryContextHistory')}
              onClick={() => setDialog('history')}
            >
              <History />
            </IconButton>
            <IconButton
              label={t('websites.OwnedRepositoryNewContextDocument')}
              onClick={(event) => onCreate(event.currentTarget)}
            >
              <Plus />
            </IconButton>
          </header>
          {loading}
          {problem}
          {tree}
          <section
            aria-label={t('websites.OwnedRepositoryContextFileStatus')}
            className="px-4 py-2 text-faint text-small"
          >
            {snapshot && <p>{t('common.fileCount', { count: snapshot.files.length })}</p>}
            {local && local.state !== 'ready' && !isAway && <p>{ownedCopy(local.detail)}</p>}
            {retrySync}
          </section>
        </>
      ) : (
        <>
          <div className="flex flex-wrap gap-2 px-4 py-2">
            <Button variant="outline" size="sm" onClick={() => setDialog('history')}>
              {t('websites.OwnedRepositoryHistory')}
            </Button>
            <Button
              variant="outline"
              size="sm"
              disabled={!snapshot}
              onClick={() => setDialog('upload')}
            >
              {t('websites.OwnedRepositoryAddFile')}
            </Button>
            {isLocal() && (
              <Button
                variant="outline"
                size="sm"
                disabled={!snapshot}
                onClick={() => {
                  // Clears the message of an earlier try, which would otherwise stay on the screen
                  // if this one succeeds.
                  setFolderError({ key: place, message: '' });
                  openFolder(scope).catch((failure: Error) =>
                    setFolderError({
                      key: place,
                      message:
                        failure.message || t('websites.OwnedRepositoryTheLocalFolderCouldNotBe'),
                    }),
                  );
                }}
              >
                {t('websites.OwnedRepositoryOpenFolder')}
              </Button>
            )}
          </div>
          <Failure className="mx-4" text={folderError.key === place && folderError.message} />
          {loading}
          {local && (local.state === 'ready' || !isAway) && (
            <p className="px-4 text-faint text-small" title={local.folder}>
              {ownedCopy(local.detail)} {retrySync}
            </p>
          )}
          {problem}
          {snapshot && (
            <p className="px-4 text-faint text-small">
              {t(
                isLocal()
                  ? 'websites.OwnedRepositoryOnThisComputer'
                  : 'websites.OwnedRepositorySavedInTrellane',
              )}{' '}
              · {t('common.fileCount', { count: snapshot.files.length })}
            </p>
          )}
          {tree}
        </>
      )}
      <div className="px-4">
        <SetAsideTexts repository={place} />
      </div>
      {dialog === 'history' && (
        <Modal
          title={`${t(
            scope.kind === 'context'
              ? 'websites.OwnedRepositoryContext'
              : 'websites.OwnedRepositorySkills',
          )} ${t('websites.OwnedRepositoryHistory2')}`}
          onClose={() => setDialog(undefined)}
        >
          <RepositoryHistory scope={scope} />
        </Modal>
      )}
      {dialog === 'upload' && snapshot && (
        <RepositoryUpload
          scope={scope}
          snapshot={snapshot}
          onClose={() => setDialog(undefined)}
          onSaved={() => {
            setDialog(undefined);
            // The snapshot in hand was read before the upload, so without this the new file might
            // not show in the tree.
            reload();
          }}
        />
      )}
    </div>
  );
}

/**
 * The status role lets screen readers announce the text without moving the focus.
 */
const Line = ({ className, children }: { className?: string; children: ReactNode }) => (
  <p role="status" className={classes('px-4 py-2 text-muted', className)}>
    {children}
  </p>
);
