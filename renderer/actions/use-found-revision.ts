import { useCallback, useEffect, useState } from 'react';
import type { AnswerOf, actionRequests } from '../../shared/cloud/index.ts';
import { useWindowEvent } from '../window/index.ts';

/**
 * As which the person has found an Action on its page. Somebody else may word it anew while they read, and the page shows
 * that without a word.
 */
export function useFoundRevision(
  reload: () => Promise<AnswerOf<typeof actionRequests.read> | undefined>,
) {
  const [found, setFound] = useState<number>();
  const look = useCallback(async () => {
    const answer = await reload();
    setFound(answer?.task.revision);
    return answer;
  }, [reload]);
  useEffect(() => void look(), [look]);
  // Whoever comes back reads it anew.
  useWindowEvent('focus', look);
  return { found, look };
}
