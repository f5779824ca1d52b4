/*
 * Offers two ways to give a website its repository: a card that suggests an existing one, and a
 * form that makes a new private one. The card only reports which button was pressed. The form can
 * take two steps: create asks for the repository, and if the answer says that it is not bound yet,
 * the form remembers it and the same button turns into checkAccess. That step binds it once the
 * GitHub account lists it. Either way onCreated runs only after the repository is bound.
 */
import { useState } from 'react';
import { gitHubRequests, websiteSourceRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { Button, Failure, TextField } from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { useDraft, useOperation, useWorkspace } from '../../window/index.ts';

type RepositorySuggestionProps = {
  suggestion: { repository: string; reason: string };
  disabled: boolean;
  onConnect: () => void;
  onChooseAnother: () => void;
};

/** Offers the one repository that looks like the website's. */
export function RepositorySuggestion(props: RepositorySuggestionProps) {
  const { suggestion, disabled, onConnect, onChooseAnother } = props;
  const t = useT();
  return (
    <fieldset className="source-card" disabled={disabled}>
      <legend className="font-semibold text-strong">
        {t('websites.RepositorySuggestionIsThisTheOne')}
      </legend>
      <p className="text-strong">{suggestion.repository}</p>
      <p className="text-muted">{ownedCopy(suggestion.reason)}</p>
      <div className="flex flex-wrap gap-2">
        <Button size="sm" onClick={onConnect}>
          {t('websites.RepositorySuggestionConnectThisRepository')}
        </Button>
        <Button size="sm" variant="outline" onClick={onChooseAnother}>
          {t('websites.RepositorySuggestionChooseAnother')}
        </Button>
      </div>
    </fieldset>
  );
}

/** Named after the address, which differs for each website and has only letters that GitHub takes. */
const suggestedName = (url = '') => URL.parse(url)?.hostname.replace(/^www\./, '') ?? '';

type CreateWebsiteRepositoryProps = {
  orgId: string;
  siteId: string;
  login: string;
  /** The website's repository so far. */
  replaces: string | null;
  /** The new repository is the website's now. */
  onCreated: (repository: string) => void;
  /** What is shown may be outdated: a colleague may have given the website another one meanwhile. */
  onRefused: () => void;
};

/** Makes a private repository for the website, below the person's own account. */
export function CreateWebsiteRepository(props: CreateWebsiteRepositoryProps) {
  const { orgId, siteId, login, replaces, onCreated, onRefused } = props;
  const t = useT();
  const { data } = useWorkspace();
  const site = data.sites.find(({ id }) => id === siteId);
  const draft = useDraft(`repository:${siteId}`, () => ({
    name: login && `${login}/${suggestedName(site?.url)}`,
  }));
  const { name } = draft.fields;
  /** Made, but the service does not reach it yet. */
  const [created, setCreated] = useState<{ repository: string; installUrl?: string }>();
  const [notice, setNotice] = useState('');
  const { isBusy, failure, operate } = useOperation();
  const place = { org: orgId, site: siteId };
  // The repository to be replaced is sent only if there is one: with replaces null the body is
  // just the new repository, without a replaces field.
  const bodyOf = (repository: string) => ({ repository, ...(replaces && { replaces }) });

  async function create() {
    const answer = await ask(websiteSourceRequests.create, { ...place, body: bodyOf(name) });
    // Already bound, so there is no second step and no notice.
    if (answer.bound) return onCreated(answer.repository);
    const { repository, installUrl } = answer;
    setCreated({ repository, ...(installUrl && { installUrl }) });
    setNotice(
      answer.next ?? t('websites.CreateWebsiteRepositoryRepositoryCreatedAllowTrellaneAccessTo'),
    );
  }
  // Binds the repository that was made earlier, but only once it is in the freshly read list.
  // While it is missing, this ends without an error: the notice and perhaps a link are shown, and
  // the person can press again.
  async function checkAccess(repository: string) {
    const { repositories, installUrl } = await ask(gitHubRequests.repositories, { org: orgId });
    if (!repositories.some((known) => known.name === repository)) {
      // The order of the spreads matters: an installUrl that is already remembered wins over the
      // one just read, which only fills the gap when there was none.
      setCreated({ ...(installUrl && { installUrl }), ...created, repository });
      setNotice(t('websites.CreateWebsiteRepositoryRepositoryCreatedAllowTrellaneAccessIn'));
      return;
    }
    await ask(websiteSourceRequests.bind, { ...place, body: bodyOf(repository) });
    onCreated(repository);
  }
  // What the button does depends on created at the time of the press. Any failure, of whichever
  // request, first lets the parent read its data again and is then thrown on, since operate needs
  // it to show the failure.
  const act = () =>
    operate(async () => {
      await (created ? checkAccess(created.repository) : create()).catch((refusal) => {
        onRefused();
        throw refusal;
      });
      draft.saved();
    }, t('websites.CreateWebsiteRepositoryCouldNotCreateTheRepositoryRefresh'));

  // The text follows the same condition as act, so it names the step that a press will take, or
  // the one that is running.
  const label = created
    ? isBusy
      ? 'websites.CreateWebsiteRepositoryCheckingAccess'
      : 'websites.CreateWebsiteRepositoryCheckRepositoryAccess'
    : isBusy
      ? 'websites.CreateWebsiteRepositoryCreatingRepository'
      : 'websites.CreateWebsiteRepositoryCreatePrivateRepository';
  return (
    <form
      className="flex flex-col gap-2 self-stretch"
      onSubmit={(event) => {
        event.preventDefault();
        act();
      }}
    >
      <TextField
        label={t('websites.CreateWebsiteRepositoryNewPrivateRepository')}
        placeholder="owner/website-theme"
        disabled={isBusy}
        value={name}
        onChange={(event) => {
          // Without this, a press after editing would check access to the earlier repository,
          // because checkAccess uses the remembered name and not the field.
          draft.edit({ name: event.target.value });
          // Another name means another repository.
          setCreated(undefined);
          setNotice('');
        }}
      />
      <Button
        type="submit"
        variant="outline"
        size="sm"
        className="self-start"
        disabled={isBusy || !/^[\w.-]+\/[\w.-]+$/.test(name)}
      >
        {t(label)}
      </Button>
      {notice && <p role="status">{notice}</p>}
      <Failure text={failure} />
      {created?.installUrl && (
        <a href={created.installUrl} target="_blank" rel="noopener noreferrer">
          {t('websites.CreateWebsiteRepositoryAllowRepositoryAccessInGitHub')}
        </a>
      )}
    </form>
  );
}
