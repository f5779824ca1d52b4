import type { ProviderAnswer } from '../../../shared/runs/index.ts';
import { useOperation } from '../../window/index.ts';

/** Sends one answer; a request that has ended in the meantime needs none. */
export function useAnswer(id: string, dismiss: () => void) {
  const { isBusy, operate } = useOperation();
  return {
    busy: isBusy,
    answer: (answer: Omit<ProviderAnswer, 'id'>) =>
      operate(async () => {
        await window.trellane?.respondToProvider({ id, ...answer }).catch(() => {});
        dismiss();
      }),
  };
}
