import { useCallback, useMemo, useRef, useState } from 'react';
import type { AiSelection, ProviderId } from '../../shared/bridge/index.ts';
import { unchangedParts } from '../cloud/index.ts';
import type { Ai } from '../window/index.ts';
import {
  defaultSelection,
  initialProviders,
  savedSelection,
  saveSelection,
} from './ai-selection.ts';

const PROVIDERS: readonly ProviderId[] = ['claude-code', 'codex'];
/** So long both tools are waited for, so that nobody sees one take the other's place. */
const PATIENCE = 4_000;

/** The AI tools of this computer, and the one that the person works with. */
export function useProviders(): Ai {
  const [providers, setProviders] = useState(() => initialProviders(Boolean(window.trellane)));
  const [isKnown, setKnown] = useState(!window.trellane);
  const [saved, setSaved] = useState(savedSelection);
  const requests = useRef<Partial<Record<ProviderId, number>>>({});

  const readProvider = useCallback(async (id: ProviderId) => {
    const own = (requests.current[id] ?? 0) + 1;
    requests.current[id] = own;
    const answers = (await window.trellane?.providers(id)) ?? [];
    // A tool's state takes a while to read, and may be asked for again after a sign-in meanwhile.
    if (requests.current[id] !== own) return;
    setProviders((known) =>
      unchangedParts(
        known,
        known.map((tool) => answers.find((answer) => answer.id === tool.id) ?? tool),
      ),
    );
  }, []);

  /** Each tool is asked by itself: one that hangs keeps nobody from the other. */
  const refreshProvider = useCallback(
    async (only?: ProviderId) => {
      if (!window.trellane) return;
      const patience = setTimeout(() => setKnown(true), PATIENCE);
      const answers = await Promise.allSettled((only ? [only] : PROVIDERS).map(readProvider));
      clearTimeout(patience);
      setKnown(true);
      const failed = answers.find(({ status }) => status === 'rejected');
      if (failed?.status === 'rejected') throw failed.reason;
    },
    [readProvider],
  );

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
