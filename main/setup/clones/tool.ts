import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { z } from 'zod';
import type { ToolStep } from '../../../shared/cloud/index.ts';
import { isRefusal, type ToolGroup } from '../../ai/tool-group/index.ts';
import { withSignals } from '../../base/time-limit/index.ts';
import { type CloneOperation, type CloneReply, cloneOperation } from './operations.ts';

const NAME = 'trellane_site_clone';
const DESCRIPTION =
  'Run the Brightfen clone of this conversation’s website to this laptop. Call guide first on every turn: it returns this operation’s exact website, private destination folders, current state and the full procedures. status returns checkpoints, bytes measured on this laptop and the verification result. checkpoint records a stage that really started or finished (source-verified, source-preparing, files-transferring, files-received, database-transferring, database-received) with measured expected sizes; a stage is refused when the laptop’s files disagree. verify starts Brightfen’s own check and restore test and waits for its result; if it is still running, status waits too, so call status again until it reports passed or failed and never end your turn on a wait. blocked reports a genuine obstacle by category. You download with the saved SSH connection; this tool never transfers data, takes paths, commands or credentials, and cannot mark anything verified from your statement.';

const STEPS: Readonly<Record<CloneOperation['operation'], string>> = {
  guide: 'Read clone instructions',
  status: 'Read clone progress',
  checkpoint: 'Record clone progress',
  verify: 'Verify website copy and backup',
  blocked: 'Report what is blocking the clone',
};

/** The longest that a call may wait for a verification, so that the AI tool does not give it up. */
const STATUS_WAIT = 100_000;
const VERIFY_WAIT = 110_000;

interface CloneToolOptions {
  reply: CloneReply;
  signal: AbortSignal;
  showStep: (step: ToolStep) => void;
  operate: (reply: CloneReply, asked: CloneOperation) => Promise<object>;
  /** The verification that runs for the reply's website, and a signal that ends with the app's work on it. */
  verifying: (reply: CloneReply) => { done: Promise<void> | undefined; lifetime: AbortSignal };
}

/** What the agent of a clone records its progress with. It moves no data, and takes no agent's word for a proof. */
export function siteCloneTools({
  reply,
  signal,
  showStep,
  operate,
  verifying,
}: CloneToolOptions): ToolGroup {
  async function untilVerified(longest: number) {
    const { done, lifetime } = verifying(reply);
    if (!done) return;
    await withSignals([signal, lifetime], (either) =>
      Promise.race([
        done,
        pause(longest, undefined, { signal: either, ref: false }).catch(() => {}),
      ]),
    );
  }

  async function answer(args: unknown): Promise<object> {
    const { data: asked } = cloneOperation.safeParse(args);
    if (!asked) return { error: 'Invalid clone operation arguments.' };
    if (asked.operation === 'status') await untilVerified(STATUS_WAIT);
    const answered = await operate(reply, asked);
    if (asked.operation !== 'verify' || isRefusal(answered)) return answered;
    await untilVerified(VERIFY_WAIT);
    const status = await operate(reply, { operation: 'status' });
    return isRefusal(status) ? status : { started: true, status };
  }

  return {
    definitions: [
      { name: NAME, description: DESCRIPTION, inputSchema: z.toJSONSchema(cloneOperation) },
    ],
    async call(name, args) {
      signal.throwIfAborted();
      if (name !== NAME) throw new Error('Unknown clone tool.');
      const operation = Object(args).operation as CloneOperation['operation'];
      const step = {
        id: randomUUID(),
        name: Object.hasOwn(STEPS, operation) ? STEPS[operation] : 'Clone website',
      };
      showStep({ ...step, state: 'running' });
      const answered = await answer(args);
      signal.throwIfAborted();
      showStep({ ...step, state: isRefusal(answered) ? 'failed' : 'complete' });
      return answered;
    },
  };
}
