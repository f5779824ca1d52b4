import { useState } from 'react';
import { type AnswerOf, gitHubRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { Button, Failure, Input, Loading, Modal } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useLoad } from '../../window/index.ts';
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

type Answer = AnswerOf<typeof gitHubRequests.repositories>;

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
  const [answer, setAnswer] = useState<Answer>();
  const [failure, setFailure] = useState('');
  const [filter, setFilter] = useState('');
  const [chosen, setChosen] = useState(current);
  useLoad(async (isWanted) => {
    const next = await ask(gitHubRequests.repositories, { org: orgId }).catch((reason: Error) => {
      if (isWanted()) setFailure(reason.message || 'Could not load repositories.');
    });
    if (isWanted() && next) setAnswer(next);
  }, orgId);

  const { repositories = [], login = '' } = answer ?? {};
  const shown = repositories.filter(({ name }) =>
    name.toLowerCase().includes(filter.trim().toLowerCase()),
  );
  const problem =
    failure || error || (answer && !repositories.length ? noRepositoriesNote(login) : '');
  return (
    <Modal
      title={t(
        current
          ? 'websites.RepositoryExplorerChangeRepository'
          : 'websites.RepositoryExplorerChooseRepository',
      )}
      busy={isBusy}
      onClose={onClose}
    >
      <Input
        type="search"
        aria-label={t('websites.RepositoryExplorerFilterRepositories')}
        placeholder={t('websites.RepositoryExplorerFilterRepositories')}
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
      />
      {!answer && !problem && (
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
              checked={name === chosen}
              onChange={() => setChosen(name)}
            />
            <span className="text-strong">{name}</span>
            <span className="text-faint">{branch}</span>
          </label>
        ))}
      </fieldset>
      <Failure text={problem} />
      <Button
        className="self-start"
        disabled={isBusy || !chosen || chosen === current}
        onClick={() => chosen && onUse(chosen)}
      >
        {t('websites.RepositoryExplorerUseThisRepository')}
      </Button>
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
