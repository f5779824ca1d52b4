import { useEffect, useEffectEvent, useState } from 'react';
import { isSaidAbove, isSuperseded, onReturn, service } from '../cloud/index.ts';

type Load = (isWanted: () => boolean) => Promise<void>;

/**
 * Runs the load anew with every key, and when the service is back that was away meanwhile; one that was overtaken
 * is told that nobody wants it.
 */
export function useLoad(load: Load, key: string) {
  const begin = useEffectEvent(load);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names what the load depends on
  useEffect(() => {
    let newest = 0;
    let isWhole = false;
    async function run() {
      const own = ++newest;
      isWhole = false;
      await begin(() => own === newest);
      if (own === newest) isWhole = !service.getState().isAway;
    }
    run();
    const end = onReturn(() => {
      if (!isWhole) run();
    });
    return () => {
      newest++;
      end();
    };
  }, [key]);
}

/** The same for a load that may fail, with the way to try it again. That the service is away is said above. */
export function useTriedLoad(load: Load, key: string) {
  const [attempt, setAttempt] = useState(0);
  const [failure, setFailure] = useState('');
  function retry() {
    setFailure('');
    setAttempt((count) => count + 1);
  }
  useLoad(async (isWanted) => {
    try {
      await load(isWanted);
      if (isWanted()) setFailure('');
    } catch (reason) {
      const isQuiet = isSuperseded(reason) || (await isSaidAbove());
      if (!isWanted()) return;
      if (isSuperseded(reason)) retry();
      else if (!isQuiet) setFailure((reason as Error).message);
    }
  }, `${key} ${attempt}`);
  return { failure, retry };
}
