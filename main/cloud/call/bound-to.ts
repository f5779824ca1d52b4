import type { CloudCall } from './cloud-call.ts';

/** Refuses before a call when the work is stopped, and its answer when that happened meanwhile. */
export const boundTo =
  (api: CloudCall, signal: AbortSignal): CloudCall =>
  async (path, method, body, timeout) => {
    signal.throwIfAborted();
    const answer = await api(path, method, body, timeout, signal);
    signal.throwIfAborted();
    return answer;
  };
