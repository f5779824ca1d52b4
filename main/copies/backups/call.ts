import type { SiteCopyRequest } from '../../../shared/bridge/index.ts';
import type { Method } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { withSignals } from '../../base/time-limit/index.ts';
import type { SiteCopyReceipt } from '../jobs/index.ts';
import { CONTEXT_CHANGED, type CopyRequest } from './copy-request.ts';

/** On whose behalf a copy is asked for; the window has none of these. */
export type BackupContext = {
  signal?: AbortSignal;
  /** Throws once the caller may not go on. */
  admit?(): Promise<void>;
} & ({ kind: 'setup'; receipt?(saved: SiteCopyReceipt): void } | { kind: 'task'; attempt: string });

interface CallOptions {
  request: SiteCopyRequest;
  context: BackupContext | undefined;
  person: Session;
  /** Of the service that does the work. */
  lifetime: AbortSignal;
  send: CopyRequest;
}

/** A request on its way. Whoever asked must still be there after each wait, also for the copy that it has begun. */
export class BackupCall {
  readonly request: SiteCopyRequest;
  readonly context: BackupContext | undefined;
  readonly actor: string;
  readonly #options: CallOptions;

  constructor(options: CallOptions) {
    this.request = options.request;
    this.context = options.context;
    this.actor = options.person.userId;
    this.#options = options;
    this.check();
  }

  get signal(): AbortSignal | undefined {
    return this.context?.signal;
  }

  readonly check = () => {
    this.#options.lifetime.throwIfAborted();
    this.signal?.throwIfAborted();
    if (this.#options.person.signal.aborted) throw new Error(CONTEXT_CHANGED);
  };

  /** Asks the caller as well. */
  async admit() {
    this.check();
    await this.context?.admit?.();
    this.check();
  }

  /** Runs work that ends with the caller, and with a signal of its own. */
  during<Result>(
    own: AbortSignal | undefined,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    return withSignals([this.#options.lifetime, this.signal, own], work);
  }

  async ask(
    { method, path, body }: { method: Method; path: string; body?: unknown },
    own?: AbortSignal,
  ): Promise<unknown> {
    await this.admit();
    const answer = await this.during(own, (signal) =>
      this.#options.send(this.#options.person, path, method, body, signal),
    );
    this.check();
    return answer;
  }
}
