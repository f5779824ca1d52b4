import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Failure, Loading } from '../kit/index.ts';
import { t } from '../language/index.ts';
import { MARGIN, scrollerOf } from './row-groups.tsx';

/** The end of a list that goes on: whoever comes near it has the next rows read. */
export function EarlierActions({ read }: { read: () => Promise<void> }) {
  const end = useRef<HTMLDivElement>(null);
  const [failure, setFailure] = useState<string>();
  const readNext = useEffectEvent(async () => {
    setFailure(undefined);
    await read().catch((error: Error) => setFailure(error.message));
  });
  useEffect(() => {
    const { current } = end;
    if (!current) return;
    const observer = new IntersectionObserver(
      ([seen]) => {
        if (!seen?.isIntersecting) return;
        observer.disconnect();
        readNext();
      },
      { root: scrollerOf(current), rootMargin: MARGIN },
    );
    observer.observe(current);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={end}>
      {failure === undefined ? (
        <Loading>{t('actions.TaskListLoadingTasks')}</Loading>
      ) : (
        <Failure text={failure} retry={readNext} />
      )}
    </div>
  );
}
