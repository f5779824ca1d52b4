import { useEffect, useEffectEvent, useState } from 'react';

/**
 * What the app answers about the backups on this computer. It is asked again when the person comes back to the window, as
 * room may have been made or needed meanwhile. Nothing until it is known, and on a computer that keeps no backups.
 */
export function useOnDisk<Answer>(
  ask: () => Promise<Answer> | undefined,
  key: string,
): Answer | undefined {
  const [found, setFound] = useState<Answer>();
  const askNow = useEffectEvent(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names what is asked about
  useEffect(() => {
    let isCurrent = true;
    const look = () =>
      askNow()?.then(
        (answer) => isCurrent && setFound(() => answer),
        () => {},
      );
    look();
    window.addEventListener('focus', look);
    return () => {
      isCurrent = false;
      window.removeEventListener('focus', look);
    };
  }, [key]);
  return found;
}
