import { accountRequests } from '../../shared/cloud/index.ts';
import { cloudErrorMessage, didNotAnswer, notReached } from '../../shared/errors/index.ts';
import { t } from '../language/index.ts';
import { ApiError } from './api-error.ts';
import { apiRequest } from './api-request.ts';

export const ASKED_EVERY = 15_000;
/** After so long without an answer it is asked whether the service gives any. */
export const PATIENCE = 5_000;

/** What servers on the way answer when the service behind them doesn't. */
const BEHIND: (number | undefined)[] = [502, 503, 504];

/** Whether the failure may mean that the service is away, rather than that it refused or broke. */
const gotNoAnswer = (failure: unknown) =>
  !(failure instanceof ApiError) || !failure.status || BEHIND.includes(failure.status);

/** Why the service can't be reached, and that nobody has to do anything about it. */
export function awayText(failure: unknown): string {
  const hasAnswered = failure instanceof ApiError && failure.status;
  const reason = hasAnswered ? '' : cloudErrorMessage(failure, '');
  const saysNoMore = ['', t('common.clientTheRequestFailed'), notReached, didNotAnswer];
  return saysNoMore.includes(reason) ? t('common.serviceAway') : reason;
}

type Reach = { isAway: boolean; failure?: unknown };

/**
 * The one place that knows whether the service is away. A read that got no answer asks here; only if the service
 * doesn't even say who is signed in is it away, and is then asked until it does.
 */
class Service {
  private state: Reach = { isAway: false };
  private listeners = new Set<() => void>();
  private asking: Promise<void> | undefined;
  private timer: ReturnType<typeof setInterval> | undefined;

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  /** Sends a read. One that got no answer fails only when it is known whether another does. */
  async read(path: string): Promise<unknown> {
    const doubt = setTimeout(() => this.doubt(), PATIENCE);
    try {
      const answer = await apiRequest(path);
      this.heardOf();
      return answer;
    } catch (failure) {
      if (gotNoAnswer(failure)) await this.doubt();
      else this.heardOf();
      throw failure;
    } finally {
      clearTimeout(doubt);
    }
  }

  /** Asks the service whether it is there. */
  ask = (): Promise<void> => {
    this.asking ??= apiRequest(accountRequests.me.path)
      .then(
        () => this.heardOf(),
        (failure) => (gotNoAnswer(failure) ? this.lost(failure) : this.heardOf()),
      )
      .finally(() => {
        this.asking = undefined;
      });
    return this.asking;
  };

  /** Something could not be read, and nobody knows yet whether anything can. */
  doubt = () => (this.state.isAway ? Promise.resolve() : this.ask());

  private lost(failure: unknown) {
    if (this.state.isAway) return;
    this.timer = setInterval(this.ask, ASKED_EVERY);
    for (const event of ['online', 'focus']) window.addEventListener(event, this.ask);
    this.change({ isAway: true, failure });
  }

  private heardOf() {
    if (!this.state.isAway) return;
    clearInterval(this.timer);
    for (const event of ['online', 'focus']) window.removeEventListener(event, this.ask);
    this.change({ isAway: false });
  }

  private change(state: Reach) {
    this.state = state;
    for (const listener of this.listeners) listener();
  }
}

export const service = new Service();

/** Calls back whenever the service can be reached again, until the returned function is called. */
export const onReturn = (listener: () => void) =>
  service.subscribe(() => {
    if (!service.getState().isAway) listener();
  });

/** Waits for as long as the service is away. Answers false when nobody waits any more. */
export const untilReturn = (signal: AbortSignal) =>
  new Promise<boolean>((resolve) => {
    if (!service.getState().isAway) return resolve(true);
    const end = onReturn(() => settle(true));
    const settle = (isBack: boolean) => {
      end();
      resolve(isBack);
    };
    signal.addEventListener('abort', () => settle(false), { once: true });
    if (signal.aborted) settle(false);
  });

/** Whether the service is away, for a read that failed: that is said above, and not by the page. */
export async function isSaidAbove(): Promise<boolean> {
  await service.doubt();
  return service.getState().isAway;
}
