import { useState } from 'react';
import {
  type AnswerOf,
  gitHubRequests,
  websiteSourceRequests,
} from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { useAccountConnections } from '../../github/index.tsx';
import { Button, Failure, Input, Loading, Modal } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useLoad, useWindowEvent } from '../../window/index.ts';
import { CreateWebsiteRepository } from './create-repository.tsx';

type RepositoryChooserProps = {
  orgId: string;
  siteId: string;
  /** The website's repository so far. */
  current: string | undefined;
  isBusy: boolean;
  error: string;
  onUse: (repository: string) => void;
  onCreated: () => void;
  onClose: () => void;
};

interface Known {
  listed: AnswerOf<typeof gitHubRequests.repositories>;
  /** The website's present one. Its name may be another's, too. */
  bound: AnswerOf<typeof websiteSourceRequests.binding>;
}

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
  const [known, setKnown] = useState<Known>();
  const [failure, setFailure] = useState('');
  const [filter, setFilter] = useState('');
  const [picked, setPicked] = useState<string>();
  const [visits, setVisits] = useState(0);
  useLoad(async (isWanted) => {
    try {
      const [listed, bound] = await Promise.all([
        ask(gitHubRequests.repositories, { org: orgId }),
        ask(websiteSourceRequests.binding, { org: orgId, site: siteId }),
      ]);
      if (!isWanted()) return;
      setKnown({ listed, bound });
      setFailure('');
    } catch (reason) {
      if (isWanted()) setFailure((reason as Error).message || 'Could not load repositories.');
    }
  }, `${orgId} ${siteId} ${visits}`);
  const readAgain = () => setVisits((count) => count + 1);
  // The person may have let Trellane into more of them.
  useWindowEvent('focus', readAgain);

  const { repositories = [], login = '', installUrl } = known?.listed ?? {};
  const boundId = known?.bound.id ?? known?.bound.repository;
  const chosen = repositories.find(({ id }) => id === (picked ?? boundId));
  const { connection } = useAccountConnections();
  const isKeptBesideGitHub = connection?.gitHub && known?.bound.repository && !known.bound.id;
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
            onClick={() => chosen && onUse(chosen.name)}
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
      {!known && !failure && (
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
      <Failure text={error || (known && !repositories.length && noRepositoriesNote(login))} />
      {login && (
        <CreateWebsiteRepository
          orgId={orgId}
          siteId={siteId}
          login={login}
          onCreated={onCreated}
        />
      )}
    </Modal>
  );
}
