import { useEffect, useRef, useState } from 'react';
import type { ListedAction } from '../../shared/cloud/index.ts';
import { useT } from '../language/index.ts';
import { isStopped, taskNames } from './task.ts';

/** Tells a screen reader which Actions have begun to wait for a person while their list is shown. */
export function NewlyWaiting({ actions }: { actions: readonly ListedAction[] }) {
  const t = useT();
  const [news, setNews] = useState<readonly ListedAction[]>([]);
  const known = useRef<ReadonlySet<string>>(undefined);
  const names = actions.map(nameOf).join(' ');
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names tell of every one that comes or goes
  useEffect(() => {
    const { current: before } = known;
    known.current = new Set(actions.map(nameOf));
    const begun = before ? actions.filter((action) => !before.has(nameOf(action))) : [];
    if (begun.length) setNews(begun);
  }, [names]);
  return (
    <p role="status" className="sr-only">
      {news
        .map((action) => {
          const status = isStopped(action)
            ? t('actions.TaskListStopped')
            : taskNames(action.status);
          return t('actions.waitsForYou', { title: action.title, status });
        })
        .join(' ')}
    </p>
  );
}

const nameOf = ({ id, status }: ListedAction) => `${id}:${status}`;
