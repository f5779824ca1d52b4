import { open } from 'node:fs/promises';
import { CopyDatabaseError } from '../jobs/index.ts';

const LAST_LINES = 1024;
const MOST_EXAMPLES = 10;

/** Fails unless the export was written to its end: the dump programs close each with the same line. */
export async function demandLastLine(sqlPath: string) {
  const file = await open(sqlPath);
  try {
    const { size } = await file.stat();
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(LAST_LINES),
      position: Math.max(0, size - LAST_LINES),
    });
    const end = buffer.toString('utf8', 0, bytesRead).trimEnd();
    if (!/(?:^|\n)-- Dump completed\b.*$/.test(end))
      throw new CopyDatabaseError({ stage: 'input', reason: 'cut-off' });
  } finally {
    await file.close();
  }
}

/** Fails unless every table of the website was restored. Some systems change the case of their names. */
export function demandTables(restored: readonly string[], wanted: readonly string[]) {
  const known = new Set(restored.map((name) => name.toLowerCase()));
  const missing = wanted.filter((name) => !known.has(name.toLowerCase()));
  if (missing.length)
    throw new CopyDatabaseError({
      stage: 'tables',
      missing: { tables: missing.length, examples: missing.slice(0, MOST_EXAMPLES) },
    });
}
