import { setTimeout as pause } from 'node:timers/promises';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import { isFinalRefusal } from '../../base/errors/index.ts';
import type { CloudCall } from './cloud-call.ts';

const PAUSE = 2000;
const LONGEST_TRY = 60_000;

/**
 * Says again what the cloud has not taken, through passing trouble of the network or the service. Only for requests of
 * which the second changes nothing. Gives up after so many milliseconds, and tells each new reason for which it waits.
 */
export const persistent =
  (
    api: CloudCall,
    { signal, limit, waits }: { signal: AbortSignal; limit: number; waits?(reason: string): void },
  ): CloudCall =>
  async (...request) => {
    let awake = 0;
    let told = '';
    for (;;) {
      const begun = Date.now();
      try {
        return await api(...request);
      } catch (error) {
        const own = request[4];
        if (signal.aborted || own?.aborted || isFinalRefusal(error) || awake > limit) throw error;
        const reason = cloudErrorMessage(error);
        if (reason !== told) waits?.(reason);
        told = reason;
        await pause(PAUSE, undefined, { signal }).catch(() => {});
        if (signal.aborted) throw error;
        // What the computer has slept through counts for nothing.
        awake += Math.min(Date.now() - begun, LONGEST_TRY);
      }
    }
  };
