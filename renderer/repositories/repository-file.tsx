/*
 * Shows one repository file, either at its newest version or, when a commit is given, as it was
 * then beside what stands there now. Reading fetches the snapshot, then the file, and for an older
 * version also its present counterpart. Editing keeps the typed text in a draft together with the
 * head and oid it was begun on, and both editing and restoring go through the same save, which
 * hands those to saveFile. After a save the file is read again before the draft is dropped, so the
 * view goes straight from the typed text to the saved one.
 */
import { useState } from 'react';
import type { RepositorySnapshot } from '../../shared/cloud/index.ts';
import { Button, Failure, Loading, LongText, Modal, Textarea } from '../kit/index.ts';
import { getLocale, useT } from '../language/index.ts';
import { LeftDraft, useDraft, useLoad, useOperation } from '../window/index.ts';
import {
  encodeRepositoryBytes,
  fileSuffix,
  presentPath,
  type RepositoryFileContent,
  type RepositoryScope,
  repositoryBase,
  repositoryBytes,
  repositoryRead,
  repositoryText,
  saveFile,
  useRepositoryRevision,
  useStableScope,
} from './access.ts';
import { ContextMarkdown } from './context-markdown.tsx';
import { RepositoryHistory } from './repository-history.tsx';

type OwnedRepositoryFileProps = {
  scope: RepositoryScope;
  path: string;
  /** An earlier version of it. */
  commit?: string;
  onOpen?: (path: string) => void;
};

/**
 * The result of one complete reading, set in a single step so that file, head and current belong
 * together. place and current stay out when no commit was asked for, or when the file has no
 * present path.
 */
type Loaded = {
  file: RepositoryFileContent;
  head: string | null;
  /** Where a file that is shown as it was lies now, and its newest version. */
  place?: string;
  current?: RepositoryFileContent;
};

const nameOf = (path: string) => path.split('/').at(-1) ?? path;
const short = (commit: string) => commit.slice(0, 8);

/** One file of a repository: to be read, changed, downloaded, and brought back as it was. */
export function OwnedRepositoryFile({ path, commit, onOpen, ...props }: OwnedRepositoryFileProps) {
  const t = useT();
  const scope = useStableScope(props.scope);
  const revision = useRepositoryRevision(scope);
  // Stays undefined until a first reading succeeds. A later failure sets error and leaves this
  // alone, so the last good file remains on the screen.
  const [loaded, setLoaded] = useState<Loaded>();
  const [isLoading, setLoading] = useState(true);
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  // Part of the load key, so raising it reads the file again.
  const [refresh, setRefresh] = useState(0);
  /** With the version that it was begun on. */
  const draft = useDraft<{ edited?: string; head?: string | null; oid?: string }>(
    `file:${repositoryBase(scope)}:${commit ?? ''}:${path}`,
    () => ({}),
  );
  const { edited } = draft.fields;
  const [dialog, setDialog] = useState<'history' | 'restore'>();
  const { isBusy, failure, setFailure, operate } = useOperation();
  // Compared with undefined and not by truth, because a file whose text was wholly deleted is an
  // empty string and is still being edited.
  const isEditing = edited !== undefined;

  // The snapshot has to come first: its head names the version to read when no commit is given,
  // and its file list is needed to find where an older file lies today.
  async function read(): Promise<Loaded> {
    const { head, files } = await repositoryRead<RepositorySnapshot>(scope);
    const at = (version: string, name = path) =>
      repositoryRead<RepositoryFileContent>(scope, fileSuffix(name, version));
    const file = await at(commit ?? head ?? '');
    // Without a commit this is falsy, and the spread below then adds neither place nor current.
    // The view takes a missing current to mean that the path is absent from the newest version.
    const place = commit && head && (await presentPath(scope, files, path));
    return { file, head, ...(place && { place, current: await at(head, place) }) };
  }

  useLoad(
    async (isWanted) => {
      try {
        const next = await read();
        // Asked again after the wait, so that an answer that comes too late does not overwrite the
        // state of a newer reading.
        if (!isWanted()) return;
        setLoaded(next);
        setError('');
      } catch (reason) {
        if (isWanted()) setError((reason as Error).message);
      }
      // Loading starts as true and is never set back to true, so later readings happen behind the
      // file already shown. isEditing is in the key below, so beginning or leaving an edit also
      // fetches the newest state.
      if (isWanted()) setLoading(false);
    },
    [repositoryBase(scope), path, commit, refresh, revision, isEditing].join(':'),
  );

  // Serves both the edit form and the restore dialog. The form passes the head and oid its draft
  // was begun on; the dialog passes nothing and relies on what was last loaded.
  const save = (
    message: string,
    data: string,
    begunOn: { head?: string | null; oid?: string } = {},
  ) =>
    operate(async () => {
      if (!loaded) return;
      setNotice('');
      const { head, file } = loaded;
      // A restore replaces the newest version, so it must name that one's oid and not the oid of
      // the old version on the screen. If docs/a.md now lies at guide/a.md, the old data goes to
      // guide/a.md with the oid found there. If the path is gone, no oid is sent and the file
      // returns to its old path.
      const newest = commit ? loaded.current : file;
      // Taken from the version shown, so a restore brings back the executable flag along with the
      // content.
      const { executable } = file;
      // begunOn is spread last and so wins over the loaded head and oid. Otherwise a reading that
      // came in during the edit would make the save claim to be based on a version the user never
      // started from.
      await saveFile(
        scope,
        { head, ...(newest && { oid: newest.oid }), ...begunOn },
        { message, path: loaded.place ?? path, data, executable },
      ).catch((reason) => {
        // Somebody else may have saved it.
        setRefresh((count) => count + 1);
        // Thrown on so that the steps below are skipped: the draft keeps its text and the restore
        // dialog stays open.
        throw reason;
      });
      // Whoever goes on at once goes on with what was saved.
      await read().then(setLoaded, () => {});
      // Reached even if reading again failed, since the save itself has succeeded by then.
      draft.discard();
      setDialog(undefined);
      setNotice(
        t(
          scope.kind === 'context'
            ? 'websites.OwnedRepositorySavedInANewCommit'
            : scope.siteId
              ? 'websites.OwnedRepositorySavedForThisWebsite'
              : 'websites.OwnedRepositorySavedAsANewSkillVersion',
        ),
      );
    }, t('websites.OwnedRepositoryCouldNotSave'));

  const { file, head, current } = loaded ?? {};
  // Null when the data cannot be shown as text; the edit button then stays away and FileBody
  // offers the download instead.
  const text = file ? repositoryText(file.data) : null;
  const begunOn = draft.fields.oid;
  // Offered when the draft was begun on another version than the one now loaded. With a draft from
  // oid a1 and a loaded oid b2, it moves the draft to b2 and keeps the typed text, so that the
  // next save names b2 as the version it replaces.
  const replaceNewer =
    !isBusy && file && head !== undefined && begunOn !== undefined && begunOn !== file.oid
      ? () => {
          draft.edit({ head, oid: file.oid });
          setFailure('');
        }
      : undefined;
  // A skill package keeps its version there.
  const isReserved = scope.kind === 'skills' && path.endsWith('/skill.json');
  // At the head there is nothing older to bring back.
  const mayRestore = commit !== undefined && commit !== head && !isReserved;
  return (
    <article className="flex max-w-240 flex-col gap-3 p-6">
      <p className="text-muted text-small">
        {t(
          scope.kind === 'context'
            ? 'websites.OwnedRepositoryContext'
            : 'websites.OwnedRepositorySkills',
        )}{' '}
        · {path}
      </p>
      {file && (
        <>
          <div className="flex flex-wrap gap-2">
            {!commit && (
              <Button variant="outline" size="sm" onClick={() => setDialog('history')}>
                {t('websites.OwnedRepositoryHistory')}
              </Button>
            )}
            <Button variant="outline" size="sm" onClick={() => download(path, file.data)}>
              {t('websites.OwnedRepositoryDownload')}
            </Button>
            {!commit && text !== null && !isReserved && (
              <Button
                variant="outline"
                size="sm"
                disabled={isBusy || isEditing}
                onClick={() =>
                  draft.edit({ edited: text, head: loaded?.head ?? null, oid: file.oid })
                }
              >
                {t('websites.OwnedRepositoryEdit')}
              </Button>
            )}
            {mayRestore && (
              <Button
                variant="outline"
                size="sm"
                disabled={isBusy}
                onClick={() => setDialog('restore')}
              >
                {t('websites.OwnedRepositoryRestoreThisFile')}
              </Button>
            )}
          </div>
          <p className="text-faint text-small">
            {file.bytes.toLocaleString(getLocale())} {t('websites.OwnedRepositoryBytes')}{' '}
            {short(file.commit)}
            {file.executable && t('websites.OwnedRepositoryExecutable')}
          </p>
          {commit && (
            <p className="text-muted">
              {t(
                !current
                  ? 'websites.OwnedRepositoryThisPathIsAbsentFromThe'
                  : current.oid === file.oid && current.executable === file.executable
                    ? 'websites.OwnedRepositoryUnchangedFromTheCurrentVersion'
                    : 'websites.OwnedRepositoryThisFileDiffersFromTheCurrent',
              )}
            </p>
          )}
          {isEditing ? (
            <form
              className="flex flex-col gap-2"
              onSubmit={(event) => {
                event.preventDefault();
                // A draft without these falls back to a null head and to the oid of the loaded
                // file.
                const { head = null, oid = file.oid } = draft.fields;
                save(`Edit ${path}`, encodeRepositoryBytes(new TextEncoder().encode(edited)), {
                  head,
                  oid,
                });
              }}
            >
              <LeftDraft draft={{ ...draft, replaceNewer }} />
              <Textarea
                rows={20}
                className="font-mono"
                aria-label={t('websites.OwnedRepositoryFileContent')}
                value={edited}
                // What was typed meanwhile would go with the form.
                readOnly={isBusy}
                onChange={(event) => draft.edit({ edited: event.target.value })}
              />
              <div className="flex gap-2">
                <Button type="submit" disabled={isBusy}>
                  {t(isBusy ? 'websites.OwnedRepositorySaving' : 'websites.OwnedRepositorySave')}
                </Button>
                <Button
                  variant="outline"
                  disabled={isBusy}
                  onClick={() => {
                    draft.discard();
                    setFailure('');
                  }}
                >
                  {t('websites.OwnedRepositoryCancel')}
                </Button>
              </div>
            </form>
          ) : (
            <FileBody file={file} text={text} current={current} onOpen={onOpen} />
          )}
        </>
      )}
      {isLoading && <Loading>{t('websites.OwnedRepositoryLoadingFile')}</Loading>}
      <Failure
        text={error || (dialog !== 'restore' && failure)}
        {...(!loaded && { retry: () => setRefresh((count) => count + 1) })}
      />
      {notice && <p role="status">{notice}</p>}
      {dialog === 'history' && (
        <Modal
          title={t('websites.OwnedRepositoryFileHistory')}
          onClose={() => setDialog(undefined)}
        >
          <RepositoryHistory scope={scope} path={path} />
        </Modal>
      )}
      {dialog === 'restore' && file && (
        <Modal
          title={`${t('websites.OwnedRepositoryRestore')} ${nameOf(path)}?`}
          description={t('websites.OwnedRepositoryThisSavesTheSelectedFileAs')}
          busy={isBusy}
          onClose={() => {
            // The failure must go with the dialog. It is hidden from the page only while the
            // restore dialog is open, and would turn up under the file once that closes.
            setDialog(undefined);
            setFailure('');
          }}
          footer={
            <Button
              disabled={isBusy}
              onClick={() => save(`Restore ${path} from ${short(file.commit)}`, file.data)}
            >
              {t(
                isBusy
                  ? 'websites.OwnedRepositoryRestoring'
                  : 'websites.OwnedRepositoryRestoreFile',
              )}
            </Button>
          }
        >
          <Failure text={failure} />
        </Modal>
      )}
    </article>
  );
}

type FileBodyProps = {
  file: RepositoryFileContent;
  text: string | null;
  current: RepositoryFileContent | undefined;
  onOpen: ((path: string) => void) | undefined;
};

/**
 * Chooses among three views: a hint to download when there is no text, two columns when an older
 * version differs from the current one, and otherwise the file alone, with Markdown rendered.
 */
function FileBody({ file, text, current, onOpen }: FileBodyProps) {
  const t = useT();
  if (text === null)
    return <p className="text-muted">{t('websites.OwnedRepositoryDownloadThisFileToViewIt')}</p>;
  // Equal oids mean equal content, so a second column would repeat the first. A current version
  // that is not text also gives null, and the selected one is then shown alone.
  const newest = current && current.oid !== file.oid ? repositoryText(current.data) : null;
  if (newest !== null)
    return (
      <div className="grid gap-4 md:grid-cols-2">
        {(
          [
            ['websites.OwnedRepositorySelectedVersion', text],
            ['websites.OwnedRepositoryCurrentVersion', newest],
          ] as const
        ).map(([label, content]) => (
          <section key={label} className="min-w-0">
            <h3 className="font-semibold text-strong">{t(label)}</h3>
            <LongText className="file-text">{content}</LongText>
          </section>
        ))}
      </div>
    );
  return /\.md$/i.test(file.path) ? (
    <ContextMarkdown content={text} path={file.path} onOpen={onOpen} />
  ) : (
    <LongText className="file-text">{text}</LongText>
  );
}

/**
 * Hands the decoded bytes to the browser through a temporary link that is never added to the page.
 * The saved name is the last part of the path, so docs/a.md arrives as a.md.
 */
function download(path: string, data: string) {
  const address = URL.createObjectURL(
    new Blob([repositoryBytes(data)], { type: 'application/octet-stream' }),
  );
  const link = document.createElement('a');
  link.href = address;
  link.download = nameOf(path);
  link.click();
  // An object URL holds its blob in memory until it is revoked. The wait gives the browser time to
  // begin the download, which revoking at once could break off.
  setTimeout(() => URL.revokeObjectURL(address), 1000);
}
