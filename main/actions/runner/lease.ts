import { isFinalRefusal } from '../../base/errors/index.ts';
import { RENEWAL_GRACE_MS } from '../../website-access/renewal/index.ts';

/**
 * Keeps telling the cloud that somebody works on an attempt. Not while one of the attempt's long requests is on its
 * way: the sign of life that was due follows it. The cloud takes the attempt away by refusing one; while it only can't be
 * reached, the work goes on for some minutes.
 */
export function keepLease(options: {
  /** In milliseconds. */
  interval: number;
  renew: () => Promise<unknown>;
  lost: () => void;
}) {
  const { interval, renew, lost } = options;
  let requests = 0;
  let missed = false;
  let renewal: Promise<void> | undefined;
  /** Counted by the timer, which stands still while the computer sleeps. */
  let awake = 0;
  let renewedAt = 0;
  const timer = setInterval(() => {
    awake += interval;
    void beat();
  }, interval);

  function beat(): Promise<void> {
    if (renewal) return renewal;
    missed = requests > 0;
    if (missed) return Promise.resolve();
    renewal = renew()
      .then(
        () => {
          renewedAt = awake;
        },
        (error) => {
          if (isFinalRefusal(error) || awake - renewedAt > RENEWAL_GRACE_MS) lost();
        },
      )
      .finally(() => {
        renewal = undefined;
      });
    return renewal;
  }
  const stop = () => clearInterval(timer);

  async function reading<Result>(work: () => Promise<Result>): Promise<Result> {
    requests++;
    try {
      return await work();
    } finally {
      requests--;
    }
  }

  return {
    /** For what the agent reads: the next regular sign of life follows soon enough. */
    reading,
    async during<Result>(work: () => Promise<Result>): Promise<Result> {
      try {
        return await reading(work);
      } finally {
        if (!requests && missed) await beat();
      }
    },
    stop,
    /** Answers when nothing of it is under way any more. */
    async finish() {
      stop();
      await renewal;
    },
  };
}
export type Lease = ReturnType<typeof keepLease>;
