/*
 * Lets a person connect a website to one of the GitHub repositories their account can reach, or
 * create a new one. The list, the bound repository and the hints come from the `repository` prop;
 * this component holds just what is not saved yet, namely the search, the picked name and the
 * declined proposals. A proposal or a pick goes through `use`, which binds it and then clears the
 * pick, so that the display falls back to the bound name. When the website's repository is out of
 * this account's reach, that is explained first and the choice stays folded away until it is asked
 * for.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { KeptHere, useAccountConnections } from '../github/index.tsx';
import { BusyText, Button, classes, Failure, Loading, TextField } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import {
  CreateWebsiteRepository,
  noRepositoriesNote,
  RepositorySuggestion,
} from '../repositories/index.ts';
import { useOperation, useWorkspace } from '../window/index.ts';
import type { WebsiteRepository } from './use-repository.ts';

const AMBIGUOUS = 'Several repositories look related to this website, so nothing was preselected.';
/**
 * Limits the rows that are drawn, not the search: names are filtered before the cut, so typing
 * brings up a repository that stands beyond the first 50.
 */
const MOST_SHOWN = 50;

interface RepositoryStepProps {
  siteId: string;
  repository: WebsiteRepository;
  /** What the person's AI proposes. */
  suggested: string | undefined;
}

/** Which GitHub repository holds the website's code. */
export function RepositoryStep({ siteId, repository, suggested }: RepositoryStepProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { connection } = useAccountConnections();
  // Until the connection is known, `login` is empty and `gitHub` undefined, which leaves out the
  // link for creating a repository on GitHub.
  const { login = '', gitHub } = connection ?? {};
  const { isBusy, failure, operate } = useOperation();
  const { listed, hint, bound, present, isLoading, refresh } = repository;
  /** Somebody else's account reaches the website's repository. The person may still want another one. */
  const [wantsAnother, setWantsAnother] = useState(false);
  // Waits for the list, so that the notice does not appear while it is still unknown what the
  // account can reach. A null `present` means there is no repository to explain.
  const isClosed = listed !== undefined && !bound && present !== null;
  const isOffering = !isClosed || wantsAnother;
  const [query, setQuery] = useState('');
  const [picked, setPicked] = useState<string>();
  /** Those that the person did not want, of their AI's and of the service's proposals. */
  const [declined, setDeclined] = useState<readonly string[]>([]);
  const repositories = listed?.repositories ?? [];
  // An unsaved pick wins over the bound repository. That is why the pick has to be cleared after a
  // successful change: otherwise it would go on hiding the bound name.
  const chosen = picked ?? bound ?? undefined;
  // Case and outer spaces do not matter: " Shop " finds "acme/webshop". An empty search matches
  // everything.
  const matching = repositories.filter(({ name }) =>
    name.toLocaleLowerCase().includes(query.trim().toLocaleLowerCase()),
  );
  // The AI's proposal is a mere name, so it counts only if the loaded list contains it. While the
  // list is missing, nothing is offered from this source.
  const isOffered =
    suggested !== undefined &&
    !declined.includes(suggested) &&
    repositories.some(({ name }) => name === suggested);
  // The AI's proposal goes first, and the service's own has its turn once that is declined or not
  // in the list. Declining works by name, so a repository that both propose disappears with one
  // refusal. When both are declined, no suggestion is shown.
  const proposal = isOffered
    ? {
        repository: suggested,
        reason: t('onboarding.OnboardingGitHubSuggestedByTheWorkflowChat'),
      }
    : hint.suggestion && !declined.includes(hint.suggestion.repository)
      ? hint.suggestion
      : undefined;
  // With exactly one installation the link opens that installation's settings. With none or
  // several there is no single right one, so it opens the general install page, or the
  // connection's access page if no install address is known.
  const [installation, ...others] = listed?.installations ?? [];
  const accessPage =
    installation && !others.length
      ? installation.configureUrl
      : (listed?.installUrl ?? connection?.accessPage);
  // The buttons also wait for a running refresh, whereas the list of repositories is disabled just
  // while a binding is being saved.
  const isLocked = isBusy || isLoading;

  // If `bind` fails, the pick is not cleared, so the same choice can be tried again.
  const use = (name: string) =>
    operate(async () => {
      await repository.bind(name);
      setPicked(undefined);
    });

  // The button that saves the choice compares `chosen` with `bound ?? ''`. With nothing bound and
  // nothing picked the two differ, so the button is visible but disabled; once the bound
  // repository is the chosen one, the button goes and the connected note takes its place.
  return (
    <section
      aria-label={t('onboarding.OnboardingGitHubWebsiteRepository')}
      className="flex flex-col items-start gap-3"
    >
      <h2 className="font-semibold text-strong">
        {t('onboarding.OnboardingGitHubWebsiteRepository')}
      </h2>
      {isLoading && !listed && (
        <Loading>{t('onboarding.OnboardingGitHubLoadingRepositories')}</Loading>
      )}
      {isClosed && (
        <>
          <p className="break-words">
            {t('onboarding.repositoryClosed', {
              repository: present,
              login,
              owner: present.split('/')[0] ?? '',
            })}
          </p>
          {!wantsAnother && (
            <Button variant="outline" onClick={() => setWantsAnother(true)}>
              {t('onboarding.repositoryAnother')}
            </Button>
          )}
        </>
      )}
      {isOffering && !bound && proposal && (
        <RepositorySuggestion
          suggestion={proposal}
          disabled={isLocked}
          onConnect={() => use(proposal.repository)}
          onChooseAnother={() => setDeclined((known) => [...known, proposal.repository])}
        />
      )}
      {isOffering && !bound && hint.ambiguous && <p>{ownedCopy(AMBIGUOUS)}</p>}
      {isOffering && repositories.length > 0 && (
        <>
          <div className="w-full">
            <TextField
              type="search"
              label={t('onboarding.OnboardingGitHubSearchRepositories')}
              placeholder={t('onboarding.OnboardingGitHubTypeARepositoryName')}
              value={query}
              onChange={({ target }) => setQuery(target.value)}
            />
          </div>
          <fieldset
            disabled={isBusy}
            className="max-h-60 w-full overflow-auto rounded-md border border-line p-1"
          >
            <legend className="sr-only">{t('onboarding.OnboardingGitHubWebsiteRepository')}</legend>
            {matching.slice(0, MOST_SHOWN).map(({ id, name }) => (
              <label
                key={id}
                className={classes(
                  'flex min-h-7 items-center gap-2 rounded-sm px-2',
                  name === chosen && 'bg-active text-strong',
                )}
              >
                <input
                  type="radio"
                  name={`repository ${siteId}`}
                  checked={name === chosen}
                  onChange={() => setPicked(name)}
                />
                <span className="break-all">{name}</span>
              </label>
            ))}
            {!matching.length && (
              <p className="p-2 text-muted">
                {t('onboarding.OnboardingGitHubNoMatchingRepositories')}
              </p>
            )}
          </fieldset>
        </>
      )}
      {chosen && (
        <p className="break-all">
          {t('onboarding.OnboardingGitHubSelected')} {chosen}
        </p>
      )}
      {isOffering && listed && !repositories.length && !isLoading && (
        <p>{ownedCopy(noRepositoriesNote(login))}</p>
      )}
      {chosen && chosen === bound && (
        <p className="flex items-center gap-2">
          <Check className="size-4 text-ok" />
          {t('onboarding.OnboardingGitHubRepositoryConnected')}
        </p>
      )}
      {isOffering && repositories.length > 0 && chosen !== (bound ?? '') && (
        <Button disabled={isLocked || !chosen} onClick={() => chosen && use(chosen)}>
          <BusyText
            busy={isBusy}
            idle={t('onboarding.OnboardingGitHubUseThisRepository')}
            working={t('onboarding.OnboardingGitHubConnecting')}
          />
        </Button>
      )}
      {isOffering && !bound && (
        <CreateWebsiteRepository
          key={login}
          orgId={orgId}
          siteId={siteId}
          login={login}
          replaces={present}
          onCreated={(name) => {
            // An earlier pick would win over the new repository, so it is dropped first.
            setPicked(undefined);
            // The created repository is recorded with `setBound` instead of going through `bind`.
            repository.setBound(name);
            // The list was loaded before this repository existed, so it is fetched again.
            refresh();
          }}
          onRefused={refresh}
        />
      )}
      <KeptHere />
      <div className="flex flex-wrap gap-x-4">
        {accessPage && (
          <Button variant="link" size="sm" onClick={() => repository.openGitHub(accessPage)}>
            {t('onboarding.OnboardingGitHubManageRepositoryAccess')}
          </Button>
        )}
        {gitHub && (
          <Button variant="link" size="sm" onClick={() => repository.openGitHub(`${gitHub}/new`)}>
            {t('onboarding.OnboardingGitHubCreateInGitHub')}
          </Button>
        )}
        <Button variant="link" size="sm" disabled={isLocked} onClick={refresh}>
          <BusyText
            busy={isLoading}
            idle={t('onboarding.OnboardingGitHubRefreshRepositories')}
            working={t('onboarding.OnboardingGitHubRefreshing')}
          />
        </Button>
      </div>
      {listed && !isLoading && !failure && !repository.failure && (
        <p role="status" className="text-muted">
          {t('common.OnboardingGitHubRepositoryListRefreshedTemplate46', {
            value1: repositories.length,
          })}
        </p>
      )}
      <Failure text={failure || repository.failure} />
    </section>
  );
}
