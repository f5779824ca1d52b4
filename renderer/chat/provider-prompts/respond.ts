import { useRef, useState } from 'react';
import type { ProviderAnswer } from '../../../shared/runs/index.ts';

/** Sends one answer; a request that has ended in the meantime needs none. */
export function useAnswer(id: string, dismiss: () => void) {
  const isAnswered = useRef(false);
  const [busy, setBusy] = useState(false);
  return {
    busy,
    async answer(answer: Omit<ProviderAnswer, 'id'>) {
      if (isAnswered.current) return;
      isAnswered.current = true;
      setBusy(true);
      await window.trellane?.respondToProvider({ id, ...answer }).catch(() => {});
      dismiss();
    },
  };
}
