import { useState } from 'react';
import type { SourceTree, WebsiteSourceStatus } from '../../../shared/bridge/index.ts';
import {
  type AnswerOf,
  accountRequests,
  gitHubRequests,
  websiteSourceRequests,
} from '../../../shared/cloud/index.ts';
import {
  answerAfter,
  ask,
  keepAnswer,
  keptAnswer,
  tellChanged,
  useChange,
  useRemote,
} from '../../cloud/index.ts';
import { errorText, ownedCopy } from '../../language/index.ts';
import { appActionEvent, useLoad, useOperation, useWindowEvent } from '../../window/index.ts';
import { websiteSource } from './source.ts';

const NEEDS_REPOSITORY = 'Choose the GitHub repository for this website.';

interface Known {
  status?: WebsiteSourceStatus;
  tree?: SourceTree;
  /** It is known that the website has no repository. */
  isUnbound?: boolean;
  /** What may be the repository of a website that has none. */
  hint?: AnswerOf<typeof websiteSourceRequests.suggestion>;
}

interface Place {
  orgId: string;
  siteId: string;
  /** The website's address, which names a new copy's folder. */
  address: string;
}

export type ShownSource = ReturnType<typeof useSource>;

/** What is known of a website's repository and its files, and all that a person can do about it. */
export function useSource({ orgId, siteId, address }: Place, refreshKey: unknown) {
  const site = { org: orgId, site: siteId };
  const source = websiteSource(orgId, siteId);
  const keptAs = `source of ${orgId} ${siteId}`;
  /** As it was read last, which stays until it is known anew; nothing before. */
  const [known, setKnown] = useState(keptAnswer(keptAs) as Known | undefined);
  const [readError, setReadError] = useState('');
  const [refresh, setRefresh] = useState(0);
  const reload = () => setRefresh((count) => count + 1);
  const gitHub = useRemote(accountRequests.gitHubConnection, {});
  const isDisconnected = gitHub.value?.connected === false;
  const key = [orgId, siteId, refresh, refreshKey, isDisconnected].join(':');

  useLoad(async (isWanted) => {
    function store(next: Known) {
      if (!isWanted()) return;
      keepAnswer(keptAs, next);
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
        setKnown(answerAfter(keptAs, failure) as Known | undefined);
        setReadError(sentence);
        return;
      }
      store({ isUnbound: true });
      const hint = await ask(websiteSourceRequests.suggestion, site).catch(() => undefined);
      if (hint) store({ isUnbound: true, hint });
    }
  }, key);
  useWindowEvent(appActionEvent, (action: { kind: string; orgId: string; siteId: string }) => {
    if (action.kind === 'refresh' && action.orgId === orgId && action.siteId === siteId) reload();
  });
  useChange(websiteSourceRequests.binding, site, reload);

  const { isBusy, failure, setFailure, operate } = useOperation();
  /** Files can be read while a newer state of all of them comes, which may take minutes. */
  const opening = useOperation();
  const [authorization, setAuthorization] = useState('');
  /** The panel and the settings may both show them. */
  const tellAll = () => tellChanged(websiteSourceRequests.binding, site);

  const { status, hint, isUnbound = false } = known ?? {};
  const missing = status?.bound === false ? status : undefined;
  return {
    source,
    gitHub,
    isDisconnected,
    /** Changes with every new reading. */
    key,
    isKnown: known !== undefined,
    status,
    hint,
    isUnbound,
    /** The state of a repository whose files are not on this computer yet. */
    missing,
    tree: isDisconnected ? undefined : known?.tree,
    repository: known?.tree?.repository ?? missing?.repository,
    readError,
    reload,
    tellAll,
    isBusy,
    failure,
    setFailure,
    opening,
    /** Where the person lets Trellane into their GitHub account, once they want to. */
    authorization,
    use: (repository: string, replaces: string | null, onUsed: () => void) =>
      operate(async () => {
        const body = { repository, ...(replaces && { replaces }) };
        await ask(websiteSourceRequests.bind, { ...site, body });
        onUsed();
        tellAll();
      }, 'Could not connect repository.'),
    getFiles: (update: boolean) =>
      operate(async () => {
        opening.setFailure('');
        await source.get(address, update);
        tellAll();
      }, 'Could not get the files.'),
    reveal: () => operate(source.reveal, 'Could not open the folder.'),
    connectGitHub: () =>
      operate(async () => {
        const { url } = await ask(gitHubRequests.connect, { org: orgId });
        setAuthorization(url);
        window.open(url, '_blank', 'noopener,noreferrer');
      }, 'Could not connect GitHub.'),
  };
}
