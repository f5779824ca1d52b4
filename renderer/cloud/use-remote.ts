import { useCallback, useEffect, useSyncExternalStore } from 'react';
import {
  type AnswerOf,
  type CloudRequest,
  filled,
  type InputOf,
} from '../../shared/cloud/index.ts';
import {
  answerAfter,
  keepAnswer,
  keepOutcome,
  keptAnswer,
  outcomeOf,
  shownPaths,
  watchOutcome,
} from './answers.ts';
import { api, outdatedEvent } from './api.ts';
import { isSuperseded } from './api-error.ts';
import { onChange } from './changes.ts';
import { onReturn, service } from './service.ts';
import { unchangedParts } from './unchanged-parts.ts';

/** When a read is repeated while it is shown: after so many milliseconds, and whenever the person comes back to the window. */
type Repetition = { every: number; atFocus: true };

/** For Actions and agents, which computers and teammates change at any time. */
export const asActionsChange = { every: 15_000, atFocus: true } as const;

/** For an answer that would grow for years: once it is known, only what is new is asked for, by this end of the path. */
export interface Continued<Value> {
  query(known: Value): string;
  join(known: Value, news: Value): Value;
}

export type Remote<Row extends CloudRequest> = ReturnType<typeof useRemote<Row>>;

/**
 * What the cloud answers to a read of its table, at first what it answered the last time:
 * `useRemote(scheduleRequests.list, { org, query })`. All who show it share it. It is asked once, and again when it is named
 * to `tellChanged` or something here proves to be outdated, unless the caller says how else it is repeated.
 */
export function useRemote<Row extends CloudRequest>(
  row: Row,
  input: InputOf<Row>,
  { every, atFocus }: Partial<Repetition> = {},
  /** Stays the same object. */
  continued?: Continued<AnswerOf<Row>>,
) {
  type Value = AnswerOf<Row>;
  const { path } = filled(row, input);
  const watch = useCallback((draw: () => void) => watchOutcome(path, draw), [path]);
  const { value, error } = useSyncExternalStore(watch, () => outcomeOf(path));
  const reload = useCallback(() => readAnew(path, continued), [path, continued]);

  useEffect(() => {
    reload();
    window.addEventListener(outdatedEvent, reload);
    const ends = [onReturn(reload), onChange(path, reload)];
    return () => {
      window.removeEventListener(outdatedEvent, reload);
      for (const end of ends) end();
    };
  }, [path, reload]);

  useEffect(() => {
    const timer = every && setInterval(reload, every);
    if (atFocus) window.addEventListener('focus', reload);
    return () => {
      if (timer) clearInterval(timer);
      window.removeEventListener('focus', reload);
    };
  }, [every, atFocus, reload]);

  return { value: value as Value | undefined, error, reload };
}

/** Reads the path for all who show it, and answers what was read. */
async function readAnew<Value>(
  path: string,
  continued?: Continued<Value>,
): Promise<Value | undefined> {
  const known = keptAnswer(path) as Value | undefined;
  try {
    const news = continued && known !== undefined && continued.query(known);
    const answer = (await api(news ? path + news : path)) as Value;
    const value = unchangedParts(
      keptAnswer(path) as Value,
      news ? continued.join(known as Value, answer) : answer,
    );
    keepAnswer(path, value);
    return value;
  } catch (failure) {
    // Overtaken by changes, or by another person or workspace, which no longer shows it.
    if (isSuperseded(failure))
      return shownPaths().includes(path) ? readAnew(path, continued) : undefined;
    // What is known stays, and the rest is not known yet.
    if (service.getState().isAway) return;
    const error = failure instanceof Error ? failure.message : String(failure);
    keepOutcome(path, { value: answerAfter(path, failure), error });
  }
}
