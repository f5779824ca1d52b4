import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { cloudErrorMessage, failureBehind } from '../../shared/errors/index.ts';
import { t } from '../language/index.ts';
import { ApiError } from './api-error.ts';

/** Sends one request: through the main process in the desktop app, to the page's own origin on the web. */
export const apiRequest = (path: string, method = 'GET', body?: unknown): Promise<unknown> =>
  window.trellane
    ? throughBridge(window.trellane, path, method, body)
    : overHttp(path, method, body);

type FailureEnvelope = {
  __trellaneApiError?: { message: string; status?: number; retryAfterMs?: number; code?: string };
};

async function throughBridge(bridge: TrellaneBridge, path: string, method: string, body: unknown) {
  const answer = await bridge.api({ path, method, body }).catch((error: unknown) => {
    throw new ApiError(cloudErrorMessage(error));
  });
  const failure = (answer as FailureEnvelope | null | undefined)?.__trellaneApiError;
  if (failure)
    throw new ApiError(failure.message, failure.status, failure.retryAfterMs, failure.code);
  return answer;
}

/** As long as the desktop app waits for a read. */
const READ_LIMIT = 20_000;

async function overHttp(path: string, method: string, body: unknown) {
  const response = await fetch(path, {
    method,
    ...(method === 'GET' && { signal: AbortSignal.timeout(READ_LIMIT) }),
    ...(body !== undefined && {
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }),
  }).catch((error: unknown) => {
    throw new ApiError(cloudErrorMessage(error));
  });
  const answer = await response.json().catch(() => {
    const failure = failureBehind(response);
    throw new ApiError(cloudErrorMessage(failure, t('common.clientTheRequestFailed')));
  });
  if (response.ok) return answer;
  throw new ApiError(
    answer?.error || answer?.message || t('common.clientTheRequestFailed'),
    response.status,
    Number(response.headers.get('Retry-After')) * 1000 || undefined,
    answer?.code,
  );
}
