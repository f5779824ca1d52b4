import { setTimeout as pause } from 'node:timers/promises';
import { isFinalRefusal } from '../../base/errors/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';

const PAUSE = 2000;

/**
 * Says again what the cloud has not taken, through passing trouble of the network or the service. Only for requests of
 * which the second changes nothing. Gives up after so many milliseconds.
 */
export const persistent =
  (api: CloudCall, { signal, limit }: { signal: AbortSignal; limit: number }): CloudCall =>
  async (...request) => {
    const end = Date.now() + limit;
    for (;;)
      try {
        return await api(...request);
      } catch (error) {
        const own = request[4];
        if (signal.aborted || own?.aborted || isFinalRefusal(error) || Date.now() > end)
          throw error;
        await pause(PAUSE, undefined, { signal }).catch(() => {});
        if (signal.aborted) throw error;
      }
  };
