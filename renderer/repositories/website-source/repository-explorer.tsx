/*
 * Shows a website's repository and its files, with the ways to choose a repository, connect GitHub
 * and get the files onto this computer. Explorer takes its data and actions from useSource and
 * passes that one object on to the cards, the file list and the way to GitHub, so they all show
 * the same state. It keeps only two things itself: whether the chooser is open, and whether the
 * suggestion was declined. It has a full and a short form, and the chooser opens only in the full
 * one.
 */
import { Settings } from 'lucide-react';
import { useState } from 'react';
import { KeptHere } from '../../github/index.tsx';
import { Button, Failure, IconButton, Loading } from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { RepositorySuggestion } from './create-repository.tsx';
import { RepositoryChooser } from './repository-chooser.tsx';
import { SourceCards } from './source-cards.tsx';
import { SourceFiles } from './source-files.tsx';
import { type ShownSource, useSource } from './use-source.ts';

type RepositoryExplorerProps = {
  orgId: string;
  siteId: string;
  /** The website's address, which names a new copy's folder. */
  address: string;
  query: string;
  refreshKey: unknown;
  /** The short form leads there to choose a repository; without it the choice is made here. */
  onRepositorySettings?: () => void;
  /**
   * Without it the GitHub card has no settings button.
   */
  onGitHubSettings?: () => void;
};

/** The files of a website's own repository, on this computer where the app runs there. */
export const RepositoryExplorer = (props: RepositoryExplorerProps) => (
  // Nothing that was begun for one website shows at another.
  <Explorer key={`${props.orgId} ${props.siteId}`} {...props} />
);

function Explorer(props: RepositoryExplorerProps) {
  const { orgId, siteId, query, refreshKey, onRepositorySettings, onGitHubSettings } = props;
  const t = useT();
  const shown = useSource(props, refreshKey);
  const { status, missing, hint, isUnbound, isDisconnected, tree, gitHub, isBusy, failure } = shown;
  // The handler alone decides the form. The short one has a header with a settings button in place
  // of the cards, and shows neither the suggestion nor the note about several candidates.
  const isCompact = onRepositorySettings !== undefined;
  const [isChoosing, setChoosing] = useState(false);
  // Stays true once another repository was asked for, so closing the chooser does not bring the
  // suggestion back. It starts anew when the key above changes with the website.
  const [choosesOther, setChoosesOther] = useState(false);
  // The failure is cleared on opening as well as on closing, because one text serves two places:
  // inside the chooser while it is open, and on the page otherwise. An old message would turn up
  // in the other place.
  function choose(isNow: boolean) {
    shown.setFailure('');
    setChoosing(isNow);
  }
  // Serves both the suggestion and the chooser. The suggestion passes null, as it replaces
  // nothing, and for it the closing of the chooser has no effect.
  const use = (repository: string, replaces: string | null) =>
    shown.use(repository, replaces, () => setChoosing(false));

  return (
    <div className="source-explorer">
      {!isCompact && hint?.suggestion && !choosesOther && (
        <RepositorySuggestion
          suggestion={hint.suggestion}
          disabled={isBusy}
          onConnect={() => hint.suggestion && use(hint.suggestion.repository, null)}
          onChooseAnother={() => {
            setChoosesOther(true);
            choose(true);
          }}
        />
      )}
      {isCompact ? (
        <header className="flex items-center gap-2">
          <span className="flex-1 truncate text-muted">
            {shown.repository ?? (isUnbound && t('websites.RepositoryExplorerNoRepositoryChosen'))}
          </span>
          <IconButton
            label={t('websites.RepositoryExplorerRepositorySettings')}
            onClick={onRepositorySettings}
          >
            <Settings />
          </IconButton>
        </header>
      ) : (
        <SourceCards
          shown={shown}
          onChoose={() => choose(true)}
          onGitHubSettings={onGitHubSettings}
        />
      )}
      {isCompact && <Failure text={status?.bound && status.problem} />}
      <Failure text={shown.readError} retry={shown.reload} />
      <Failure
        text={gitHub.error}
        retry={gitHub.reload}
        retryText={t('websites.RepositoryExplorerRetryGitHubStatus')}
      />
      <Failure text={!isChoosing && failure} />
      <Failure text={shown.opening.failure} />
      {!shown.isKnown && !shown.readError && (
        <Loading>{t('websites.RepositoryExplorerLoadingWebsiteFiles')}</Loading>
      )}
      {missing && (
        <div className="flex flex-col items-start gap-2">
          <p className="text-muted">
            {missing.problem
              ? ownedCopy(missing.problem)
              : t('websites.RepositoryExplorerTheWebsiteSFilesAreNot')}
          </p>
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            onClick={() => shown.getFiles(false)}
          >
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
        <WayToGitHub shown={shown} isCompact={isCompact} />
      )}
      {tree && <SourceFiles shown={shown} tree={tree} query={query} />}
      {(isBusy || shown.opening.isBusy) && (
        <Loading>{t('websites.RepositoryExplorerLoading')}</Loading>
      )}
      {isChoosing && (
        <RepositoryChooser
          orgId={orgId}
          siteId={siteId}
          current={shown.repository}
          isBusy={isBusy}
          error={failure}
          onUse={use}
          onCreated={() => {
            // The form calls this only after the repository is bound, so use is not called again
            // here. It remains to close the chooser and let shown.tellAll run.
            setChoosing(false);
            shown.tellAll();
          }}
          onClose={() => choose(false)}
        />
      )}
    </div>
  );
}

/** For whoever has no GitHub account here, or none that reaches a repository for this website. */
function WayToGitHub({ shown, isCompact }: { shown: ShownSource; isCompact: boolean }) {
  // The short form shows this only while GitHub is disconnected; the full form also shows it when
  // the website has no repository yet.
  const t = useT();
  // The parts do not exclude each other: the button to connect stays while a link to continue the
  // authorization is shown. The link to the access page needs a GitHub connection with such a
  // page, and is left out of the short form.
  const { gitHub, authorization, isDisconnected, isBusy } = shown;
  return (
    <div className="flex flex-col items-start gap-2">
      {isDisconnected && (
        <Button variant="outline" disabled={isBusy} onClick={shown.connectGitHub}>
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
  );
}
