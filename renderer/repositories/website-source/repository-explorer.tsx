import { Settings } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type {
  SourceFile,
  SourceSearch,
  SourceTree,
  WebsiteSourceStatus,
} from '../../../shared/bridge/index.ts';
import {
  type AnswerOf,
  accountRequests,
  gitHubRequests,
  websiteSourceRequests,
} from '../../../shared/cloud/index.ts';
import type { LabelKey } from '../../../shared/texts/index.ts';
import {
  answerAfter,
  ask,
  keepAnswer,
  keptAnswer,
  tellChanged,
  useChange,
  useRemote,
} from '../../cloud/index.ts';
import { KeptHere } from '../../github/index.tsx';
import { Button, Failure, IconButton, Loading, LongText, Modal } from '../../kit/index.ts';
import { errorText, ownedCopy, useT } from '../../language/index.ts';
import { appActionEvent, useLoad, useOperation, useWindowEvent } from '../../window/index.ts';
import { ProjectTree } from '../index.ts';
import { RepositorySuggestion } from './create-repository.tsx';
import { RepositoryChooser } from './repository-chooser.tsx';
import { websiteSource } from './source.ts';

const NEEDS_REPOSITORY = 'Choose the GitHub repository for this website.';
const SEARCH_DELAY = 400;

type RepositoryExplorerProps = {
  orgId: string;
  siteId: string;
  /** The website's address, which names a new copy's folder. */
  address: string;
  query: string;
  refreshKey: unknown;
  /** The short form leads there to choose a repository; without it the choice is made here. */
  onRepositorySettings?: () => void;
  onGitHubSettings?: () => void;
};

type Source = {
  status?: WebsiteSourceStatus;
  tree?: SourceTree;
  /** It is known that the website has no repository. */
  isUnbound?: boolean;
  /** What may be the repository of a website that has none. */
  hint?: Suggestion;
};
type Suggestion = AnswerOf<typeof websiteSourceRequests.suggestion>;

/** The files of a website's own repository, on this computer where the app runs there. */
export const RepositoryExplorer = (props: RepositoryExplorerProps) => (
  // Nothing that was begun for one website shows at another.
  <Explorer key={`${props.orgId} ${props.siteId}`} {...props} />
);

function Explorer(props: RepositoryExplorerProps) {
  const { orgId, siteId, address, query, refreshKey, onRepositorySettings, onGitHubSettings } =
    props;
  const t = useT();
  const source = websiteSource(orgId, siteId);
  const isCompact = onRepositorySettings !== undefined;
  const [refresh, setRefresh] = useState(0);
  const place = `source of ${orgId} ${siteId}`;
  /** As it was read last, which stays until it is known anew; nothing before. */
  const [known, setKnown] = useState(keptAnswer(place) as Source | undefined);
  const [readError, setReadError] = useState('');
  const { isBusy, failure, setFailure, operate } = useOperation();
  /** Files can be read while a newer state of all of them comes, which may take minutes. */
  const opening = useOperation();
  const [isChoosing, setChoosing] = useState(false);
  const [file, setFile] = useState<SourceFile>();
  const [choosesOther, setChoosesOther] = useState(false);
  const [authorization, setAuthorization] = useState('');
  const reload = () => setRefresh((count) => count + 1);
  /** The panel and the settings may both show them. */
  const tellAll = () => tellChanged(websiteSourceRequests.binding, { org: orgId, site: siteId });
  const gitHub = useRemote(accountRequests.gitHubConnection, {});
  const isDisconnected = gitHub.value?.connected === false;
  const key = [orgId, siteId, refresh, refreshKey, isDisconnected].join(':');

  useLoad(async (isWanted) => {
    function store(next: Source) {
      if (!isWanted()) return;
      keepAnswer(place, next);
      setKnown(next);
      setReadError('');
    }
    try {
      const status = source.isLocal ? await source.status() : undefined;
      const tree = status?.bound === false ? undefined : await source.tree();
      store({ ...(status && { status }), ...(tree && { tree }) });
    } catch (failure) {
      const sentence = errorText(failure) || 'Could not load the repository.';
      if (sentence !== ownedCopy(NEEDS_REPOSITORY)) {
        if (!isWanted()) return;
        setKnown(answerAfter(place, failure) as Source | undefined);
        setReadError(sentence);
        return;
      }
      store({ isUnbound: true });
      const hint = await ask(websiteSourceRequests.suggestion, { org: orgId, site: siteId }).catch(
        () => undefined,
      );
      if (hint) store({ isUnbound: true, hint });
    }
  }, key);
  useWindowEvent(appActionEvent, (action: { kind: string; orgId: string; siteId: string }) => {
    if (action.kind === 'refresh' && action.orgId === orgId && action.siteId === siteId) reload();
  });
  useChange(websiteSourceRequests.binding, { org: orgId, site: siteId }, reload);

  const isLoading = !known && !readError;
  const { status, hint, isUnbound = false } = known ?? {};
  const isMissing = status?.bound === false;
  const tree = isDisconnected ? undefined : known?.tree;
  const repository = known?.tree?.repository ?? (isMissing ? status.repository : undefined);
  const search = useSourceSearch(source, query, tree && key);

  function choose(isNow: boolean) {
    setFailure('');
    setChoosing(isNow);
  }
  const use = (wanted: string) =>
    operate(async () => {
      const body = { repository: wanted };
      await ask(websiteSourceRequests.bind, { org: orgId, site: siteId, body });
      setChoosing(false);
      tellAll();
    }, 'Could not connect repository.');
  const getFiles = (update: boolean) =>
    operate(async () => {
      opening.setFailure('');
      await source.get(address, update);
      tellAll();
    }, 'Could not get the files.');
  const connect = () =>
    operate(async () => {
      const { url } = await ask(gitHubRequests.connect, { org: orgId });
      setAuthorization(url);
      window.open(url, '_blank', 'noopener,noreferrer');
    }, 'Could not connect GitHub.');

  const term = query.trim().toLowerCase();
  const excerpts = new Map(search.answer?.matches?.map(({ path, excerpt }) => [path, excerpt]));
  const found = new Set([...(search.answer?.paths ?? []), ...excerpts.keys()]);
  const files = (tree?.files ?? [])
    .filter(({ path }) => path.toLowerCase().includes(term) || found.has(path))
    .map(({ path }) => ({ path, excerpt: excerpts.get(path) ?? '' }));

  return (
    <div className="source-explorer">
      {!isCompact && hint?.suggestion && !choosesOther && (
        <RepositorySuggestion
          suggestion={hint.suggestion}
          disabled={isBusy}
          onConnect={() => hint.suggestion && use(hint.suggestion.repository)}
          onChooseAnother={() => {
            setChoosesOther(true);
            choose(true);
          }}
        />
      )}
      {isCompact ? (
        <header className="flex items-center gap-2">
          <span className="flex-1 truncate text-muted">
            {repository ?? (isUnbound && t('websites.RepositoryExplorerNoRepositoryChosen'))}
          </span>
          <IconButton
            label={t('websites.RepositoryExplorerRepositorySettings')}
            onClick={onRepositorySettings}
          >
            <Settings />
          </IconButton>
        </header>
      ) : (
        <div className="source-cards">
          {known && (
            <Card label={t('websites.RepositoryExplorerRepository')}>
              <p className="truncate text-strong">
                {repository ?? t('websites.RepositoryExplorerNotChosen')}
              </p>
              {tree ? (
                <p className="text-muted">
                  {tree.branch} · {tree.revision.slice(0, 8)}
                </p>
              ) : (
                isMissing && <p className="text-muted">{status.branch}</p>
              )}
              <Button
                variant="outline"
                size="sm"
                disabled={isBusy || !gitHub.value?.connected}
                onClick={() => choose(true)}
              >
                {t(
                  repository
                    ? 'websites.RepositoryExplorerChangeRepository'
                    : 'websites.RepositoryExplorerChooseRepository',
                )}
              </Button>
            </Card>
          )}
          {status?.bound && (
            <Card label={t('websites.RepositoryExplorerOnThisComputer')}>
              <p className="break-all">{status.path}</p>
              <p className="text-muted">
                {status.upToDate === true
                  ? t('common.RepositoryExplorerUpToDateWithTemplate80', {
                      value1: status.branch ?? 'main',
                    })
                  : status.upToDate === false
                    ? t('websites.RepositoryExplorerTheRepositoryHasNewerChanges')
                    : status.branch}
              </p>
              <Failure text={status.problem} />
              <div className="flex gap-2">
                <Button
                  variant="outline"
                  size="sm"
                  disabled={isBusy}
                  onClick={() => operate(source.reveal, 'Could not open the folder.')}
                >
                  {t('websites.RepositoryExplorerShowInFinder')}
                </Button>
                {status.upToDate === false && (
                  <Button size="sm" disabled={isBusy} onClick={() => getFiles(true)}>
                    {t('websites.RepositoryExplorerUpdate')}
                  </Button>
                )}
              </div>
            </Card>
          )}
          {gitHub.value && (
            <Card label="GitHub">
              <p className="text-strong">
                {gitHub.value.connected
                  ? gitHub.value.login
                  : t('websites.RepositoryExplorerNotConnected')}
              </p>
              {onGitHubSettings && (
                <Button variant="outline" size="sm" onClick={onGitHubSettings}>
                  {t('websites.RepositoryExplorerSettings')}
                </Button>
              )}
            </Card>
          )}
        </div>
      )}
      {isCompact && <Failure text={status?.bound && status.problem} />}
      <Failure text={readError} retry={reload} />
      <Failure
        text={gitHub.error}
        retry={gitHub.reload}
        retryText={t('websites.RepositoryExplorerRetryGitHubStatus')}
      />
      <Failure text={!isChoosing && failure} />
      <Failure text={opening.failure} />
      {isLoading && <Loading>{t('websites.RepositoryExplorerLoadingWebsiteFiles')}</Loading>}
      {isMissing && (
        <div className="flex flex-col items-start gap-2">
          <p className="text-muted">
            {status.problem
              ? ownedCopy(status.problem)
              : t('websites.RepositoryExplorerTheWebsiteSFilesAreNot')}
          </p>
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => getFiles(false)}>
            {t('websites.RepositoryExplorerGetTheFilesOnThisComputer')}
          </Button>
        </div>
      )}
      {!isCompact && hint?.ambiguous && (
        <p className="text-muted">
          {ownedCopy(
            'Several repositories look related to this website, so nothing was preselected.',
          )}
        </p>
      )}
      {(isDisconnected || (isUnbound && !isCompact)) && (
        <div className="flex flex-col items-start gap-2">
          {isDisconnected && (
            <Button variant="outline" disabled={isBusy} onClick={connect}>
              {t('websites.RepositoryExplorerConnectGitHub')}
            </Button>
          )}
          {authorization && (
            <p>
              <a href={authorization} target="_blank" rel="noopener noreferrer">
                {t('websites.RepositoryExplorerContinueGitHubAuthorization')}
              </a>
              {t('websites.RepositoryExplorerThenChooseARepositoryBelow')}
            </p>
          )}
          {!isCompact && <KeptHere />}
          {!isCompact && gitHub.value?.gitHub && gitHub.value.accessPage && (
            <a href={gitHub.value.accessPage} target="_blank" rel="noopener noreferrer">
              {t('websites.RepositoryExplorerChooseRepositoriesForTrellaneInGitHub')}
            </a>
          )}
        </div>
      )}
      {tree && (
        <>
          {search.note && <p className="text-muted text-small">{t(search.note)}</p>}
          {search.isSearching && (
            <Loading className="text-small">
              {t('websites.RepositoryExplorerSearchingFileContents')}
            </Loading>
          )}
          <ProjectTree
            files={files}
            query=""
            pending={search.isSearching}
            emptyLabel={t(
              term
                ? 'websites.RepositoryExplorerNoMatchingFiles'
                : 'websites.RepositoryExplorerNoFilesYet',
            )}
            onOpen={({ path }) =>
              opening.operate(
                async () => setFile(await source.file(path, tree.revision)),
                'Could not open file.',
              )
            }
          />
        </>
      )}
      {(isBusy || opening.isBusy) && <Loading>{t('websites.RepositoryExplorerLoading')}</Loading>}
      {isChoosing && (
        <RepositoryChooser
          orgId={orgId}
          siteId={siteId}
          current={repository}
          isBusy={isBusy}
          error={failure}
          onUse={use}
          onCreated={() => {
            setChoosing(false);
            tellAll();
          }}
          onClose={() => choose(false)}
        />
      )}
      {file && (
        <Modal
          title={file.path}
          description={`${tree?.repository ?? ''} · ${file.revision.slice(0, 8)}`}
          onClose={() => setFile(undefined)}
        >
          <LongText className="file-text">{file.content}</LongText>
        </Modal>
      )}
    </div>
  );
}

const Card = ({ label, children }: { label: string; children: ReactNode }) => (
  <section className="source-card" aria-label={label}>
    <h2 className="text-muted text-small">{label}</h2>
    {children}
  </section>
);

/** Searches the texts of the files, a moment after the last letter. */
function useSourceSearch(
  source: ReturnType<typeof websiteSource>,
  query: string,
  treeKey: string | undefined,
) {
  const [state, setState] = useState<{ key: string; answer?: SourceSearch }>();
  const key = `${treeKey}:${query}`;
  const isWantedAtAll = treeKey !== undefined && query.trim() !== '';
  useLoad(async (isWanted) => {
    if (!isWantedAtAll) return;
    await new Promise((resolve) => setTimeout(resolve, SEARCH_DELAY));
    if (!isWanted()) return;
    const answer = await source.search(query).catch(() => undefined);
    if (isWanted()) setState({ key, ...(answer && { answer }) });
  }, key);
  const now = isWantedAtAll && state?.key === key ? state : undefined;
  return {
    answer: now?.answer,
    isSearching: isWantedAtAll && !now,
    note: now && noteOf(now.answer, source.isLocal),
  };
}

function noteOf(answer: SourceSearch | undefined, isLocal: boolean): LabelKey | undefined {
  if (!answer) return 'websites.RepositoryExplorerContentSearchIsUnavailableShowingFilename';
  if (!answer.incomplete) return undefined;
  if (isLocal) return 'websites.RepositoryExplorerTheSearchStoppedEarlyShowingThe';
  return answer.paths?.length || answer.matches?.length
    ? 'websites.RepositoryExplorerContentMatchesAreLimitedToThe'
    : 'websites.RepositoryExplorerGitHubHasNotFinishedIndexingThis';
}
