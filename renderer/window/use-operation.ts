import { useState } from 'react';
import { useReportedWork } from './work.ts';

/** What a person has begun on a screen: one thing at a time, and a sentence for what could not be done. */
export function useOperation() {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  useReportedWork(isBusy);

  async function operate(work: () => Promise<unknown>, otherwise = '') {
    if (isBusy) return;
    setBusy(true);
    setFailure('');
    try {
      await work();
    } catch (reason) {
      setFailure((reason instanceof Error && reason.message) || otherwise);
    }
    setBusy(false);
  }

  return { isBusy, failure, setFailure, operate };
}

/** Whatever leads to another page is at work until this one has gone. */
export const untilPageIsGone = new Promise<never>(() => {});
