import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import {
  chatRequests,
  type SearchMatch,
  type WorkspaceSnapshot,
} from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { t } from '../../language/index.ts';

const SHORTEST_QUERY = 3;
const LONGEST_QUERY = 160;
const TYPING_PAUSE = 200;

type Found = {
  /** What was asked, and the snapshot it was asked with; an answer to anything else is not shown. */
  context: string;
  snapshot: WorkspaceSnapshot | undefined;
  matches: readonly SearchMatch[];
  nextCursor: string | undefined;
  error: string;
};

const nothing: Found = {
  context: '',
  snapshot: undefined,
  matches: [],
  nextCursor: undefined,
  error: '',
};

type MessageSearchOptions = {
  open: boolean;
  orgId: string;
  /** "general" or a website. */
  scope: string;
  query: string;
  data: WorkspaceSnapshot;
};

/** Searches the saved messages in the cloud, a page at a time, after each pause in typing. */
export function useMessageSearch({ open, orgId, scope, query, data }: MessageSearchOptions) {
  const q = query.trim();
  const [retries, setRetries] = useState(0);
  const [found, setFound] = useState(nothing);
  const [loading, setLoading] = useState(false);
  const context = JSON.stringify([orgId, scope, q, retries]);
  const isPossible = open && q.length >= SHORTEST_QUERY && q.length <= LONGEST_QUERY;
  const isValid = found.context === context && found.snapshot === data;

  // An answer counts only while nothing has moved on since it was asked for.
  const generation = useRef(0);
  const takeTicket = () => {
    const ticket = ++generation.current;
    return () => generation.current === ticket;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them overtakes what is under way
  useLayoutEffect(() => {
    generation.current++;
  }, [context, open, data]);

  const search = useEffectEvent(async (cursor?: string) => {
    const isCurrent = takeTicket();
    const earlier = cursor ? found.matches : [];
    const publish = (result: Partial<Found>) => {
      if (!isCurrent()) return;
      setFound({ ...nothing, context, snapshot: data, matches: earlier, ...result });
      setLoading(false);
    };
    setLoading(true);
    setFound((latest) => ({ ...latest, error: '' }));
    try {
      const answer = await ask(chatRequests.search, {
        org: orgId,
        query: { q, site: scope, cursor },
      });
      publish({
        matches: [...earlier, ...answer.matches],
        nextCursor: answer.nextCursor || undefined,
      });
    } catch {
      publish({ error: t('common.CommandMenuSavedMessagesCouldNotBeSearched') });
    }
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new snapshot or query starts anew
  useEffect(() => {
    if (!isPossible) return;
    const timer = setTimeout(() => search(), TYPING_PAUSE);
    return () => clearTimeout(timer);
  }, [context, isPossible, data]);

  return {
    matches: isValid ? found.matches : [],
    error: isValid ? found.error : '',
    searching: isPossible && (loading || !isValid),
    tooLong: q.length > LONGEST_QUERY,
    tooShort: q.length < SHORTEST_QUERY,
    nextCursor: isValid ? found.nextCursor : undefined,
    search,
    retry: () => setRetries((count) => count + 1),
    takeTicket,
    fail(error: string) {
      generation.current++;
      setFound({ ...nothing, context, snapshot: data, error });
      setLoading(false);
    },
    forget: () => setFound((latest) => ({ ...latest, context: '' })),
  };
}
