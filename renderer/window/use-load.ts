import { useEffect, useEffectEvent } from 'react';

/** Runs the load anew with every key; one that was overtaken is told that nobody wants it. */
export function useLoad(load: (isWanted: () => boolean) => Promise<void>, key: string) {
  const begin = useEffectEvent(load);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names what the load depends on
  useEffect(() => {
    let isWanted = true;
    begin(() => isWanted);
    return () => {
      isWanted = false;
    };
  }, [key]);
}
