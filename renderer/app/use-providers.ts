import { useCallback, useMemo, useRef, useState } from 'react';
import type { AiSelection } from '../../shared/bridge/index.ts';
import type { Ai } from '../window/index.ts';
import {
  defaultSelection,
  initialProviders,
  savedSelection,
  saveSelection,
} from './ai-selection.ts';

/** The AI tools of this computer, and the one that the person works with. */
export function useProviders(): Ai {
  const [providers, setProviders] = useState(() => initialProviders(Boolean(window.trellane)));
  const [isKnown, setKnown] = useState(!window.trellane);
  const [saved, setSaved] = useState(savedSelection);
  const request = useRef(0);
  const refreshProvider = useCallback(async () => {
    if (!window.trellane) return;
    const own = ++request.current;
    const answer = await window.trellane.providers().catch((error) => {
      setKnown(true);
      throw error;
    });
    // A tool's state takes a while to read, and may be asked for again after a sign-in meanwhile.
    if (request.current === own) setProviders(answer);
    setKnown(true);
  }, []);
  return useMemo(
    () => ({
      providers,
      isKnown,
      selection: saved ?? defaultSelection(providers),
      selectModel(selection: AiSelection) {
        setSaved(selection);
        saveSelection(selection);
      },
      refreshProvider,
    }),
    [providers, isKnown, saved, refreshProvider],
  );
}
