import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';

const MOST_TURNS = 200;
const words = z
  .string()
  .max(80)
  .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/);

export const outcome = z.enum(['complete', 'canceled', 'failed', 'interrupted']);
export type Outcome = z.infer<typeof outcome>;

const turn = z.strictObject({
  /** Of the person's message that carries the task; chosen before anything is sent. */
  messageId: z.uuid(),
  kind: z.enum(['launch', 'resume']),
  runId: z.uuid().nullable(),
  state: z.enum(['intent', 'saved', 'dispatched', 'settled']),
  outcome: outcome.optional(),
  /** Only by the person's own Stop, and by no other end. */
  stopRequested: z.boolean().optional(),
});
export type Turn = z.infer<typeof turn>;

/** What is remembered of one piece of AI work that the app began for a person in a conversation. */
export const workRecord = z.strictObject({
  schema: z.literal(1),
  key: z.string().regex(/^[0-9a-f]{64}$/),
  process: words,
  /** The system skill that guides the work. */
  skill: words.startsWith('brightfen-'),
  /** Another operation of the same key takes the record's place. */
  operationId: z.uuid(),
  actorId: z.string().min(1).max(128),
  orgId: z.uuid(),
  siteId: z.uuid().nullable(),
  deviceId: z.string().min(1).max(128),
  title: z.string().min(1).max(100),
  requestedAt: z.iso.datetime(),
  chatId: z.uuid().nullable(),
  /** Only the last one is ever acted on. */
  turns: z.array(turn).min(1).max(MOST_TURNS),
});
export type WorkRecord = z.infer<typeof workRecord>;

export interface WorkTarget {
  process: string;
  orgId: string;
  siteId: string | null;
}

/** One record for each computer, person, workspace, website and process. */
export const keyOf = (deviceId: string, actorId: string, { orgId, siteId, process }: WorkTarget) =>
  hashOf(JSON.stringify([deviceId, actorId, orgId, siteId, process]));

/** A long story loses its oldest turn, which nobody asks for any more, rather than its next one. */
export const withTurn = (turns: readonly Turn[], next: Turn): Turn[] => [
  ...turns.slice(turns.length < MOST_TURNS ? 0 : 1),
  next,
];

export const changedTurn = (
  record: WorkRecord,
  index: number,
  change: Partial<Turn>,
): WorkRecord => ({
  ...record,
  turns: record.turns.map((turn, at) => (at === index ? { ...turn, ...change } : turn)),
});
