import { useCallback, useEffect, useRef, useState } from 'react';
import { api } from './api.ts';
import { forgetRefused, keepAnswer, keptAnswer } from './kept-answers.ts';

/** Raised on the window when a task or an agent may have changed. */
export const taskChangedEvent = 'trellane:task-changed';

const POLL_EVERY = 15_000;

type Outcome<Value> = { path: string; value?: Value; error?: string };

/**
 * What the cloud answers for a path: at first what it answered the last time. Lists of tasks and agents are
 * read again as time goes by.
 */
export function useRemote<Value>(path: string) {
  const [latest, setLatest] = useState<Outcome<Value>>({ path });
  const request = useRef(0);

  /** Answers what was read, as far as nothing newer was asked for meanwhile. */
  const reload = useCallback(async () => {
    const own = ++request.current;
    const store = (next: (previous: Outcome<Value>) => Outcome<Value>) => {
      if (request.current === own) setLatest(next);
    };
    try {
      const value = (await api(path)) as Value;
      if (request.current !== own) return;
      keepAnswer(path, value);
      store(() => ({ path, value }));
      return value;
    } catch (failure) {
      const error = failure instanceof Error ? failure.message : String(failure);
      const isRefused = forgetRefused(path, failure);
      store((previous) => ({
        ...(isRefused ? { path } : outcomeOf(path, previous)),
        error,
      }));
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

  const { value, error } = outcomeOf(path, latest);
  return { value, error, reload };
}

/** The outcome for the path, or what was read of it before. */
const outcomeOf = <Value>(path: string, latest: Outcome<Value>): Outcome<Value> =>
  latest.path === path && ('value' in latest || latest.error !== undefined)
    ? latest
    : { path, value: keptAnswer(path) as Value | undefined };

const isPolled = (path: string) =>
  path.includes('/workflow/tasks') || path.endsWith('/workflow/agents');
