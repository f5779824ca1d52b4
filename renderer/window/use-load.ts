import { useEffect, useEffectEvent } from 'react';
import { onReturn, service } from '../cloud/index.ts';

/**
 * Runs the load anew with every key, and when the service is back that was away meanwhile; one that was overtaken
 * is told that nobody wants it.
 */
export function useLoad(load: (isWanted: () => boolean) => Promise<void>, key: string) {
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
