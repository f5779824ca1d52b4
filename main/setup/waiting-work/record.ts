import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { selection } from '../../../shared/runs/index.ts';
import { websiteWork } from '../../ai/agent-tools/index.ts';
import { atomicFile, keyedQueue, readRecord, standingAt } from '../../base/files/index.ts';

const work = z.discriminatedUnion('kind', [
  ...websiteWork.options,
  /** A setup that others' work on the website has held up. */
  z.strictObject({
    kind: z.literal('workflow-held-up'),
    operationId: z.uuid(),
    /** All that was left to do. */
    activation: z.strictObject({ revision: z.int().min(1), assessmentId: z.uuid() }).optional(),
  }),
]);
export type AnyWork = z.infer<typeof work>;
export type WorkOf<Kind extends AnyWork['kind']> = Extract<AnyWork, { kind: Kind }>;

const conversation = z.strictObject({ orgId: z.uuid(), chatId: z.uuid() });
export type Conversation = z.infer<typeof conversation>;

const waiting = z.strictObject({
  /** Also of the message that tells its conversation how it ended. */
  id: z.uuid(),
  orgId: z.uuid(),
  siteId: z.uuid(),
  work,
  selection,
  askedAt: z.iso.datetime(),
  /** The reply that asked for it, and has to end first. */
  askedIn: z.uuid(),
  /** Whose agent wants to know when it is done. */
  tells: conversation.optional(),
  /** Where it is done, once it has begun. */
  chatId: z.uuid().optional(),
  ended: z
    .discriminatedUnion('how', [
      z.strictObject({ how: z.literal('done') }),
      z.strictObject({ how: z.literal('refused'), reason: z.string() }),
    ])
    .optional(),
});
export type WaitingWork = z.infer<typeof waiting>;

const inTurn = keyedQueue();

/** What waits for one person on this computer, in the order in which it was asked for. */
export function waitingList(folder: string) {
  const file = join(folder, 'waiting-work.json');
  const read = async () =>
    (await standingAt(file)) ? readRecord(z.array(waiting), file) : ([] as WaitingWork[]);
  return {
    read,
    change: (next: (list: WaitingWork[]) => WaitingWork[]): Promise<void> =>
      inTurn(file, async () => {
        const before = await read();
        const after = next(before);
        if (!after.length) return rm(file, { force: true });
        await mkdir(folder, { recursive: true, mode: 0o700 });
        await atomicFile(file, JSON.stringify(after));
      }),
  };
}
