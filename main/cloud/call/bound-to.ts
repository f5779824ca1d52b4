import { withSignals } from '../../base/time-limit/index.ts';
import type { CloudCall } from './cloud-call.ts';

/** Refuses before a call when the work is stopped, and its answer when that happened meanwhile. */
export const boundTo =
  (api: CloudCall, signal: AbortSignal): CloudCall =>
  async (path, method, body, timeout, caller) => {
    signal.throwIfAborted();
    const answer = await withSignals([signal, caller], (either) =>
      api(path, method, body, timeout, either),
    );
    signal.throwIfAborted();
    return answer;
  };
