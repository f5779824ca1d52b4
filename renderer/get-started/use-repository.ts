import { useEffect, useState } from 'react';
import { type AnswerOf, gitHubRequests, websiteSourceRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { useLoad, useWindowEvent, useWorkspace } from '../window/index.ts';

type Listed = AnswerOf<typeof gitHubRequests.repositories>;
type Hint = AnswerOf<typeof websiteSourceRequests.suggestion>;

const TRY_AGAIN = 5000;

const NO_HINT: Hint = { suggestion: null, ambiguous: false };

export type WebsiteRepository = ReturnType<typeof useRepository>;

/** The website's repository, and those that the person's GitHub account offers for it. */
export function useRepository(siteId: string, hasAccount: boolean) {
  const { orgId } = useWorkspace();
  const place = { org: orgId, site: siteId };
  const [isLoading, setLoading] = useState(false);
  const [listed, setListed] = useState<Listed>();
  const [hint, setHint] = useState(NO_HINT);
  /** Undefined until it was read for the first time. */
  const [bound, setBound] = useState<string | null>();
  /** The website's repository, whoever reaches it. */
  const [present, setPresent] = useState<string | null>(null);
  const [failure, setFailure] = useState('');
  const [attempt, setAttempt] = useState(0);

  useLoad(async (isWanted) => {
    if (!hasAccount) return;
    setLoading(true);
    setFailure('');
    try {
      const [next, nextHint, binding] = await Promise.all([
        ask(gitHubRequests.repositories, { org: orgId }),
        ask(websiteSourceRequests.suggestion, place).catch(() => NO_HINT),
        ask(websiteSourceRequests.binding, place),
      ]);
      if (!isWanted()) return;
      setListed(next);
      setHint(nextHint);
      setPresent(binding.repository);
      // Another one may have got its name at GitHub.
      const reached = next.repositories.find(({ id, name }) =>
        binding.id ? id === binding.id : name === binding.repository,
      );
      setBound(reached?.name ?? null);
    } catch (reason) {
      if (!isWanted()) return;
      setFailure(reason instanceof Error ? reason.message : String(reason));
    }
    setLoading(false);
  }, `${orgId} ${siteId} ${hasAccount} ${attempt}`);

  const [isAway, setAway] = useState(false);
  const refresh = () => setAttempt((count) => count + 1);
  useEffect(() => {
    if (!failure) return;
    const timer = setTimeout(() => setAttempt((count) => count + 1), TRY_AGAIN);
    return () => clearTimeout(timer);
  }, [failure]);
  useWindowEvent('focus', () => {
    if (!isAway) return;
    setAway(false);
    refresh();
  });

  return {
    isLoading,
    listed,
    hint,
    /** What the person's account reaches of it; null where it reaches nothing. */
    bound,
    present,
    failure,
    refresh,
    setBound,
    /** On a page of GitHub the person may change what is listed here. */
    openGitHub(address: string) {
      setAway(true);
      window.open(address, '_blank', 'noopener,noreferrer');
    },
    async bind(repository: string) {
      const replaces = present && present !== repository ? { replaces: present } : {};
      const body = { repository, ...replaces };
      const answer = await ask(websiteSourceRequests.bind, { ...place, body }).catch((refusal) => {
        // A colleague may have given the website another one meanwhile.
        refresh();
        throw refusal;
      });
      setBound(answer.repository);
      setPresent(answer.repository);
    },
  };
}
