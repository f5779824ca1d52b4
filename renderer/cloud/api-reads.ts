import { ApiError, isSuperseded, READ_SUPERSEDED, retryDelay } from './api-error.ts';

type Request<Answer> = () => Promise<Answer>;
type Wait = (milliseconds: number) => Promise<void>;

const ATTEMPTS = 3;
const READS_AGAIN = 3;

const timer: Wait = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/**
 * The reads in flight; it keeps no answers. Equal reads share one request, and a change of data or of the
 * person makes every read in flight fail as superseded, so that nobody receives what was true before.
 */
export class ApiReads {
  private epoch = 0;
  private identity = 0;
  private pending = new Map<string, Promise<unknown>>();

  /** The data changed. */
  changed() {
    this.epoch++;
    this.pending.clear();
  }

  /** Another person, workspace or session reads from now on. */
  invalidate() {
    this.identity++;
    this.changed();
  }

  /** One read. Rate-limited, it is sent up to three times. */
  read<Answer>(key: string, request: Request<Answer>, wait = timer): Promise<Answer> {
    const shared = this.pending.get(key);
    if (shared) return shared as Promise<Answer>;
    const run = this.run(this.epoch, request, wait).finally(() => {
      if (this.pending.get(key) === run) this.pending.delete(key);
    });
    this.pending.set(key, run);
    return run;
  }

  /** A read that is sent again when data changes, as long as person and workspace stay the same. */
  current<Answer>(key: string, request: Request<Answer>, wait = timer): Promise<Answer> {
    const { identity } = this;
    return this.repeated(key, request, wait, () => this.identity === identity);
  }

  /** A read that stays valid across a change of workspace. */
  fresh<Answer>(key: string, request: Request<Answer>, wait = timer): Promise<Answer> {
    return this.repeated(key, request, wait, () => true);
  }

  private async repeated<Answer>(
    key: string,
    request: Request<Answer>,
    wait: Wait,
    isStillWanted: () => boolean,
  ): Promise<Answer> {
    for (let again = 0; ; again++)
      try {
        return await this.read(key, request, wait);
      } catch (error) {
        if (!isSuperseded(error) || !isStillWanted() || again === READS_AGAIN) throw error;
      }
  }

  private async run<Answer>(epoch: number, request: Request<Answer>, wait: Wait): Promise<Answer> {
    const checkEpoch = () => {
      if (this.epoch !== epoch)
        throw new ApiError('The workspace changed.', undefined, undefined, READ_SUPERSEDED);
    };
    for (let attempt = 1; ; attempt++) {
      checkEpoch();
      try {
        const answer = await request();
        checkEpoch();
        return answer;
      } catch (error) {
        checkEpoch();
        if (attempt === ATTEMPTS || !(error instanceof ApiError) || error.status !== 429)
          throw error;
        // Reads that were refused together do not come back together.
        await wait(retryDelay(error.retryAfterMs) + Math.floor(Math.random() * 250));
      }
    }
  }
}
