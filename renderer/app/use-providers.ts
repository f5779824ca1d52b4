import { useCallback, useMemo, useRef, useState } from 'react';
import type { AiSelection, ProviderId, ProviderStatus } from '../../shared/bridge/index.ts';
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
  const asked = useRef(0);
  const answered = useRef<Partial<Record<ProviderId, number>>>({});

  const readProvider = useCallback(async (id: ProviderId) => {
    asked.current += 1;
    const own = asked.current;
    let answers: readonly ProviderStatus[] = [];
    try {
      answers = await look(id);
      // Its first start after an update can take longer than the app waits for an answer.
      if (answers.some(isUnclear)) answers = await look(id);
    } finally {
      // It may have been asked again meanwhile, for example after a sign-in, and have answered that already.
      if (own > (answered.current[id] ?? 0)) {
        answered.current[id] = own;
        setProviders((known) =>
          unchangedParts(
            known,
            known.map((tool) => answers.find((answer) => answer.id === tool.id) ?? tool),
          ),
        );
        setTold((known) => (known.includes(id) ? known : [...known, id]));
      }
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

const look = async (id: ProviderId) => (await window.trellane?.providers(id)) ?? [];

/** It is there, and has not said whether somebody is signed in. */
const isUnclear = ({ installed, connected, isSignedOut }: ProviderStatus) =>
  installed && !connected && !isSignedOut;
