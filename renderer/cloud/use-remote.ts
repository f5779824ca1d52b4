import { useCallback, useEffect, useRef, useState } from 'react';
import { api } from './api.ts';

/** Raised on the window when a task or an agent may have changed. */
export const taskChangedEvent = 'trellane:task-changed';

const POLL_EVERY = 15_000;

type Outcome<Value> = { path: string; value?: Value; error?: string };

/** What the cloud answers for a path. Lists of tasks and agents are read again as time goes by. */
export function useRemote<Value>(path: string) {
  const [outcome, setOutcome] = useState<Outcome<Value>>({ path });
  const request = useRef(0);

  const reload = useCallback(async () => {
    const own = ++request.current;
    const store = (next: (previous: Outcome<Value>) => Outcome<Value>) => {
      if (request.current === own) setOutcome(next);
    };
    try {
      const value = (await api(path)) as Value;
      store(() => ({ path, value }));
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      store((previous) => ({ ...(previous.path === path ? previous : { path }), error: message }));
    }
  }, [path]);

  useEffect(() => {
    reload();
    return () => {
      request.current++;
    };
  }, [reload]);

  useEffect(() => {
    if (!isPolled(path)) return;
    const timer = setInterval(reload, POLL_EVERY);
    window.addEventListener('focus', reload);
    window.addEventListener(taskChangedEvent, reload);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', reload);
      window.removeEventListener(taskChangedEvent, reload);
    };
  }, [path, reload]);

  const { value, error } = outcome.path === path ? outcome : {};
  return { value, error, reload };
}

const isPolled = (path: string) =>
  path.includes('/workflow/tasks') || path.endsWith('/workflow/agents');
