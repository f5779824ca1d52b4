import { cloudErrorMessage, didNotAnswer, notReached } from '../../../shared/errors/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import type { Admit } from '../app/index.ts';

const MOST_MILLISECONDS = 120_000;

/**
 * The right to go on, for work that has just been admitted and would have to begin anew. A cloud that is out of reach for
 * a moment has withdrawn nothing.
 */
export function patiently(admit: Admit): Admit {
  let silentSince: number | undefined;
  return async () => {
    try {
      await admit();
      silentSince = undefined;
    } catch (error) {
      silentSince ??= performance.now();
      if (!isSilence(error) || performance.now() - silentSince >= MOST_MILLISECONDS) throw error;
    }
  };
}

const isSilence = (error: unknown) =>
  error instanceof CloudRequestError
    ? error.status >= 500
    : [notReached, didNotAnswer].includes(cloudErrorMessage(error));
