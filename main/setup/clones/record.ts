import { z } from 'zod';
import { atomicFile, readRecord, standingAt } from '../../base/files/index.ts';
import { CLONE_BLOCKERS } from './problems.ts';

/** What the agent reaches one after another. */
export const CLONE_STAGES = [
  'source-verified',
  'source-preparing',
  'files-transferring',
  'files-received',
  'database-transferring',
  'database-received',
] as const;

const count = z.int().min(0);
export const expectedSizes = z.strictObject({
  fileCount: count.optional(),
  fileBytes: count.optional(),
  databaseBytes: count.optional(),
  archiveBytes: count.optional(),
});

const digest = z.string().regex(/^[0-9a-f]{64}$/);
const name = z.string().min(1).max(128);

/** The current clone of one website, for one person on this computer. */
export const cloneRecord = z.strictObject({
  schema: z.literal(1),
  key: digest,
  operationId: z.uuid(),
  /** Of the source when the clone began: with another access another clone begins. */
  binding: digest,
  actorId: name,
  orgId: z.uuid(),
  siteId: z.uuid(),
  deviceId: name,
  environment: z.enum(['unclassified', 'production', 'staging']),
  createdAt: z.iso.datetime(),
  /** When each stage was reached first. */
  checkpoints: z.partialRecord(
    z.enum([...CLONE_STAGES, 'recovery-verified', 'local-ready']),
    z.iso.datetime(),
  ),
  /** As the agent has measured them on the server. */
  expected: expectedSizes,
  transfer: z.enum(['stream', 'archive']).nullable(),
  /** The obstacle that was reported last. */
  blocker: z.enum(CLONE_BLOCKERS).nullable(),
  verification: z.strictObject({
    state: z.enum(['idle', 'running', 'passed', 'failed']),
    attempt: count,
    reason: z.string().max(80).optional(),
    details: z.record(z.string(), z.unknown()).optional(),
  }),
});
export type CloneRecord = z.infer<typeof cloneRecord>;

const MOST_BYTES = 65_536;

export async function loadClone(
  file: string,
  { key, deviceId }: Pick<CloneRecord, 'key' | 'deviceId'>,
): Promise<CloneRecord | undefined> {
  const found = await standingAt(file);
  if (!found) return;
  if (!found.isFile() || found.nlink > 1 || found.size > MOST_BYTES)
    throw new Error('The saved clone record needs attention.');
  const record = readRecord(cloneRecord, file);
  if (record.key !== key || record.deviceId !== deviceId)
    throw new Error('The saved clone belongs to another device.');
  return record;
}

export const saveClone = (file: string, record: CloneRecord) =>
  atomicFile(file, JSON.stringify(cloneRecord.parse(record)));
