import { useCallback, useState } from 'react';
import type { AiSelection } from '../../shared/bridge/index.ts';
import {
  defaultSelection,
  initialProviders,
  savedSelection,
  saveSelection,
} from './ai-selection.ts';

/** The AI tools of this computer, and the one that the person works with. */
export function useProviders() {
  const [providers, setProviders] = useState(() => initialProviders(Boolean(window.trellane)));
  const [saved, setSaved] = useState(savedSelection);
  return {
    providers,
    selection: saved ?? defaultSelection(providers),
    selectModel(selection: AiSelection) {
      setSaved(selection);
      saveSelection(selection);
    },
    refreshProvider: useCallback(async () => {
      if (window.trellane) setProviders(await window.trellane.providers());
    }, []),
  };
}
