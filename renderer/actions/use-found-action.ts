import { useCallback, useEffect, useState } from 'react';
import type { AnswerOf, actionRequests } from '../../shared/cloud/index.ts';
import type { Remote } from '../cloud/index.ts';
import { useWindowEvent } from '../window/index.ts';

type Answer = AnswerOf<typeof actionRequests.read>;

const toldBy = ({ task, events }: Answer) => ({ status: task.status, event: events.at(-1)?.id });

/**
 * As what the person has found an Action on its page: its order, and what its work has reported where it stands. Somebody else
 * may have both changed while they read, and the page shows that without a word.
 */
export function useFoundAction({
  value,
  reload,
}: Pick<Remote<typeof actionRequests.read>, 'value' | 'reload'>) {
  const [revision, setRevision] = useState<number>();
  const [told, setTold] = useState<ReturnType<typeof toldBy>>();
  if (value && value.task.status !== told?.status) setTold(toldBy(value));
  const look = useCallback(async () => {
    const answer = await reload();
    setRevision(answer?.task.revision);
    setTold(answer && toldBy(answer));
    return answer;
  }, [reload]);
  useEffect(() => void look(), [look]);
  // Whoever comes back reads it anew.
  useWindowEvent('focus', look);
  return { revision, event: told?.event, look };
}
