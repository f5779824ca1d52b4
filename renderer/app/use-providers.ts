import { useCallback, useMemo, useRef, useState } from 'react';
import type { AiSelection, ProviderId } from '../../shared/bridge/index.ts';
import { canWrite } from '../chat/index.tsx';
import { unchangedParts } from '../cloud/index.ts';
import type { Ai } from '../window/index.ts';
import {
  defaultSelection,
  initialProviders,
  savedSelection,
  saveSelection,
} from './ai-selection.ts';

const PROVIDERS: readonly ProviderId[] = ['claude-code', 'codex'];
/** So long the second tool is waited for, so that nobody sees one take the other's place. */
const PATIENCE = 4_000;

/** The AI tools of this computer, and the one that the person works with. */
export function useProviders(): Ai {
  const [providers, setProviders] = useState(() => initialProviders(Boolean(window.trellane)));
  /** Those that have told of themselves. */
  const [told, setTold] = useState<readonly ProviderId[]>(window.trellane ? [] : PROVIDERS);
  const [isLate, setLate] = useState(false);
  const [saved, setSaved] = useState(savedSelection);
  const requests = useRef<Partial<Record<ProviderId, number>>>({});

  const readProvider = useCallback(async (id: ProviderId) => {
    const own = (requests.current[id] ?? 0) + 1;
    requests.current[id] = own;
    // A tool's state takes a while to read, and may be asked for again after a sign-in meanwhile.
    const isLatest = () => requests.current[id] === own;
    try {
      const answers = (await window.trellane?.providers(id)) ?? [];
      if (!isLatest()) return;
      setProviders((known) =>
        unchangedParts(
          known,
          known.map((tool) => answers.find((answer) => answer.id === tool.id) ?? tool),
        ),
      );
    } finally {
      if (isLatest()) setTold((known) => (known.includes(id) ? known : [...known, id]));
    }
  }, []);

  /** Each tool is asked by itself: one that hangs keeps nobody from the other. */
  const refreshProvider = useCallback(
    async (only?: ProviderId) => {
      if (!window.trellane) return;
      const patience = setTimeout(() => setLate(true), PATIENCE);
      const answers = await Promise.allSettled((only ? [only] : PROVIDERS).map(readProvider));
      clearTimeout(patience);
      const failed = answers.find(({ status }) => status === 'rejected');
      if (failed?.status === 'rejected') throw failed.reason;
    },
    [readProvider],
  );

  return useMemo(() => {
    const selection = saved ?? defaultSelection(providers);
    const haveAllTold = told.length === PROVIDERS.length;
    return {
      providers,
      // One that works is enough to go on with. That there is none is known once all have told.
      isKnown: haveAllTold || (isLate && providers.some(canWrite)),
      isAwaited: selection ? !told.includes(selection.provider) : !haveAllTold,
      selection,
      selectModel(chosen: AiSelection) {
        setSaved(chosen);
        saveSelection(chosen);
      },
      refreshProvider,
    };
  }, [providers, told, isLate, saved, refreshProvider]);
}
