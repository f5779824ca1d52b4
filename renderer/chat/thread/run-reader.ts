import type { TrellaneBridge } from '../../../shared/bridge/index.ts';
import type { RunEvent, RunInput, RunSnapshot } from '../../../shared/runs/index.ts';

export type RunBridge = Pick<TrellaneBridge, 'run' | 'runAttach' | 'cancel' | 'onRunEvent'>;

/** Why a signal ends only the look at a reply, and not the reply. */
export const GOES_ON = Symbol('goes on');

/** One run of the main process, from this side: its events in their order, and the way to end it. */
export class RunReader {
  /** Somebody wants no more of it. */
  isHalted = false;
  readonly halted: Promise<void>;
  private isUnwanted = false;
  private readonly bridge: RunBridge;
  private readonly unsubscribe: () => void;
  private runId = '';
  private waiting: RunEvent[] = [];
  private refusal: { reason: unknown } | undefined;
  private cancellation: Promise<unknown> | undefined;
  private wake = () => {};
  private tellHalted = () => {};

  constructor(bridge: RunBridge) {
    this.bridge = bridge;
    this.halted = new Promise((resolve) => {
      this.tellHalted = resolve;
    });
    this.unsubscribe = bridge.onRunEvent((event) => {
      if (this.runId && event.runId !== this.runId) return;
      this.waiting.push(event);
      this.wake();
    });
  }

  start(input: Omit<RunInput, 'runId'>) {
    if (this.isHalted) return;
    this.runId = crypto.randomUUID();
    this.waiting = [];
    this.bridge.run({ runId: this.runId, ...input }).catch((reason) => {
      this.refusal = { reason };
      this.wake();
    });
  }

  /** Joins the run that a conversation has already; nothing when it has ended. */
  async join(conversation: { orgId: string; chatId: string }): Promise<RunSnapshot | undefined> {
    const snapshot = await this.bridge.runAttach(conversation);
    if (!snapshot) return undefined;
    this.runId = snapshot.runId;
    // What arrived before the snapshot is applied once more: every event carries whole values.
    this.waiting = this.waiting.filter(({ runId }) => runId === snapshot.runId);
    if (this.isUnwanted) this.halt();
    return snapshot;
  }

  /** Every event until the run ends or is halted. Fails when the run was refused. */
  async *events(): AsyncGenerator<RunEvent> {
    let hasEnded = false;
    while (!hasEnded && !this.isHalted) {
      if (this.waiting.length === 0 && !this.refusal)
        await new Promise<void>((resolve) => {
          this.wake = resolve;
        });
      for (const event of this.takeWaiting()) {
        hasEnded ||= event.type === 'done';
        yield event;
      }
      if (this.refusal && !hasEnded && !this.isHalted) throw this.refusal.reason;
    }
  }

  /** Ends the run, once; one that is not known yet ends as soon as it is. */
  halt() {
    this.isUnwanted = true;
    if (this.runId) this.cancellation ??= this.bridge.cancel(this.runId).catch(() => {});
    this.leave();
  }

  /** Reads no more of it. Whoever joins it later finds all that it says. */
  leave() {
    this.isHalted = true;
    this.wake();
    this.tellHalted();
  }

  /** What a halted run still says: it sends its last words before it answers the cancellation. */
  async lastWords(): Promise<RunEvent[]> {
    if (!this.cancellation) return [];
    await this.cancellation;
    return this.takeWaiting();
  }

  async close() {
    await this.cancellation;
    this.unsubscribe();
  }

  /** The events that nobody has read yet. */
  takeWaiting() {
    return this.waiting.splice(0);
  }
}
