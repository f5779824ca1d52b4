import { useCallback, useEffect, useRef, useState } from 'react';
import {
  type AnswerOf,
  type CloudRequest,
  filled,
  type InputOf,
} from '../../shared/cloud/index.ts';
import { api, outdatedEvent } from './api.ts';
import { forgetRefused, keepAnswer, keptAnswer } from './kept-answers.ts';
import { onReturn, service } from './service.ts';

/** Raised on the window when a task or an agent may have changed. */
export const taskChangedEvent = 'trellane:task-changed';

/** When a read is repeated while it is shown: after so many milliseconds, and at these events of the window. */
type Repetition = { every: number; at?: readonly string[] };

/** For Actions and agents, which computers and teammates change at any time. */
export const asActionsChange: Repetition = { every: 15_000, at: ['focus', taskChangedEvent] };

/** For an answer that would grow for years: once it is known, only what is new is asked for, by this end of the path. */
export interface Continued<Value> {
  query(known: Value): string;
  join(known: Value, news: Value): Value;
}

type Outcome<Value> = { path: string; value?: Value; error?: string };

export type Remote<Row extends CloudRequest> = ReturnType<typeof useRemote<Row>>;

/**
 * What the cloud answers to a read of its table, at first what it answered the last time:
 * `useRemote(scheduleRequests.list, { org, query })`. It is asked once, and again when something here proves to be
 * outdated, unless the caller says how else it is repeated.
 */
export function useRemote<Row extends CloudRequest>(
  row: Row,
  input: InputOf<Row>,
  { every, at }: Partial<Repetition> = {},
  /** Stays the same object. */
  continued?: Continued<AnswerOf<Row>>,
) {
  type Value = AnswerOf<Row>;
  const { path } = filled(row, input);
  const [latest, setLatest] = useState<Outcome<Value>>({ path });
  const request = useRef(0);

  /** Answers what was read, as far as nothing newer was asked for meanwhile. */
  const reload = useCallback(async () => {
    const own = ++request.current;
    const store = (next: (previous: Outcome<Value>) => Outcome<Value>) => {
      if (request.current === own) setLatest(next);
    };
    try {
      const known = continued && (keptAnswer(path) as Value | undefined);
      const answer = (await api(known ? path + continued.query(known) : path)) as Value;
      const value = known ? continued.join(known, answer) : answer;
      if (request.current !== own) return;
      keepAnswer(path, value);
      store(() => ({ path, value }));
      return value;
    } catch (failure) {
      // What is known stays, and the rest is not known yet.
      if (service.getState().isAway) return;
      const error = failure instanceof Error ? failure.message : String(failure);
      const isRefused = forgetRefused(path, failure);
      store((previous) => ({
        ...(isRefused ? { path } : outcomeOf(path, previous)),
        error,
      }));
    }
  }, [path, continued]);

  useEffect(() => {
    reload();
    return () => {
      request.current++;
    };
  }, [reload]);

  useEffect(() => {
    window.addEventListener(outdatedEvent, reload);
    return () => window.removeEventListener(outdatedEvent, reload);
  }, [reload]);

  useEffect(() => onReturn(reload), [reload]);

  useEffect(() => {
    if (!every) return;
    const timer = setInterval(reload, every);
    for (const event of at ?? []) window.addEventListener(event, reload);
    return () => {
      clearInterval(timer);
      for (const event of at ?? []) window.removeEventListener(event, reload);
    };
  }, [every, at, reload]);

  const { value, error } = outcomeOf(path, latest);
  return { value, error, reload };
}

/** The outcome for the path, or what was read of it before. */
const outcomeOf = <Value>(path: string, latest: Outcome<Value>): Outcome<Value> =>
  latest.path === path && ('value' in latest || latest.error !== undefined)
    ? latest
    : { path, value: keptAnswer(path) as Value | undefined };
