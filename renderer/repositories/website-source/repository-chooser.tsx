/*
 * Shows a dialog in which one of the repositories that the GitHub account reaches is picked for a
 * website, or a new one is made. It reads two things, the list of repositories and the website's
 * present binding, and compares them by id to mark the present one. A pick stays local until the
 * button in the footer hands it to onUse together with the name it replaces. The form for a new
 * repository gets the same name, and has both read again when it is refused.
 */
import { useState } from 'react';
import { gitHubRequests, websiteSourceRequests } from '../../../shared/cloud/index.ts';
import { useRemote } from '../../cloud/index.ts';
import { useAccountConnections } from '../../github/index.tsx';
import { Button, Failure, Input, Loading, Modal } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { CreateWebsiteRepository } from './create-repository.tsx';

type RepositoryChooserProps = {
  orgId: string;
  siteId: string;
  /** The website's repository so far. */
  current: string | undefined;
  isBusy: boolean;
  error: string;
  /**
   * The second argument is the name of the repository bound so far, as this dialog last read it,
   * or null if there is none.
   */
  onUse: (repository: string, replaces: string | null) => void;
  onCreated: () => void;
  onClose: () => void;
};

export function noRepositoriesNote(login: string) {
  const missing = login
    ? `GitHub account @${login} has no repositories authorized for Trellane.`
    : 'The connected GitHub account has no repositories authorized for Trellane.';
  return `${missing} Choose Manage repository access to allow the repository, then refresh.`;
}

/** The repositories that the person's GitHub account reaches, one of them to be the website's. */
export function RepositoryChooser(props: RepositoryChooserProps) {
  const { orgId, siteId, current, isBusy, error, onUse, onCreated, onClose } = props;
  const t = useT();
  const [filter, setFilter] = useState('');
  const [picked, setPicked] = useState<string>();
  // The person may have let Trellane into more of them, when they come back.
  const listed = useRemote(gitHubRequests.repositories, { org: orgId }, { atFocus: true });
  /** The website's present one. Its name may be another's, too. */
  const bound = useRemote(websiteSourceRequests.binding, { org: orgId, site: siteId });
  const failure = listed.error || bound.error;
  // Reads both again even if only one failed, because the mark in the list and the replaced name
  // depend on the two together.
  function readAgain() {
    listed.reload();
    bound.reload();
  }

  // Tells an empty list from one that is not read yet. Without it the note about missing
  // repositories would show while loading.
  const isKnown = listed.value !== undefined && bound.value !== undefined;
  const { repositories = [], login = '', installUrl } = listed.value ?? {};
  // A repository without an id is known here by its name. That matches no id in the list, so one
  // of the same name at GitHub is not taken for the present one and can still be picked.
  const boundId = bound.value?.id ?? bound.value?.repository;
  const replaces = bound.value?.repository ?? null;
  // The person's pick comes before the present repository. It is looked up in the whole list and
  // not in the filtered one, so it stays chosen when the filter hides it. Until something is
  // picked, the present one is marked and the button stays disabled, as there is nothing to
  // change.
  const chosen = repositories.find(({ id }) => id === (picked ?? boundId));
  const { connection } = useAccountConnections();
  // Only with a GitHub connection and a bound repository that has no id does the dialog explain
  // that the present one is kept elsewhere.
  const isKeptBesideGitHub = connection?.gitHub && bound.value?.repository && !bound.value.id;
  const shown = repositories.filter(({ name }) =>
    name.toLowerCase().includes(filter.trim().toLowerCase()),
  );
  return (
    <Modal
      title={t(
        current
          ? 'websites.RepositoryExplorerChangeRepository'
          : 'websites.RepositoryExplorerChooseRepository',
      )}
      busy={isBusy}
      onClose={onClose}
      footer={
        <>
          {installUrl && (
            <Button
              variant="link"
              className="me-auto"
              onClick={() => window.open(installUrl, '_blank', 'noopener,noreferrer')}
            >
              {t('common.GitHubConnectionManageRepositoryAccess')}
            </Button>
          )}
          <Button
            disabled={isBusy || !chosen || chosen.id === boundId}
            onClick={() => chosen && onUse(chosen.name, replaces)}
          >
            {t('websites.RepositoryExplorerUseThisRepository')}
          </Button>
        </>
      }
    >
      <Input
        type="search"
        aria-label={t('websites.RepositoryExplorerFilterRepositories')}
        placeholder={t('websites.RepositoryExplorerFilterRepositories')}
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
      />
      <Failure text={failure} retry={readAgain} />
      {!isKnown && !failure && (
        <Loading>{t('websites.RepositoryExplorerLoadingRepositories')}</Loading>
      )}
      <fieldset className="flex flex-col gap-1">
        <legend className="sr-only">
          {t('websites.RepositoryExplorerWebsiteGitHubRepository')}
        </legend>
        {shown.map(({ id, name, branch }) => (
          <label key={id} className="flex items-center gap-2">
            <input
              type="radio"
              name="repository"
              checked={id === chosen?.id}
              onChange={() => setPicked(id)}
            />
            <span className="text-strong">{name}</span>
            <span className="text-faint">{branch}</span>
          </label>
        ))}
      </fieldset>
      {isKeptBesideGitHub && <p className="text-muted">{t('common.repositoryKeptHere')}</p>}
      <Failure text={error || (isKnown && !repositories.length && noRepositoriesNote(login))} />
      {login && (
        <CreateWebsiteRepository
          orgId={orgId}
          siteId={siteId}
          login={login}
          replaces={replaces}
          onCreated={onCreated}
          onRefused={readAgain}
        />
      )}
    </Modal>
  );
}
