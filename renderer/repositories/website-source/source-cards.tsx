/*
 * Lays out up to three cards about where a website's source stands, all read from the one object
 * that the explorer passes in. The cards appear independently, each as soon as its own part is
 * known, so one slow or failed read does not hold back the others. Nothing is kept here: the
 * buttons call the actions of that object or the handlers of the parent.
 */
import type { ReactNode } from 'react';
import { Button, Failure } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import type { ShownSource } from './use-source.ts';

type SourceCardsProps = {
  shown: ShownSource;
  /**
   * Can be reached only while a GitHub account is connected and nothing is running; otherwise the
   * button is disabled.
   */
  onChoose: () => void;
  onGitHubSettings: (() => void) | undefined;
};

/** The website's repository, its files on this computer and the GitHub account, side by side. */
export function SourceCards({ shown, onChoose, onGitHubSettings }: SourceCardsProps) {
  const t = useT();
  // The first card takes branch and revision from tree, with the revision cut to eight characters,
  // and falls back to the branch of missing when there is no tree. In the second, upToDate has
  // three cases: true and false each have a text, and anything else shows just the branch. Only
  // false offers the update, which calls getFiles with true.
  const { status, missing, tree, repository, gitHub, isBusy } = shown;
  return (
    <div className="source-cards">
      {shown.isKnown && (
        <Card label={t('websites.RepositoryExplorerRepository')}>
          <p className="truncate text-strong">
            {repository ?? t('websites.RepositoryExplorerNotChosen')}
          </p>
          {tree ? (
            <p className="text-muted">
              {tree.branch} · {tree.revision.slice(0, 8)}
            </p>
          ) : (
            missing && <p className="text-muted">{missing.branch}</p>
          )}
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy || !gitHub.value?.connected}
            onClick={onChoose}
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
            <Button variant="outline" size="sm" disabled={isBusy} onClick={shown.reveal}>
              {t('websites.RepositoryExplorerShowInFinder')}
            </Button>
            {status.upToDate === false && (
              <Button size="sm" disabled={isBusy} onClick={() => shown.getFiles(true)}>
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
  );
}

/**
 * The label is both the visible heading and the name of the section for screen readers.
 */
const Card = ({ label, children }: { label: string; children: ReactNode }) => (
  <section className="source-card" aria-label={label}>
    <h2 className="text-muted text-small">{label}</h2>
    {children}
  </section>
);
