/*
 * Lists the commits of a repository and shows what the chosen one held. Choosing a commit loads
 * its snapshot; from there either the one file given by path is shown at once, or HistoryFiles
 * lets the user browse the files of that snapshot. The list begins with one page from the history
 * and grows at its end as older pages are asked for.
 */
import { useState } from 'react';
import type { RepositorySnapshot } from '../../shared/cloud/index.ts';
import { Button, Failure, formatDateTime, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useLoad, useOperation } from '../window/index.ts';
import {
  type RepositoryCommit,
  type RepositoryScope,
  repositoryBase,
  repositoryRead,
  useRepository,
  useRepositoryRevision,
  useStableScope,
} from './access.ts';
import { ProjectTree } from './project-tree.tsx';
import { OwnedRepositoryFile } from './repository-file.tsx';

type RepositoryHistoryProps = {
  scope: RepositoryScope;
  /** Shows this one file at each commit. */
  path?: string;
  /** Where it lay before it was moved. */
  formerPaths?: readonly string[];
};

/** The commits of a repository, the newest first, with the files of the chosen one. */
export function RepositoryHistory({ path, formerPaths = [], ...props }: RepositoryHistoryProps) {
  const t = useT();
  const scope = useStableScope(props.scope);
  const revision = useRepositoryRevision(scope);
  // Undefined while the first page is being read, which shows the loading line; an empty list
  // means that the reading is over.
  const [commits, setCommits] = useState<readonly RepositoryCommit[]>();
  const [error, setError] = useState('');
  const { isBusy, failure, operate } = useOperation();
  const [chosen, setChosen] = useState<string>();
  const [refresh, setRefresh] = useState(0);
  const saved = useRepository(scope, refresh, chosen);
  // The counter goes into both the list's load key and useRepository, so one retry reads the
  // commits and the chosen snapshot again.
  const readAgain = () => setRefresh((count) => count + 1);

  useLoad(
    async (isWanted) => {
      // A failure is turned into an empty list with a message, so loading ends either way. The
      // message also keeps the view from saying that there are no commits yet.
      const [first, problem] = await repositoryRead<RepositoryCommit[]>(scope, '/history').then(
        (listed) => [listed, ''] as const,
        (failure: Error) => [[], failure.message] as const,
      );
      if (!isWanted()) return;
      // Replaces the whole list, so older pages fetched by readOlder are dropped when the revision
      // changes or a retry is made.
      setCommits(first);
      setError(problem);
    },
    [repositoryBase(scope), revision, refresh].join(':'),
  );

  const readOlder = (parent: string) =>
    operate(async () => {
      const older = await repositoryRead<RepositoryCommit[]>(scope, `/history?before=${parent}`);
      // Works from the list as it is when the answer arrives, as it may have been replaced during
      // the wait. Commits already listed are left out, because their oid is the React key and must
      // not occur twice.
      setCommits((listed = []) => {
        const known = new Set(listed.map(({ oid }) => oid));
        return [...listed, ...older.filter(({ oid }) => !known.has(oid))];
      });
    }, t('websites.OwnedRepositoryCouldNotLoadHistory'));

  // The parent of the last commit listed is where the next page starts. The very first commit has
  // none, and the button for older commits then goes away.
  const parent = commits?.at(-1)?.parent;
  const isThere = (name: string) => saved?.value?.files.some((file) => file.path === name);
  // Takes the first name that exists in the chosen snapshot. With path b.md and former path a.md,
  // a commit from before the move holds only a.md, so a.md is opened. If no name is found, or the
  // snapshot could not be read, path itself is used.
  const pathThen = path && ([path, ...formerPaths].find(isThere) ?? path);
  return (
    <div className="repository-history">
      <section aria-label={t('websites.OwnedRepositoryRepositoryCommits')}>
        {!commits && <Loading>{t('websites.OwnedRepositoryLoadingHistory')}</Loading>}
        {commits?.map(({ oid, message, created_at }) => (
          <button
            key={oid}
            type="button"
            className="row-button commit-row"
            aria-pressed={oid === chosen}
            onClick={() => setChosen(oid)}
          >
            <span className="truncate">{message.split('\n')[0]}</span>
            <span className="text-faint text-tiny">
              {formatDateTime(created_at)} · {oid.slice(0, 8)}
            </span>
          </button>
        ))}
        {commits?.length === 0 && !error && (
          <p className="text-muted">{t('websites.OwnedRepositoryNoCommitsYet')}</p>
        )}
        {parent && (
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => readOlder(parent)}>
            {t(isBusy ? 'websites.OwnedRepositoryLoading' : 'websites.OwnedRepositoryOlderCommits')}
          </Button>
        )}
        <Failure text={error || failure} {...(!commits?.length && { retry: readAgain })} />
      </section>
      <section>
        {pathThen && chosen && (saved?.value || saved?.error) ? (
          <OwnedRepositoryFile
            key={`${chosen} ${pathThen}`}
            scope={scope}
            path={pathThen}
            commit={chosen}
          />
        ) : (
          <>
            <p className="text-muted">
              {t(
                chosen
                  ? 'websites.OwnedRepositoryFilesInThisSavedVersion'
                  : 'websites.OwnedRepositoryChooseACommitToBrowseIts',
              )}
            </p>
            <Failure text={chosen && saved?.error} retry={readAgain} />
            {chosen && !saved?.value && !saved?.error && (
              <Loading>{t('websites.OwnedRepositoryLoadingSavedFiles')}</Loading>
            )}
            {chosen && saved?.value && (
              <HistoryFiles key={chosen} scope={scope} snapshot={saved.value} />
            )}
          </>
        )}
      </section>
    </div>
  );
}

type HistoryFilesProps = { scope: RepositoryScope; snapshot: RepositorySnapshot };

/**
 * Switches between the file tree of one snapshot and a single file from it. It is keyed by the
 * chosen commit where it is used, so another commit starts at the tree again.
 */
function HistoryFiles({ scope, snapshot }: HistoryFilesProps) {
  const t = useT();
  // The empty string stands for the tree, and the back button returns to it by setting just that.
  const [path, setPath] = useState('');
  if (!path)
    return <ProjectTree files={snapshot.files} query="" onOpen={(file) => setPath(file.path)} />;
  return (
    <>
      <Button variant="link" size="sm" onClick={() => setPath('')}>
        {t('websites.OwnedRepositoryBackToFiles')}
      </Button>
      <OwnedRepositoryFile
        key={path}
        scope={scope}
        path={path}
        {...(snapshot.head && { commit: snapshot.head })}
        onOpen={setPath}
      />
    </>
  );
}
