import { useEffect, useState } from 'react';
import { handoffLink, registrationRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';

const ASK_EVERY = 1500;

type Handoff =
  | { state: 'none' }
  | { state: 'waiting' | 'landed' | 'overdue'; id: string }
  | { state: 'failed'; error: string };

/** Opens the desktop app at a workspace, and finds out when it is there. */
export function useHandoff(longest = Number.POSITIVE_INFINITY) {
  const [handoff, setHandoff] = useState<Handoff>({ state: 'none' });
  const waitingFor = handoff.state === 'waiting' ? handoff.id : undefined;

  useEffect(() => {
    if (!waitingFor) return;
    const end = Date.now() + longest;
    let isWanted = true;
    const timer = setInterval(async () => {
      if (Date.now() > end) return setHandoff({ state: 'overdue', id: waitingFor });
      const next = await ask(registrationRequests.handoff, { handoff: waitingFor }).then(
        ({ acknowledged }): Handoff | false => acknowledged && { state: 'landed', id: waitingFor },
        ({ message }: Error): Handoff => ({ state: 'failed', error: message }),
      );
      if (isWanted && next) setHandoff(next);
    }, ASK_EVERY);
    return () => {
      isWanted = false;
      clearInterval(timer);
    };
  }, [waitingFor, longest]);

  async function openApp(workspaceId: string, siteId?: string) {
    setHandoff({ state: 'none' });
    const body = { workspaceId, ...(siteId && { siteId }) };
    const { id } = await ask(registrationRequests.makeHandoff, { body });
    setHandoff({ state: 'waiting', id });
    window.location.assign(handoffLink(id));
  }

  return { handoff, openApp };
}
