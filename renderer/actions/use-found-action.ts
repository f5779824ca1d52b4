import { useCallback, useEffect, useState } from 'react';
import type { AnswerOf, actionRequests } from '../../shared/cloud/index.ts';
import type { Remote } from '../cloud/index.ts';
import { useWindowEvent } from '../window/index.ts';

type Answer = AnswerOf<typeof actionRequests.read>;

const foundIn = ({ task, events }: Answer) => ({
  revision: task.revision,
  status: task.status,
  event: events.at(-1)?.id,
});

/**
 * As what the person has found an Action on its page: its order, and what its work has reported where it stands. Somebody else
 * may have both changed while they read, and the page shows that without a word.
 */
export function useFoundAction({
  value,
  reload,
}: Pick<Remote<typeof actionRequests.read>, 'value' | 'reload'>) {
  const [found, setFound] = useState<ReturnType<typeof foundIn>>();
  if (value && value.task.status !== found?.status)
    setFound({ ...foundIn(value), ...(found && { revision: found.revision }) });
  const look = useCallback(
    async (read?: Pick<ReturnType<typeof foundIn>, 'revision'>) => {
      const answer = await reload();
      // Without one, as where the computer has just woken up, they have found nothing newer.
      if (answer) setFound({ ...foundIn(answer), ...read });
      return answer;
    },
    [reload],
  );
  useEffect(() => void look(), [look]);
  // Whoever comes back sees how its work stands now, and has read its order before.
  useWindowEvent('focus', () => look(found && { revision: found.revision }));
  return { revision: found?.revision, event: found?.event, look };
}
