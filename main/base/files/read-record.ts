import { readFileSync } from 'node:fs';
import type { z } from 'zod';
import { SafeToolError } from '../errors/index.ts';

/**
 * Reads a file of ours that nobody could write anew. Where a disk or a power cut has damaged it, the person is told where
 * it lies, and it stays as it is.
 */
export function readRecord<Value>(schema: z.ZodType<Value>, file: string): Value {
  try {
    return schema.parse(JSON.parse(readFileSync(file, 'utf8')));
  } catch {}
  throw new SafeToolError(
    `Trellane’s file ${file} is damaged. Restore it from a backup of this computer, or move it away and begin again.`,
  );
}
